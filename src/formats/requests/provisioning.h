// The requests that give a board its certificate. Their layout is this project's own: the firmware's isn't
// published. scripts/nvram/provisi0.tcl sends them.
#pragma once
#include "formats/requests/hwrm.h"

namespace provisioning {

inline constexpr uint16_t export_csr = 0x0211, import_cert = 0x0212, get_state = 0x0213;
inline constexpr uint32_t slots = 8;

struct request {
    hwrm_req_hdr_t hdr;
    uint64_t address; // of the DER bytes in the host's memory
    uint32_t length;  // their number, or the room for them
    uint32_t slot;
};

struct response {
    hwrm_resp_hdr_t hdr;
    uint32_t value; // the length of the signing request; or the state, 1 with a certificate
    uint8_t unused[3], valid;
};

}
