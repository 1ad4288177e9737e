// The HWRM requests that give a board its certificate. The layout of the real firmware's requests isn't published, so
// this project has defined its own. scripts/nvram/provisi0.tcl sends them.
#pragma once
#include "formats/requests/hwrm.h"

namespace provisioning {

inline constexpr uint16_t export_csr = 0x0211, import_cert = 0x0212, get_state = 0x0213;
inline constexpr uint32_t slots = 8;

struct request {
    hwrm_req_hdr_t hdr;
    uint64_t address; // where the DER data is in the host's memory
    uint32_t length;  // the length of the data, or of the buffer for it
    uint32_t slot;
};

struct response {
    hwrm_resp_hdr_t hdr;
    // The length of the signing request, or the state of the slot. The state is 1 if the slot contains a certificate.
    uint32_t value;
    uint8_t unused[3], valid;
};

}
