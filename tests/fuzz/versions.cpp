// The input is an item of a package or of a board. Each kind of version is read from it, for several item types.
#include "formats/nvram/version.h"
#include "target.h"

void fuzz(formats::bytes data) {
    for (const uint16_t type :
         {NVM_TYPE_PKG_LOG, NVM_TYPE_CFW, NVM_TYPE_QBA, NVM_TYPE_AVS, NVM_TYPE_QCM, NVM_TYPE_IBOOT, NVM_TYPE_SRT}) {
        std::string text;
        for (int kind = 0; kind < 3; ++kind) pkg_get_item_version_string(type, data, kind, 0, text);
    }
}
