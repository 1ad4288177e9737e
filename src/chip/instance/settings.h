// The settings of a PCI function's driver: its rings, its buffers, its link. Most of them take effect only if they
// are set before the driver is loaded. Unloading the driver resets them.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

struct lm_device;

namespace chip {

inline constexpr uint32_t most_rings = 1280; // the most rings of each kind, one for each client
inline constexpr uint32_t most_rx_descriptors = 32767;
inline constexpr uint32_t default_buffer_length = 1536, default_aggregation_length = 65535;
template <class Value> using per_ring = std::array<Value, most_rings>;

enum ring_kind : uint8_t { tx_ring, rx_ring, cmp_ring, agg_ring }; // index of bd_pte_depth, num_bd and bd_page_size
enum completion_kind : uint8_t { tx_cmp, rx_cmp, agg_cmp };        // index of cag_ring_cnt
// How the chip places a received frame in the buffers.
enum class placement : uint8_t { normal, jumbo, hds };
// Whether the port belongs to a single PCI function (sf), or several PCI functions share it (npar).
enum class device_mode : uint8_t { automatic, sf, npar };

// The size of one external exact-match table (EEM, see chains.h).
struct eem_resource {
    bool short_keys = false;  // 32 bytes instead of 64
    uint32_t flow_counts = 0; // the table has 32 Ki entries, doubled so many times
};

struct settings {
    uint32_t tx_ring_cnt = 1, rx_ring_cnt = 1, agg_ring_cnt = 1;
    // The number of completion slots for the transmit, the receive and the aggregation rings. A slot stands for a
    // completion ring: slots with the same index share one.
    std::array<uint32_t, 3> cag_ring_cnt{1, 1, 1};
    per_ring<uint16_t> tx_ring_client{}, rx_ring_client{}, agg_ring_client{}; // the completion slot of each ring
    uint32_t agg_ring_base = 0;                                               // the first aggregation ring's logical id
    uint8_t tx_cos_cnt = 8, rx_cos_cnt = 8;
    uint8_t func_per_port = 1, sb_cnt = 0, fw_client_cnt = 0; // the last two: this function's share of its port

    std::array<uint8_t, 4> bd_pte_depth{};  // 1 if the rings of this kind have page tables
    std::array<uint16_t, 4> num_bd{};       // the descriptors of a ring; 0 for as many as its pages hold
    std::array<uint32_t, 4> bd_page_size{}; // in bytes; 0 for 4096

    per_ring<uint16_t> tx_desc_cnt{}, rx_desc_cnt{}; // in packets; rx_desc_cnt also counts for the aggregation ring
    per_ring<uint32_t> mtu{}, rx_buf_len{};
    uint32_t rx_post_threshold = 0, rx_padding = 0, agg_len = 0, hds_offset = 0, ofld_cap = 0;
    chip::placement placement = placement::normal;
    bool rx_post_stop = false, sop_padding = false, eop_padding = false;
    bool keep_vlan_tag = false;
    std::array<uint8_t, 2> vlan_ctrl{}; // if both are 0, the chip adds no VLAN tags to sent frames
    bool tpa_enable = false, tpa_gro = false;
    bool stat_ejection = false; // gives function 0 one more aggregation ring, for the counters of flows

    // How received frames are spread over the rings: by a hash of their addresses (rss), by load balancing (lb), or by
    // their class of service (cos).
    struct {
        bool on = false;
        std::array<uint8_t, 40> key{};
        uint32_t context = 0, tuple_index = 0;
        uint8_t tuple_value = 0;
    } rss;
    struct {
        bool on = false;
        std::array<uint8_t, 42> key{};
        uint8_t context = 0;
    } lb;
    struct {
        bool on = false;
        uint8_t config = 0, default_cos = 0, context = 0;
    } cos;

    // The external exact-match tables (EEM): index 0 is for sent frames, 1 for received ones.
    struct eem_direction {
        bool on = false;
        std::array<eem_resource, 2> resources{};
    };
    std::array<eem_direction, 2> eem{};

    uint8_t req_medium = 0, req_line_speed = 0; // codes of chip/instance/link.h
    bool forced_speed = false;                  // the firmware sets this speed, and doesn't negotiate
    uint8_t advertised_speeds = 0x1F;           // a bit for each of 1, 10, 25, 40 and 50 Gbit/s
    uint32_t req_flow_ctrl = 0, phy_selection = 0;
    chip::device_mode device_mode = device_mode::automatic;
    uint8_t bd_cos_pause = 0;
    uint32_t tx_mbuf = 0, rx_mbuf = 0;

    uint32_t medium_word() const { return uint32_t{req_line_speed} << 8 | req_medium; }
};

// Sets the rings, the buffers, the flow control and some other settings to the default values for the device's chip.
// Also sets the medium of a physical function, if formats/maker.h names it. The chip must have been identified before.
void default_settings(lm_device& device);
// Replaces each setting that is out of its range by its default, and an unusable MAC address by perm_mac.
void validate_params(lm_device& device);

}
