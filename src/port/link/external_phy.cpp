// Sets up the external PHYs for copper cables. If a port has a 10GBASE-T PHY, this PHY negotiates with the link
// partner, and the port itself doesn't. A gigabit PHY only needs some of its registers to be set.
#include "port/link/mdio.h"
#include "port/link/steps.h"

namespace {

using namespace port;

constexpr phy_register pcs_control = {3, 0}, lpi_control = {1, 0xA88A};
constexpr phy_register offer_10g = {7, 0x20}, partner_10g = {7, 0x21}, offer_eee = {7, 0x3C};
constexpr phy_register an_control = {7, 0xFFE0}, offer_pause = {7, 0xFFE4}, partner_pause = {7, 0xFFE5};
constexpr phy_register offer_1g = {7, 0xFFE9}, partner_1g = {7, 0xFFEA};
constexpr phy_register link_status = {30, 0x400D}, mailbox_command = {30, 0x4005}, mailbox_status = {30, 0x4037};
constexpr uint16_t first_mailbox_word = 0x4038;
constexpr int pause_shift = 10; // the place of the two pause bits in the registers offer_pause and partner_pause

constexpr uint16_t get_eee_mode = 0x8008, set_eee_mode = 0x8009, native_eee = 10;
using mailbox_words = std::array<uint16_t, 5>;

copper_phy phy_of(const job& at) { return {at.device, at.config.external_phy_address}; }

bool is_free(uint16_t mailbox) { return mailbox != 2 && mailbox != 0xBBBB; }
bool is_done(uint16_t mailbox) { return mailbox == 4 || mailbox == 8; }

// Sends a command to the PHY's firmware. If the command has arguments, pass them as WORDS. If it has results, leave
// WORDS out, and the function returns the results. Returns nothing if the PHY doesn't respond.
std::optional<mailbox_words> lm_hw_pm_ext_phy_mbox_cmd(const copper_phy& phy, uint16_t command,
                                                       const std::optional<mailbox_words>& words = {}) {
    constexpr chip::patience wait = {20, 100'000};
    const auto word = [](size_t i) { return phy_register{30, static_cast<uint16_t>(first_mailbox_word + i)}; };
    if (!phy.await(mailbox_status, is_free, wait)) return {};

    for (size_t i = 0; words && i < words->size(); ++i) phy.write(word(i), (*words)[i]);
    phy.write(mailbox_command, command);
    if (!phy.await(mailbox_status, is_done, wait)) return {};
    if (words) return words;

    mailbox_words results;
    for (size_t i = 0; i < results.size(); ++i) results[i] = phy.read(word(i));
    return results;
}

// Whether the PHY uses Energy-Efficient Ethernet (EEE). If it doesn't respond, the result is false.
bool uses_eee(const copper_phy& phy) {
    const uint16_t mode = lm_hw_pm_ext_phy_mbox_cmd(phy, get_eee_mode).value_or(mailbox_words{})[0];
    return mode == 1 || mode == 2 || mode == native_eee || mode == no_phy;
}

// Switches EEE on or off. If that fails, the bring-up goes on, because the link doesn't need EEE. The failure isn't
// traced if the PHY's start has failed already.
void lm_hw_pm_ext_phy_set_mode(const job& at, bool eee) {
    const mailbox_words arguments = {eee ? native_eee : uint16_t{0}, 0, 0x04AA, 0x04A9, 0};
    if (!lm_hw_pm_ext_phy_mbox_cmd(phy_of(at), set_eee_mode, arguments) && at.shared.powered_up)
        at.fail(trace_error, "The PHY at address %d didn't accept its EEE mode\n", at.config.external_phy_address);
}

// Switches Energy-Efficient Ethernet (EEE) on or off, as the port's configuration asks. Returns true if this has
// changed the PHY's setting.
bool set_eee(const job& at) {
    constexpr uint16_t eee_1g = 4, eee_10g = 8, tx_lpi = 2;
    const uint16_t can = at.config.autoneg_cap, options = at.config.option_flag;
    const copper_phy phy = phy_of(at);
    const bool before = uses_eee(phy), wanted = options & with_eee;

    const uint32_t offer = (can & can_eee_1g ? eee_1g : 0) | (can & can_eee_10g ? eee_10g : 0);
    if (offer != 0) phy.write(offer_eee, offer);
    lm_hw_pm_ext_phy_set_mode(at, wanted);
    phy.change(lpi_control, tx_lpi, options & without_tx_lpi ? 0 : tx_lpi);
    return wanted != before;
}

// Sets the speeds and the flow control that the PHY offers its link partner. Returns true if the offer has changed.
bool offer_speeds_and_pause(const job& at) {
    constexpr uint16_t at_10g = 0x1000, at_1g = 0x0300;
    const copper_phy phy = phy_of(at);
    const auto offers = [&config = at.config](ability bit, uint32_t speed) {
        return config.an_enabled ? (config.autoneg_cap & bit) != 0 : config.speed == speed;
    };
    bool changed = phy.change(offer_10g, at_10g, offers(can_10g, 10000) ? at_10g : 0);
    changed |= phy.change(offer_1g, at_1g, offers(can_1g, 1000) ? at_1g : 0);

    const uint32_t before = phy.read(offer_pause);
    const uint32_t pause = (before & ~(3u << pause_shift)) | uint32_t{lm_hw_pm_get_pause_mode(at)} << pause_shift;
    chip::trace(at.device, trace_detail, "AN adv = 0x%x\n", pause);
    phy.write(offer_pause, pause);
    return changed || pause != before;
}

void restart_autoneg(const copper_phy& phy) {
    constexpr uint16_t enable_and_restart = 0x1200;
    phy.write(an_control, phy.read(an_control) | enable_and_restart);
}

uint32_t speed_in(uint16_t status) {
    constexpr uint32_t speeds[] = {0, 100, 1000, 10000};
    constexpr uint16_t either_link = 0xA;
    return status != no_phy && status & either_link ? speeds[status >> 3 & 3] : 0;
}

// The PHY qp494 sometimes comes up at a slower speed than the one that both sides support. If this has happened, the
// function starts the negotiation again and returns true.
bool lm_hw_pm_ext_phy_an_restart(const job& at, uint32_t speed) {
    constexpr uint16_t has_10g = 0x0800, has_1g = 0x0C00, receiver_ok = 0x2000;
    if (lm_hw_pm_get_phy_type(at.config) != phy_qp494 || speed == 10000) return false;

    const copper_phy phy = phy_of(at);
    uint16_t partner = phy.read(partner_10g);
    if (!(at.config.autoneg_cap & can_10g && partner & has_10g)) {
        if (partner != 0) return false;
        partner = phy.read(partner_1g);
        if (!(at.config.autoneg_cap & can_1g && partner & has_1g)) return false;
    }
    if (partner & receiver_ok) return false;

    restart_autoneg(phy);
    return true;
}

// Sets the PHY's registers for the speed of the link. SPEED is 0 if the link is down.
void lm_hw_pm_ext_phy_config_speed(const copper_phy& phy, uint32_t speed) {
    phy.change({1, 0xA82F}, 0xFFFF, 128);
    phy.change({1, 0xA838}, 0xFFFF, 17);
    phy.change({1, 0xA832}, 0xFFFF, 6);
    phy.change({1, 0xA83B}, ~0x8E07u, speed == 0 ? 0 : speed == 10000 ? 0x50 : 0x2040);
    phy.change({1, 0xA8EC}, 0x8080, 0x8080);
}

// A gigabit PHY has more registers than clause 22 can address. To access one of the additional registers, write its
// number into register 30. Then read or write its value through register 31.
constexpr uint16_t expansion_index = 30, expansion_data = 31;

uint16_t lm_hw_pm_gphy_exp_read(lm_device& device, uint8_t phy, uint16_t reg) {
    pm_intf_miim_c22_write(device, phy, expansion_index, reg);
    return pm_intf_miim_c22_read(device, phy, expansion_data);
}

void lm_hw_pm_gphy_exp_write(lm_device& device, uint8_t phy, uint16_t reg, uint16_t value) {
    pm_intf_miim_c22_write(device, phy, expansion_index, reg);
    pm_intf_miim_c22_write(device, phy, expansion_data, value);
}

}

void lm_hw_pm_ext_phy_config_an(job& at) {
    constexpr uint16_t low_power = 0x0800, loopback = 0x4000;
    const copper_phy phy = phy_of(at);
    phy.change(pma_control, low_power, 0);

    const bool new_eee = set_eee(at), new_offer = offer_speeds_and_pause(at);
    if (new_eee || new_offer) restart_autoneg(phy);
    phy.change(pcs_control, loopback, at.config.lpbk == loop_internal_phy ? loopback : 0);
}

uint8_t lm_hw_pm_ext_phy_an_pause(job& at) {
    const copper_phy phy = phy_of(at);
    const uint16_t own = phy.read(offer_pause), partner = phy.read(partner_pause);
    const int ours = (own >> pause_shift & 3) << 2, word = ours | (partner >> pause_shift & 3);
    chip::trace(at.device, trace_detail, "local=0x%x; local result=0x%x\n", own, ours);
    chip::trace(at.device, trace_detail, "remote=0x%x; with remote=0x%x\n", partner, word);
    return static_cast<uint8_t>(word);
}

bool lm_hw_pm_ext_phy_speed_match(job& at) {
    constexpr uint16_t settled = 0x2000;
    constexpr uint32_t id_of_10g = 2, id_of_1g = 0x58;
    if (!at.behind_10gbase_t()) return false;

    const uint16_t status = phy_of(at).read(link_status);
    const uint32_t speed = speed_in(status), id = at.read_pcs(pcs_speed_control) & 0xFF;
    return status & settled && ((speed == 10000 && id == id_of_10g) || (speed == 1000 && id == id_of_1g));
}

uint32_t lm_hw_pm_ext_phy_link_status(job& at) {
    const copper_phy phy = phy_of(at);
    uint32_t& known = at.own().link_speed;
    const uint32_t speed = speed_in(phy.read(link_status));
    if (speed == 0) return known = 0;

    known = known == 0 && lm_hw_pm_ext_phy_an_restart(at, speed) ? 0 : speed;
    if (lm_hw_pm_get_phy_type(at.config) != phy_qp456) lm_hw_pm_ext_phy_config_speed(phy, known);
    return known;
}

void lm_hw_pm_gphy_init(job& at) {
    constexpr uint16_t control = 0, window_data = 21, window = 23;
    lm_device& device = at.device;
    const uint8_t phy = at.config.external_phy_address;
    const auto write = [&](uint16_t reg, uint16_t value) { pm_intf_miim_c22_write(device, phy, reg, value); };
    const auto write_through = [&](uint16_t reg, uint16_t value) {
        write(window, reg);
        write(window_data, value);
    };
    const auto clear = [&](uint16_t reg, uint16_t bits) {
        lm_hw_pm_gphy_exp_write(device, phy, reg, lm_hw_pm_gphy_exp_read(device, phy, reg) & ~bits);
    };

    lm_hw_pm_gphy_exp_write(device, phy, 0x87, 0x8000);
    write(expansion_data, 0x8000);
    write(window, 0x0D19);
    write_through(0x0D19, pm_intf_miim_c22_read(device, phy, window_data) | 8);
    write_through(0x0F7E, 0);
    write_through(0x0D19, 0x4189);
    write_through(0x0D19, 0xC189);
    lm_hw_pm_gphy_exp_write(device, phy, 0x21, 0xFC01);
    write(control, 0x0140);
    clear(0x22D, 0x10);
    clear(0x2A, 0x20);
}
