// Prints the length of the largest frame that each ring may send (MTU), and that each VNIC may receive (MRU). A VNIC is
// a virtual network interface of the chip.
#include "debug/sections/tables.h"

namespace {

using namespace debug;

constexpr uint32_t tdi_mtu_size = 0x00100040, tmp_port_cntl_2 = 0x001B0140, trp_raweth_qp1_mtu = 0x0530012C;
constexpr uint32_t tdi_vf_map = 0x00107000, te_bld_mtu_size = 0x02451000, te_bld_roce_mtu_size = 0x02454000;
constexpr uint32_t default_mtu = 9600, no_mru = 1, vnics = 512;

std::string function_name(bool is_vf, uint32_t vf, uint32_t pf) {
    return is_vf ? format("vf%03u", vf) : format("pf%03u", pf);
}

void show_ring_limits(bool verbose) {
    const dwords limits = fetch(view::host, te_bld_mtu_size, 340);
    print("\nte_bld_mtu_size[tx_ring]@%08x: default 9600\ntx_ring:\nidx  mtu pf/vf\n--- ---- -----\n", te_bld_mtu_size);
    for (uint32_t ring = 0; ring < limits.size(); ++ring) {
        const reg limit = {limits[ring]}, owner = host_reg(tdi_vf_map + 4 * ring);
        if (limit.all == default_mtu && !verbose) continue;
        print("%3d %4d %s %s\n", ring, limit(0, 15), function_name(owner[16], owner(0, 6), owner(8, 11)),
              limit.when(31, "exceed"));
    }
}

void show_roce_limits() {
    const dwords limits = fetch(view::host, te_bld_roce_mtu_size, 256);
    print("\nte_bld_roce_mtu_size[ring]@%08x: default 9600\n", te_bld_roce_mtu_size);
    for (uint32_t ring = 0; ring < limits.size(); ++ring) {
        const reg limit = {limits[ring]};
        if (limit.all != default_mtu) print("ring%d:%d%s\n", ring, limit(0, 15), limit.when(31, " exceed"));
    }
}

std::string context(bool valid, uint32_t which) { return valid ? format("%3u ", which) : "--- "; }

void print_vnic_head(const char* table, uint32_t address, const char* column) {
    print("\n---- MRU:\n%s[]@%08x: default: no enforcement\n                                 rss cos cring\n"
          "idx %s  mru pf/vf ctx ctx dflt\n--- ----------------- ---- ----- --- --- ----\n",
          table, address, column);
}

void show_vnics(bool verbose) {
    const memory table = {view::host, chip::vnic_table, vnics, 2};
    print_vnic_head("re_vnic_lookup_table", table.address, "vnic_lookup_table");
    for (uint32_t index = 0; index < vnics; ++index) {
        const entry e = table[index];
        if (!verbose && (e(10, 23) == no_mru || !e.words[0] || !e.words[1])) continue;
        print("%03d %08x-%08x:%4d %s %s%s%4d\n", index, e.words[1], e.words[0], e(10, 23),
              function_name(e[61], e(53, 59), e(49, 52)), context(e[41], e(33, 40)), context(e[32], e(24, 31)),
              e(0, 9));
    }
}

void show_wide_vnics(bool verbose) {
    print_vnic_head("re_vnic_lookup_p45_table", chip::vnic_table_p45, "vnic_lookup_p45_table");
    borrowed selector(view::host, chip::vnic_page_p45);
    for (uint32_t index = 0; index < vnics; ++index) {
        selector.set(index);
        const entry e = read_entry(view::host, chip::vnic_table_p45, 5);
        if (!verbose && e(128, 141) == no_mru) continue;
        print("%03d %08x-%08x-%08x-%08x-%08x:%4d %s %s%s%4d\n", index, e.words[4], e.words[3], e.words[2], e.words[1],
              e.words[0], e(128, 141), function_name(e(104, 113), e(104, 113), e(96, 99)), context(e[93], e(64, 71)),
              context(e[63], e(32, 39)), e(0, 8));
    }
    selector.give_back();
}

}

void cdbg_show_mtu(section_flags flags) {
    if (cdbg_in_vaux) return print(" TE_BLD, RE_VNIC not active in Vaux\n");

    print("---- MTU:\n");
    print("        tdi_mtu_sz@%08x: %d\n", tdi_mtu_size, host_reg(tdi_mtu_size));
    const dwords ports = fetch(view::host, tmp_port_cntl_2, 3);
    print(" tmp_port_cntl_2[]@%08x: p0:%d p1:%d lpbk:%d\n", tmp_port_cntl_2, ports[0], ports[1], ports[2]);
    if (!first_generation()) print("trp_raweth_qp1_mtu@%08x: %d\n", trp_raweth_qp1_mtu, host_reg(trp_raweth_qp1_mtu));

    show_ring_limits(flags.verbose);
    if (!first_generation()) show_roce_limits();
    if (cur_chip_gen == 40) show_vnics(flags.verbose);
    if (cur_chip_gen > 40) show_wide_vnics(flags.verbose);
    print("\n");
}
