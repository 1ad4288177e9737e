#include "debug/sections/processors/debug_log.h"
#include "debug/names.h"
#include "debug/sections/control/sideband.h"
#include "debug/text.h"
#include "formats/names.h"
#include "formats/requests/hwrm.h"
#include "formats/requests/hwrm_names.h"
#include <algorithm>

using namespace debug;
using firmware::ape::log_event;

namespace {

// clang-format off
constexpr formats::code_name own_oem_commands[] = {
    { 0, "SetVirMac   "},  { 1, "GetNcsiParam"},  {16, "GetSurpOEMCmd"}, {17, "GetInventory"},
    {18, "GetMediaInfo"},  {19, "SetMedia    "},  {20, "GetTempRead "},  {21, "GetFWPkgVer "},
    {22, "GetMCAddr   "},  {26, "HostPowerUp "},  {28, "GetServerCfg"},  {29, "SetServerCfg"},
    {30, "InitiateReset"},
};
// clang-format on

// The following functions make the texts for the different kinds of events. P is the event's parameter.

std::string rmu_egress(reg p) {
    return fill(
        " iRmuE: egress %s %s saHit:%d len:%d %s",
        {p.when(1, "pt ", "cmd"), p.when(0, "bad"), p[2] ? p(9, 12) : UINT32_MAX, p(13, 23), p.when(3, "vlan")});
}

std::string rmu_egress_filters(reg p) {
    const uint32_t source = p[2] ? '0' + p(4, 6) : '-';
    const uint32_t destination = p[23] ? 'b' : p[8] ? 'm' : p[7] ? '0' + p(20, 22) : '-';
    return fill(" iRmuE: egress sa[%c] da[%c] len:%d %s",
                {source, destination, p(9, 19), p.flags({{1, "pt ", "cmd "}, {0, "bad "}, {3, "vlan"}})});
}

std::string smbus(reg p) {
    if (p[8]) return format("arp assigned addr %x", p(0, 7));
    if (p[7]) {
        return fill(" <%s> st:%s %s", {smbus_protocols[p(1, 4)], smbus_master_states[p(17, 19)],
                                       p.flags({{23, "startBsy "}, {22, "abort "}, {0, "pec"}})});
    }
    return " ISR mstr:[" + p.flags({{23, "rxFifoFull "}, {21, "rx "}, {19, "txUndrun "}}) + "]slv:[" +
           p.flags(
               {{18, "rxFifoFull "}, {16, "rx "}, {15, "startBsy0 "}, {14, "txUndrun "}, {13, "read "}, {12, "arp "}}) +
           "]";
}

std::string reset(reg p) {
    // clang-format off
    return " iRst : " + p.flags({{0, "pcieHw "}, {1, "lan0Grc "}, {2, "lan0DstChg "}, {8, "kcsGrc "}, {9, "kcsDstChg "},
                                 {16, "urdGrc "}, {17, "urdDstChg "}});
    // clang-format on
}

std::string ingress(reg p) {
    return fill(" iRmp : ingress len:%d port:%d %s%s",
                {p(0, 15), p(16, 19), p.when(20, "tunnel "), p(21, 23) ? format("chdr:%udwords", p(21, 23)) : ""});
}

// Returns the name SIGNAL, followed by "+" if the signal has risen, and by "-" if it has fallen. If it has done
// neither, the text is empty. RISE is the number of the bit that reports a rise. The next bit reports a fall.
std::string edges(reg p, const char* signal, unsigned rise) {
    return p(rise, rise + 1) ? signal + p.flags({{rise, "+"}, {rise + 1, "-"}}) + " " : "";
}

std::string power(reg p) { return p.when(0, "addrErr ") + edges(p, "VmainPor", 4) + edges(p, "PERST", 6); }

std::string links(reg p) {
    return "lnkChg:" + edges(p, "p0", 0) + edges(p, "p1", 2) + edges(p, "p2", 4) + edges(p, "p3", 6);
}

std::string core_reset(reg p) { return p.all ? format("  crst: -- elapsed %uusec", p.all) : "  crst: ++"; }

uint8_t byte(reg p, unsigned number) { return static_cast<uint8_t>(p.all >> 8 * number); }

std::string ncsi_response(uint8_t code) {
    // clang-format off
    constexpr const char* names[] = {
        "OK",         "ErrInstanceId", "ErrCmdType",          "ErrPayloadLen",       "ErrChksum",
        "ErrInitReq", "ErrPkgId",      "ErrChId",             "ErrSysBusy",          "OemOK",
        "ErrOemIana", "ErrOemCmdType", "ErrOemPktPayloadLen", "ErrOemCmdPayloadLen", "ErrHdrRev"};
    // clang-format on
    if (code < std::size(names)) return names[code];
    return code == 0x80 ? "RMU->SMbus" : code == 0x81 ? "SMBus->RMU" : format("%02x_???", code);
}

std::string ncsi_channel(reg p) { return format("(ch:%x/%x)", p(13, 15), p(8, 12)); }

std::string ncsi(reg p, const std::string& command) {
    return fill("       %02x_%s%s %s", {byte(p, 2), command, ncsi_channel(p), ncsi_response(byte(p, 0))});
}

std::string request(reg p) {
    const auto type = static_cast<uint16_t>(p(8, 23));
    const bool names_item = type == HWRM_NVM_FIND_DIR_ENTRY || type == HWRM_NVM_WRITE;
    return format(" %s %02x", hwrm_req_name(type), byte(p, 0)) +
           (names_item ? "[" + cdbg_nvm_dir_type_name(byte(p, 0)) + "]" : "");
}

std::string refusal(reg p) {
    const auto error = static_cast<uint16_t>(byte(p, 0) | (byte(p, 0) >= 0xF0 ? 0xFF00 : 0));
    return format(" %s err: %s", hwrm_req_name(static_cast<uint16_t>(p(8, 23))), hwrm_err_name(error));
}

std::string pldm(reg p) {
    return format("       pldm:Rq%u D%u %u V%u ", p[7], p[6], p(0, 4), p(14, 15)) +
           pldm_cmd_name(byte(p, 1), byte(p, 2));
}

std::string notification(reg p) {
    constexpr const char* names[] = {"LinkChg", "CfgReq ", "DrvrChg"};
    if (byte(p, 2) >= std::size(names)) return format("   aen: %02x_???", byte(p, 2));
    return fill("   aen: %s%s %02x", {names[byte(p, 2)], ncsi_channel(p), byte(p, 0)});
}

std::string trouble(reg p) {
    constexpr uint8_t of_the_package = 255;
    if (byte(p, 0) != of_the_package) return format("   fix: p%u ??? ", byte(p, 0));

    return fill("   Err: pkg-%s%s%s", {p.when(20, "RMU egress inprogress, flush"), p[20] && p[21] ? "\n" : "",
                                       p.when(21, "No RodOD APE shmem")});
}

std::string mctp(reg p) {
    const uint8_t last = byte(p, 2);
    return format("       mctpCtrl:Rq%u D%u %u %02x_", p[7], p[6], p(0, 4), byte(p, 1)) + mctp_cmd_name(byte(p, 1)) +
           (p[7] ? format("(param0=%02x)", last) : format("()=%02x_", last) + mctp_cc_name(last));
}

std::string event_text(log_event code, reg p) {
    switch (code) {
    case log_event::rmu_egress: return rmu_egress(p);
    case log_event::rmu_egress_filters: return rmu_egress_filters(p);
    case log_event::smbus_0: return "  smb0:" + smbus(p);
    case log_event::smbus_1: return "  smb1:" + smbus(p);
    case log_event::reset: return reset(p);
    case log_event::ingress: return ingress(p);
    case log_event::message: return format(" iIPC : index=%u", p.all);
    case log_event::power: return power(p);
    case log_event::links: return links(p);
    case log_event::core_reset: return core_reset(p);
    case log_event::own_oem_command:
        return ncsi(p, format("CrvnOem.%s", name_of(own_oem_commands, byte(p, 2), "invalid     ")));
    case log_event::oem_command: return ncsi(p, ncsi_oem_cmd_name(byte(p, 2)));
    case log_event::request: return request(p);
    case log_event::refusal: return refusal(p);
    case log_event::pldm: return pldm(p);
    case log_event::ncsi_command: return ncsi(p, ncsi_cmd_name(byte(p, 2)));
    case log_event::notification: return notification(p);
    case log_event::crash: return format("   !!!: crashed PC=%x", p.all);
    case log_event::trouble: return trouble(p);
    case log_event::failed_response:
        return format("           !failed rsps=%02x reason=%02x-%02x", byte(p, 2), byte(p, 0), byte(p, 1));
    case log_event::mctp: return mctp(p);
    case log_event::time_taken: return format("                                __%u usec", p.all);
    default: return "";
    }
}

void show_entry(uint32_t number, reg event, reg stamp) {
    const uint8_t code = byte(event, 0);
    const bool in_milliseconds = code >> 4 == 4;
    const uint32_t time = stamp(0, 27);
    print("%4dx%d %08x %s%s\n", number, stamp(28, 31), event,
          in_milliseconds ? "<c> " + cdbg_fmt_duration(time) + " " : cdbg_fmt_uptime(time),
          event_text(log_event{code}, {event(8, 31)}));
}

}

void cdbg_show_dbglog(uint32_t now, uint32_t address, uint32_t last, std::span<const uint32_t> ring) {
    const auto slots = static_cast<uint32_t>(ring.size() / 2);
    print("dbglog[%d]@%x: index=%d cur:(%x)%s\n\n", slots, address, last, now, cdbg_fmt_uptime(now));
    for (uint32_t left = std::min(last, slots); left > 0; --left) {
        const uint32_t number = last - left + 1, slot = number % slots;
        show_entry(number, {ring[2 * slot]}, {ring[2 * slot + 1]});
    }
}
