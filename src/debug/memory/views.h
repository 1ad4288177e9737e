// Translates addresses. The chip's processors share memories, but each processor has its own addresses for them.
#pragma once
#include <cstdint>
#include <optional>

namespace debug {

// A view names the processor whose addresses are meant; view::host stands for the addresses that the command `reg`
// uses. A processor's number is also the number of its bit in section_flags::processors.
enum class view : uint32_t { rodod, ape, tang, kong, bono, primate, srt, host = 8 };

inline constexpr const char* processor_names[] = {"rodod", "ape", "tang", "kong", "bono", "primate", "srt", nullptr};
inline constexpr const char* processor_labels[] = {"<RodOD>", "<APE  >",   "<TANG >", "<KONG >",
                                                   "<BONO >", "<Dazorez>", "<SRT>"};

constexpr uint32_t bit(view processor) { return 1u << static_cast<uint32_t>(processor); }
constexpr const char* label(view processor) { return processor_labels[static_cast<uint32_t>(processor)]; }

// Returns the view of the processor that runs the management firmware: view::primate on chips with Dazorez processors,
// and view::rodod on all others.
view firmware_view();
// Does the same as cdbg_view_to_host, but without a message.
std::optional<uint32_t> host_window(uint32_t address, view from);

}

// Return the address at which the RodOD processor, or the host, finds the same memory. If it can't reach that memory,
// they print a message and return nothing.
std::optional<uint32_t> cdbg_view_to_rodod(uint32_t address, debug::view from);
std::optional<uint32_t> cdbg_view_to_host(uint32_t address, debug::view from);

// Whether ADDRESS lies in one of the processor's memories. Call this before you read from an address that the firmware
// has stored, because it may be invalid.
bool cdbg_addr_valid(debug::view from, uint64_t address);
