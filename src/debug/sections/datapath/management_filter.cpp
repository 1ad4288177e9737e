// Prints the filters that pick out the frames for the chip's management processors. These frames come from the ports or
// from the host.
#include "debug/sections/tables.h"
#include "shell/console/console.h"
#include "shell/display.h"

namespace {

using namespace debug;

constexpr uint32_t filters = 64;

// clang-format off
enum : uint32_t {
    bypass_mode = 0x004, cam_init_done = 0x084, cam_scrub_hit_en = 0x088, cam_scrub_miss_en = 0x08C,
    // 12 bytes for each filter
    l3l4_filter_select = 0x090, filter_bmp_cfg_l2 = 0x094, filter_bmp_cfg_l3l4 = 0x098,
    special_filter_bmp_cfg = 0x390, special_filter_etype_cfg = 0x394, special_filter_tag_data_cfg = 0x398,
    ip_comp = 0x39C, flow_comp = 0x47C, l2_groups = 0x494, l3l4_groups = 0x4C4,
    hdr_errors_enable_cfg = 0x4F4, filter_reconcile_bmp_cfg = 0x4F8, sw_wol_cfg = 0x4FC,
};
// clang-format on

constexpr std::string_view three_ports = "01L", five_ports = "0123L", tunnel_modes = "ITO?";

// Returns a letter for each bit that is set in MAP, and a "_" for each bit that isn't.
std::string map_text(std::string_view letters, uint32_t map) {
    std::string text(letters);
    for (size_t bit = 0; bit < text.size(); ++bit)
        if (!(map >> bit & 1)) text[bit] = '_';
    return text;
}

// Describes how the maps of ports and queues are printed for one kind of filter block: a letter for each bit of the
// map, and headings of the right width.
struct dialect {
    std::string_view ports, queues;
    const char *queue_names, *l2_head, *l3l4_head;
};
constexpr const char* l2_head_of_three = " id  G  T| P  L2 dmac/type     #oi vlans|W   dqmap\n"
                                         " == === =|=== ================ =========|= =========\n";
constexpr const char* l3l4_head_of_three =
    " id  G  T|i  P  etyp v[L3,F]pr dip_l64/sip_l64   dl4p sl4p vh| dqmap   |l2comp\n"
    " == === =|= === ==== = == = == ================= ==== ==== ==|=========|= = ==\n";

constexpr dialect nimbra_rxp = {three_ports, "hatk", "Host,Ape,Tang,Kong", l2_head_of_three, l3l4_head_of_three};
constexpr dialect nimbra_te = {three_ports, "01L?", "port0,1,Lpbk", l2_head_of_three, l3l4_head_of_three};
// clang-format off
constexpr dialect later_rxp = {five_ports, "hatk", "Host,Ape,Tang,Kong",
    " id  G  T|  P   L2 dmac/type     #oi vlans|W   dqmap\n"
    " == === =|===== ================ =========|= =========\n",
    " id  G  T|i   P   etyp v[L3,F]pr dip_l64/sip_l64   dl4p sl4p vh| dqmap   |l2comp\n"
    " == === =|= ===== ==== = == = == ================= ==== ==== ==|=========|= = ==\n"};
constexpr dialect later_te = {five_ports, five_ports, "port0,1,2,3,Lpbk",
    " id  G  T|  P   L2 dmac/type     #oi vlans|W   dqmap\n"
    " == === =|===== ================ =========|= ===========\n",
    " id  G  T|i   P   etyp v[L3,F]pr dip_l64/sip_l64   dl4p sl4p vh| dqmap     |l2comp\n"
    " == === =|= ===== ==== = == = == ================= ==== ==== ==|===========|= = ==\n"};
// clang-format on

struct filter_block {
    const char* name;
    const dialect& maps;
    registers r;
    dwords l2_cam, l3l4_cam;
    bool verbose;

