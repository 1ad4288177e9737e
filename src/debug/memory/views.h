// Each processor of the chip has addresses of its own for the same memories.
#pragma once
#include <cstdint>
#include <optional>

namespace debug {

// A processor's number is also its bit in the flags of a section. The host's addresses are those of `reg`.
enum class view : uint32_t { rodod, ape, tang, kong, bono, primate, srt, host = 8 };

inline constexpr const char* processor_names[] = {"rodod", "ape", "tang", "kong", "bono", "primate", "srt", nullptr};
inline constexpr const char* processor_labels[] = {"<RodOD>", "<APE  >",   "<TANG >", "<KONG >",
                                                   "<BONO >", "<Dazorez>", "<SRT>"};

constexpr uint32_t bit(view processor) { return 1u << static_cast<uint32_t>(processor); }
constexpr const char* label(view processor) { return processor_labels[static_cast<uint32_t>(processor)]; }

view firmware_view(); // of the management firmware: primate or rodod, by the chip
std::optional<uint32_t> host_window(uint32_t address, view from); // cdbg_view_to_host without a message

}

// Without a translation they say so.
std::optional<uint32_t> cdbg_view_to_rodod(uint32_t address, debug::view from);
std::optional<uint32_t> cdbg_view_to_host(uint32_t address, debug::view from);

// Whether a pointer of the firmware leads into a memory.
bool cdbg_addr_valid(debug::view from, uint64_t address);
