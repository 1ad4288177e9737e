#include "device/commands/eye_scan.h"
#include "chip/firmware/requests.h"
#include "device/current.h"
#include "device/device.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

namespace {

constexpr int lanes = 16;
constexpr int eye_columns = 41; // 1/32 UI apart; a UI (unit interval) is the time of one bit
constexpr int eye_rows = 127;   // the first row has the highest voltage
constexpr double target_ber = 1e-12, tail_scale = 0.5;
constexpr int microvolts_per_row = 3520;
constexpr double ui_per_column = 1.0 / 32, mv_per_row = microvolts_per_row / 1000.0;

enum method : uint32_t { by_hardware, by_software };
enum class lane_result { passed, failed, no_answer };

struct eye_scan {
    std::string_view word;
    const char* title;
    lane_result (*run)(lm_device& device, int lane);
};

// The result of a measurement, byte for byte as the firmware returns it.
struct eye_projection {
    int32_t settings[24];
    uint16_t pass, left, right, top, bottom;
};
struct eye_counts {
    int32_t settings[24];
    uint32_t bits[eye_columns][eye_rows], errors[eye_columns][eye_rows];
};
constexpr size_t projection_size = 65535, counts_size = 42040;
static_assert(sizeof(eye_projection) <= projection_size && sizeof(eye_counts) <= counts_size);

// clang-format off
constexpr const char* setting_names[] = {
    "iskew_signed", "qskew_signed", "dlev00_signed", "dlev01_signed", "dlev10_signed", "dlev11_signed",
    "h1p", "h1n", "h2", "h3", "h4", "h5", "h6", "h7", "h8", "h9",
    "aeq", "vga", "appmd", "rxrt", "shd", nullptr, "step", "wm"};
// clang-format on
constexpr int setting_shd = 20;

// Two points outside the opening of the eye. The line through them shows where the edge is at the target error rate,
// which is too low to be measured.
struct eye_points {
    int edge, step = 2;
    double near_rate = 1e-8, far_rate = 1e-5;
};

constexpr double least_rise = 1e-7; // of the error rate from the near point to the far one

template <typename Answer> bool retrieve(lm_device& device, int lane, size_t size, method how, Answer& answer) {
    std::vector<uint8_t> data(size);
    if (selftest_retrieve_eyescan_data(device, static_cast<uint8_t>(lane), how, data) != chip::ok) return false;
    answer = formats::get<Answer>(data);
    return true;
}

void print_steps(const char* name, int steps, const char* end) {
    say("  %-22s : %d (%d mV)%s", name, steps, steps * microvolts_per_row / 1000, end);
}

void print_projection(const eye_projection& eye) {
    say("  Horizontal Eye Left    : %d/32 UI\n", eye.left);
    say("  Horizontal Eye Right   : %d/32 UI\n", eye.right);
    print_steps("Vertical Eye Top", eye.top, "\n");
    print_steps("Vertical Eye Bottom", eye.bottom, "\n\n");

    say("Rx Settings:\n");
    for (size_t i = 0; i < std::size(setting_names); ++i) {
        if (!setting_names[i]) continue;
        say("  %-22s : %s%d\n", setting_names[i], i == setting_shd ? "g" : "", eye.settings[i]);
    }
}

lane_result scan_hw(lm_device& device, int lane) {
    eye_projection eye;
    if (!retrieve(device, lane, projection_size, by_hardware, eye)) return lane_result::no_answer;

    say("\nPCI Eyescan %s on lane %d:\n", eye.pass ? "Passed" : "Failed", lane);
    print_projection(eye);
    return eye.pass ? lane_result::passed : lane_result::failed;
}

// Returns the digit N if the error rate is about 1e-N.
char error_digit(uint64_t bits, uint64_t errors) {
    char digit = '1';
    for (errors *= 10; errors < bits && digit < '8'; errors *= 10) ++digit;
    return digit;
}

void draw_row(const eye_counts& eye, int row) {
    std::string cells;
    for (int column = 0; column < eye_columns; ++column) {
        const uint32_t bits = eye.bits[column][row], errors = eye.errors[column][row];
        if (bits && errors) {
            cells += error_digit(bits, errors);
        } else {
            cells += row % 5 ? (column % 5 ? ' ' : ':') : (column % 5 ? '-' : '+');
        }
    }
    say("%6dmV :  %s\n", static_cast<int>(233.0 - 3.7 * row), cells.c_str());
}

double error_rate(const eye_counts& eye, int column, int row) {
    const uint32_t bits = eye.bits[column][row];
    return bits ? 1.0 * eye.errors[column][row] / bits : 0;
}

bool is_compared(const eye_counts& eye) {
    return std::ranges::any_of(eye.bits[eye_columns / 2], [](uint32_t bits) { return bits > 0; });
}

// Prints how far the eye is open at the target error rate. Returns false if the eye is closed.
bool eyescan_extrapolate(std::span<const double> row, std::span<const double> column) {
    say("\nExtrapolating for BER at 1e-12...\n");
    const auto width = find_eye_edges(row, ui_per_column), height = find_eye_edges(column, mv_per_row);
    if (!width || !height) {
        say("\nExtrapolation Failed.\n");
        return false;
    }

    const std::string line = std::string(81, '=') + "\n";
    say("%sExtrapolation for BER at 1e-12 is completed\n\n<Test Result>:", line.c_str());
    bool open = false;
    if (width->low > width->high) {
        say(" Eye Width margin is not greater than 0%%, test FAILED\n");
    } else if (height->low > height->high) {
        say(" Eye Height margin is not greater than 0%%, test FAILED\n");
    } else {
        open = true;
        say(" Both Eye Width and Height margins are greater than 0%%, test PASSED\n<Margins>:\n"
            "Eye Width margin at le-12 is %0.3f UI\nEye Height margin at le-12 is %0.2f mV\n",
            width->high - width->low, height->high - height->low);
    }
    say("%s", line.c_str());
    return open;
}

lane_result scan_sw(lm_device& device, int lane) {
    eye_counts eye;
    if (!retrieve(device, lane, counts_size, by_software, eye)) return lane_result::no_answer;

    say("\nPCI SW Eyescam on lane %d\n", lane);
    say("\n Each character N represents approximate error rate 1e-N at that location\n"
        "  UI/32  : -20  -15  -10  -5    0    5    10   15   20\n"
        "         :  |----|----|----|----|----|----|----|----|\n");
    for (int row = 0; row < eye_rows; row += 3) draw_row(eye, row);
    say("         :  |----|----|----|----|----|----|----|----|\n"
        "  UI/32  : -20  -15  -10  -5    0    5    10   15   20\n");

    std::vector<double> centre_row, centre_column;
    for (int column = 0; column < eye_columns; ++column) centre_row.push_back(error_rate(eye, column, eye_rows / 2));
    for (int row = 0; row < eye_rows; ++row) centre_column.push_back(error_rate(eye, eye_columns / 2, row));
    if (!is_compared(eye)) centre_row.clear(); // no errors were found because no bits were compared: the eye isn't open
    return eyescan_extrapolate(centre_row, centre_column) ? lane_result::passed : lane_result::failed;
}

double rate_at(std::span<const double> rates, int position) { return rates[static_cast<size_t>(position)]; }

eye_points eye_low_side_points(int edge, std::span<const double> rates) {
    if (edge < 2) return {3};
    for (int step = 2; edge - step > 0; ++step) {
        const double near_rate = rate_at(rates, edge - 1), far_rate = rate_at(rates, edge - step);
        if (far_rate - near_rate >= least_rise) return {edge, step, near_rate, far_rate};
    }
    return {edge};
}

eye_points eye_high_side_points(int edge, std::span<const double> rates) {
    const int count = static_cast<int>(rates.size());
    if (edge + 2 >= count) return {count - 3};
    for (int step = 2; edge + step < count; ++step) {
        const double near_rate = rate_at(rates, edge + 1), far_rate = rate_at(rates, edge + step);
        if (far_rate - near_rate >= least_rise) return {edge, step, near_rate, far_rate};
    }
    return {edge};
}

// Returns the distance from the centre, in standard deviations, at which this bit error rate is reached. The noise is
// assumed to be normally distributed.
double ber_to_q(double ber) {
    // TAIL[i] is the part of a normal distribution that is more than i/10 standard deviations away from the centre, on
    // both sides together. It is rounded to four digits.
    static const std::array<double, 101> tail = [] {
        std::array<double, 101> values;
        for (size_t i = 0; i < values.size(); ++i) {
            const double exact = std::erfc(static_cast<double>(i) / (10 * std::sqrt(2.0)));
            const double digits = std::pow(10, 3 - std::floor(std::log10(exact)));
            values[i] = std::round(exact * digits) / digits;
        }
        return values;
    }();

    const double share = ber / tail_scale;
    size_t i = 0;
    while (i < tail.size() && share <= tail[i]) ++i;
    if (i == 0 || i == tail.size()) return 0;
    return 0.1 * (static_cast<double>(i - 1) + (share - tail[i - 1]) / (tail[i] - tail[i - 1]));
}

// Returns the position of the eye's edge at the target error rate. OUTWARD is the direction from the opening to the two
// points: -1 or 1.
double eye_edge_at_ber(const eye_points& points, int outward) {
    const double near = points.edge + outward, far = points.edge + outward * points.step;
    const double near_q = ber_to_q(points.near_rate), far_q = ber_to_q(points.far_rate);
    if (near_q == far_q) return near; // both error rates are too high: there is no slope
    return near + (ber_to_q(target_ber) - near_q) * (far - near) / (far_q - near_q);
}

constexpr eye_scan scans[] = {{"hw", "PCI Eyescan", scan_hw}, {"sw", "PCI SW Eyescan", scan_sw}};

}