    // Returns a letter for each bit that is set in a map of queues. The map's first four bits begin at bit LOW of the
    // register WORD. The fifth bit has a place of its own, FIFTH, because only later chips have it.
    std::string queues(reg word, unsigned low, unsigned fifth) const {
        return map_text(maps.queues, word(low, low + 3) | word[fifth] << 4);
    }
    // Returns a bit for each group that a filter belongs to: management, quarantine, and general. Each group has a mask
    // with a bit for each filter.
    uint32_t groups_of(uint32_t masks, uint32_t filter) const {
        const auto in = [&](uint32_t group) { return r[masks + 16 * group + filter / 32 * 4][filter % 32]; };
        return in(0) | in(1) << 1 | in(2) << 2;
    }
};

// Returns a filter's key, the values that a frame is compared with. The key is in the filter's first row of the CAM.
// Since the second generation of chips, each filter has a second row.
entry key_of(const dwords& cam, uint32_t filter) {
    const std::span rows = std::span(cam).subspan(cam.size() / filters * filter, cam.size() / filters);
    return {{rows.begin(), rows.end()}};
}

void show_settings(const filter_block& block) {
    const registers& r = block.r;
    const reg errors = r[hdr_errors_enable_cfg], reconcile = r[filter_reconcile_bmp_cfg], wol = r[sw_wol_cfg];
    print("%s filters\nmgmt filters @%08x-7fc    bypass=%d\n", block.name, r.base, r[bypass_mode][0]);
    print("    hdrErrEn[%08x]@4f4|l4=%x l3=%x l2=%x t=%x tl4=%x tl3=%x\n", errors, errors(26, 29), errors(20, 23),
          errors[18], errors(12, 15), errors(6, 9), errors(0, 3));
    print("   reconcile[%08x]@4f8|def_dqmap=%s %s overrideQ=%s errDest=%s\n", reconcile, block.queues(reconcile, 0, 16),
          block.queues(reconcile, 4, 20), block.queues(reconcile, 8, 24), block.queues(reconcile, 12, 28));
    print("    swWolCfg[%08x]@4fc|overrideEn=%d wolEn=%d\n", wol, wol[0], wol[1]);
    print("\n Captions: G=group(Mgmt,Quarantine,General) T=tunnelMode(Inner,Tunnel,Outmost)\n"
          "     P=portMap dqmap=destMap,quarMap(%s)\n",
          block.maps.queue_names);
}

std::string l2_row(const filter_block& block, uint32_t filter) {
    const entry key = key_of(block.l2_cam, filter);
    const reg setup = block.r[filter_bmp_cfg_l2 + 12 * filter];
    const auto vlan = [&](uint32_t nth) {
        return key(24, 25) > nth ? format("%03x", key(12 * nth, 12 * nth + 11)) : "---";
    };
    return fill("%c|%s %04x-%04x-%04x %c %d %s %s|%d %s %s\n",
                {tunnel_modes[setup(8, 9)], map_text(block.maps.ports, key(76, 80)), key(60, 75), key(44, 59),
                 key(28, 43), "UMB?"[key(26, 27)], key(24, 25), vlan(1), vlan(0), setup[10], block.queues(setup, 0, 16),
                 block.queues(setup, 4, 24)});
}

std::string l3l4_row(const filter_block& block, uint32_t filter) {
    const entry key = key_of(block.l3l4_cam, filter);
    const reg select = block.r[l3l4_filter_select + 12 * filter], setup = block.r[filter_bmp_cfg_l3l4 + 12 * filter];
    const bool ipv6 = key[180];

    std::string text = fill("%c|%d %s %04x %d %02x %x %02x ",
                            {tunnel_modes[setup(8, 9)], key[202], map_text(block.maps.ports, key(197, 201)),
                             key(181, 196), ipv6 ? 6 : 4, key(172, 179), key(170, 171), key(162, 169)});
    text += ipv6 ? fill("%08x_%08x ", {key(66, 97), key(34, 65)}) : fill("%08x %08x ", {key(34, 65), key(98, 129)});
    text += fill("%04x %04x %c%c|%s %s|%c %c %02x\n",
                 {key(2, 17), key(18, 33), key[1] ? '3' : '_', key[0] ? '4' : '_', block.queues(setup, 0, 16),
                  block.queues(setup, 4, 24), select.when(10, "s", "_"), select.when(9, "t", "_"), select(0, 5)});
    if (ipv6) text += fill("                             %08x_%08x\n", {key(130, 161), key(98, 129)});
    return text;
}

struct layer {
    const char *title, *captions;
    const char* dialect::*head;
    unsigned cam; // the layer's bit in the registers that both layers share
    uint32_t groups;
    std::string (*row)(const filter_block&, uint32_t filter);
};
// clang-format off
constexpr layer layers[] = {
    {"[Layer2 filter]*64  ", "    W=wolEn\n", &dialect::l2_head, 0, l2_groups, l2_row},
    {"[Layer3,4 filter]*64", "    pr=l3_prot i=ipHdrValid vh=validHdr l2comp=skipMatch,useTunnel,l2Id\n",
     &dialect::l3l4_head, 1, l3l4_groups, l3l4_row},
};
// clang-format on

void show_layer(const filter_block& block, const layer& it) {
    const registers& r = block.r;
    print("\n%s   camInitDone=%d scrubHitEn=%d scrubMissEn=%d\n", it.title, r[cam_init_done][it.cam],
          r[cam_scrub_hit_en][it.cam], r[cam_scrub_miss_en][it.cam]);
    heading head(std::string(it.captions) + block.maps.*it.head);
    for (uint32_t filter = 0; filter < filters; ++filter) {
        if (const uint32_t groups = block.groups_of(it.groups, filter); groups || block.verbose)
            head.print_row(fill(" %02x %s %s", {filter, map_text("MQG", groups), it.row(block, filter)}));
    }
    if (!head.shown()) print("    No active filters.\n");
}

// Returns a mask of the entries of a compression table that must be printed. These are the entries that an active
// filter uses: bits LOW to HIGH of the filter's key have a bit for each entry. If the user wants details, all entries
// are printed.
reg entries_in_use(const filter_block& block, unsigned low, unsigned high) {
    uint32_t used = block.verbose ? ~0u : 0;
    for (uint32_t filter = 0; filter < filters; ++filter)
        if (block.groups_of(l3l4_groups, filter)) used |= key_of(block.l3l4_cam, filter)(low, high);
    return {used};
}

void show_address_compression(const filter_block& block) {
    const registers& r = block.r;
    const reg used = entries_in_use(block, 172, 179);
    heading head("\n[L3 addr compression]*8\n i| P  T type  ip_val(ms64b)    ip_mask(ms64b)\n"
                 " =|=== = ==== ================= =================\n");
    for (uint32_t i = 0, at = ip_comp; i < 8; ++i, at += 28) {
        if (!used[i]) continue;

        const reg setup = r[at];
        const std::string address =
            setup[0] ? fill("6 %08x_%08x %08x_%08x", {r[at + 16], r[at + 12], r[at + 24], r[at + 20]})
                     : fill("4 %08x          %08x", {r[at + 4], r[at + 20]});
        head.print_row(fill(" %x|%s %c %s %s\n", {i, map_text(three_ports, setup(4, 6)), tunnel_modes[setup(2, 3)],
                                                  setup.when(1, "sa", "da"), address}));
    }
}

void show_flow_compression(const filter_block& block) {
    constexpr const char* sources[] = {"t_l3_flow", "l3_flow  ", "tunnel_id", "???      "};

    const registers& r = block.r;
    const reg used = entries_in_use(block, 170, 171);
    heading head("\n[Flow ID compression]*2\n i| P  select    flow   mask\n =|=== ========= ====== ======\n");
    for (uint32_t i = 0, at = flow_comp; i < 2; ++i, at += 12) {
        if (!used[i]) continue;
        head.print_row(fill(" %x|%s %s %06x %06x\n", {i, map_text(three_ports, r[at](2, 4)), sources[r[at](0, 1)],
                                                      r[at + 4](0, 23), r[at + 8](0, 23)}));
    }
}

void show_congestion_filter(const filter_block& block) {
    const reg setup = block.r[special_filter_bmp_cfg], tag = block.r[special_filter_tag_data_cfg];
    if (!setup(8, 10) && !block.verbose) return;

    print("\n[QCN reaction point filter]    field=fieldEnable(Etype,tagState,tagData)\n"
          "  P  field etyp dataMi,Max| dqmap\n"
          " === ===== ==== ==========|=========\n"
          " %s %s   %04x %04x %04x |%s %s\n",
          map_text(three_ports, setup(11, 13)), setup.flags({{10, "E", "_"}, {9, "S", "_"}, {8, "D", "_"}}),
          block.r[special_filter_etype_cfg](16, 31), tag(0, 15), tag(16, 31), block.queues(setup, 0, 24),
          block.queues(setup, 4, 28));
}

void dump(const filter_block& block) {
    const shell::without_pauses in_one_go;
    print("\n");
    block.r.dump();
    print("L2 CAM:\n%sL3L4 CAM:\n%s", disp_32bit_array(block.l2_cam, 0), disp_32bit_array(block.l3l4_cam, 0));
}

void cdbg_show_mgmt_filter_regs(const filter_block& block) {
    show_settings(block);
    for (const layer& it : layers) show_layer(block, it);
    show_address_compression(block);
    show_flow_compression(block);
    show_congestion_filter(block);
    if (block.verbose) dump(block);
    print("\n");
}

}

void cdbg_show_mgmt_filter(engine block, section_flags flags) {
    const bool te = block == engine::te;
    if (te && cdbg_in_vaux) return print(" TE_MGMT not active in Vaux\n");

    const uint32_t rows = first_generation() ? filters : 2 * filters;
    cdbg_show_mgmt_filter_regs({
        .name = te ? "TE_MGMT" : "RXP",
        .maps = is_nimbra() ? (te ? nimbra_te : nimbra_rxp) : (te ? later_te : later_rxp),
        .r = {view::host, te ? 0x0244F000u : 0x0021E000u, 320},
        .l2_cam = fetch_entries(te ? TE_MGMT_FILTERS_L2 : RE_MGMT_FILTERS_L2, 0, rows),
        .l3l4_cam = fetch_entries(te ? TE_MGMT_FILTERS_L3L4 : RE_MGMT_FILTERS_L3L4, 0, rows),
        .verbose = flags.verbose,
    });
}
