#include "debug/names.h"
#include "formats/names.h"
#include "formats/nvram/nvram.h"
#include "shell/print.h"
#include <span>

namespace {

using formats::code_name;

// clang-format off
constexpr code_name ncsi_commands[] = {
    {0x00, "ClrInitState"}, {0x01, "SelPkg"},       {0x02, "DeSelPkg"},     {0x03, "EnableCh"},
    {0x04, "DisableCh"},    {0x05, "ResetCh"},      {0x06, "EnableChTx"},   {0x07, "DisableChTx"},
    {0x08, "EnableAEN"},    {0x09, "SetLnk"},       {0x0A, "GetLnkStatus"}, {0x0B, "SetVlanFilt"},
    {0x0C, "EnableVlan"},   {0x0D, "DisableVlan"},  {0x0E, "SetMacAddr"},   {0x10, "EnBcastFilt"},
    {0x11, "DisBcastFilt"}, {0x12, "EnMcastFilt"},  {0x13, "DisMcastFilt"}, {0x14, "SetNcsiFc"},
    {0x15, "GetVerId"},     {0x16, "GetCaps"},      {0x17, "GetParams"},    {0x18, "GetChPktStat"},
    {0x19, "GetNcsiStat"},  {0x1A, "GetPtStat"},    {0x1B, "GetPkgStatus"}, {0x27, "GetPfAssign"},
    {0x2B, "GetPartnCfg"},  {0x50, "OEM"},          {0x51, "Pldm"},
};

constexpr code_name ncsi_oem_commands[] = {
    { 0, "GetInventory"}, { 1, "GetExtCap"},    { 2, "GetPartInfo"},  { 3, "GetFcoeCap"},
    { 4, "GetVirLink"},   { 5, "GetLanStat"},   { 6, "GetFcoeStat"},  { 7, "SetAddr"},
    { 8, "GetAddr"},      {11, "SetPtCtrl"},    {12, "GetPtCtrl"},    {13, "SetPartTxBw"},
    {14, "GetPartTxBw"},  {15, "SetMcIpAddr"},  {16, "GetTeamInfo"},  {17, "EnablePort"},
    {18, "DisablePort"},  {19, "GetTemp"},      {20, "SetLinkTune"},  {21, "EnableOobWoL"},
    {22, "DisOobWoL"},    {23, "GetFcStat"},    {24, "GetFcLinkSt"},  {25, "HostPortCtrl"},
    {26, "GetSupPlVer"},  {27, "GetiScsiOlSt"}, {28, "GetOsDrvVer"},  {29, "GetiBtInitCf"},
    {30, "SetiBtInitCf"}, {31, "GetiBtTgtCfg"}, {32, "SetiBtTgtCfg"}, {33, "GetFcBtTgtCf"},
    {34, "SetFcBtTgtCf"}, {35, "NvramCommit"},  {36, "NvramWrStat"},  {37, "GetLnkTuning"},
    {38, "GetPfAssign"},  {39, "GetRdmaStat"},  {98, "SendLLDP"},
};

constexpr code_name mctp_commands[] = {
    {0x01, "SetEndpointID"},          {0x02, "GetEndpointID"},          {0x03, "GetEndpointUUID"},
    {0x04, "GetMCTPVerSupport"},      {0x05, "GetMsgTypeSupport"},      {0x06, "GetVendorDefMsgSupport"},
    {0x0B, "PrepEpDiscovery"},        {0x0C, "EndpointDiscovery"},      {0x0D, "DiscoveryNotify"},
};

constexpr code_name mctp_completions[] = {
    {0x00, "SUCCESS"},        {0x01, "ERROR"},          {0x02, "InvalidData"},    {0x03, "InvalidLen"},
    {0x04, "NotReady"},       {0x05, "UnsupportedCmd"},
};

constexpr code_name pldm_control_commands[] = {
    {0x01, "SetTID"},       {0x02, "GetTID"},       {0x03, "GetPldmVer"},   {0x04, "GetPldmTypes"},
    {0x05, "GetPldmCmds"},
};

constexpr code_name pldm_monitoring_commands[] = {
    {0x11, "GetSnsrRding"},   {0x12, "GetSnsrThres"},   {0x15, "GetSnsrHys"},     {0x21, "GetStSnsrRding"},
    {0x50, "GetPdrRepInfo"},  {0x51, "GetPdr"},
};
// clang-format on

std::string ncsi_name(std::span<const code_name> names, uint8_t code) {
    return format("%-12s", name_of(names, code, format("invalid[%02x]", code).c_str()));
}

std::string mctp_name(std::span<const code_name> names, uint8_t code) {
    return name_of(names, code, format("???[%02x]", code).c_str());
}

}

std::string ncsi_cmd_name(uint8_t command) { return ncsi_name(ncsi_commands, command); }

std::string ncsi_oem_cmd_name(uint8_t command) { return "ovra." + ncsi_name(ncsi_oem_commands, command); }

std::string mctp_cmd_name(uint8_t command) { return mctp_name(mctp_commands, command); }

std::string mctp_cc_name(uint8_t completion_code) { return mctp_name(mctp_completions, completion_code); }

std::string pldm_cmd_name(uint8_t type_byte, uint8_t command) {
    switch (const int type = type_byte & 0x3F) {
    case 0: return name_of(pldm_control_commands, command, format("ctrl&discovery cmd=%d???", command).c_str());
    case 2: return name_of(pldm_monitoring_commands, command, format("mon&ctrl cmd=%d???", command).c_str());
    default: return format("type%d cmd:%d", type, command);
    }
}

std::string cdbg_nvm_dir_type_name(uint32_t type) {
    if (type == NVM_TYPE_UNUSED) return "_____________";

    const char* const known = pkg_dir_type_name(type);
    return known ? known : format("???:0x%02x", type);
}