int pci_eyescan(Tcl_Interp* interp, shell::args words) {
    const pci_dev_info_t* const selected = dg_current();
    const bool supported = is_chip_tavik(interp) || is_chip_quillet(interp) || is_chip_skarrow2(interp);
    if (!supported || !selected || !selected->device) {
        say("This test is not supported on this device\n");
        return TCL_ERROR;
    }

    const eye_scan* scan = words.empty() ? &scans[0] : nullptr;
    if (words.size() == 1) {
        for (const eye_scan& known : scans) {
            if (shell::view(words[0]) == known.word) scan = &known;
        }
    }
    if (!scan) {
        say("Usage: pci eyescan <sw/hw>\n");
        return words.size() > 1 ? TCL_ERROR : TCL_OK;
    }

    bool passed = true;
    std::string failed_lanes;
    for (int lane = 0; lane < lanes; ++lane) {
        const lane_result result = scan->run(*selected->device, lane);
        if (result == lane_result::no_answer) say("Unable to run the test.\n");
        if (result == lane_result::failed) failed_lanes += " " + std::to_string(lane);
        passed &= result == lane_result::passed;
        // If the firmware doesn't respond, each further lane could take 22 seconds.
        if (!selected->device->hwrm.awaited.empty()) break;
    }
    if (!passed) say("\n%s failed%s\n", scan->title, failed_lanes.c_str());
    return shell::answer_number(interp, !passed);
}

std::optional<eye_edges> find_eye_edges(std::span<const double> rates, double unit) {
    const auto first = std::ranges::find(rates, 0.0);
    if (first == rates.end()) return {};
    const auto last = std::ranges::find(rates.rbegin(), rates.rend(), 0.0);

    const eye_points low = eye_low_side_points(static_cast<int>(first - rates.begin()), rates);
    const eye_points high = eye_high_side_points(static_cast<int>(rates.rend() - last) - 1, rates);
    return eye_edges{eye_edge_at_ber(low, -1) * unit, eye_edge_at_ber(high, 1) * unit};
}
