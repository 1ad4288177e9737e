// The microcontroller of a SerDes core: its commands, and its two RAMs, which a driver reaches through a window of
// registers.
#pragma once
#include "adapter/faults.h"
#include "adapter/serdes/registers.h"
#include <functional>
#include <optional>

namespace adapter::serdes {

class Micro {
public:
    Micro(const Kind& core, Registers& storage, const Faults& board) : kind(core), registers(storage), faults(board) {
        reset();
    }

    void reset();                             // called at the core's reset; a running microcontroller goes on
    void written(uint8_t lane, uint16_t reg); // called after a register of the PMD was written
    void before_read(uint16_t reg);

    bool runs_whole_image();
    uint16_t core_word() const;
    uint8_t& lane_variable(uint8_t lane, uint16_t offset);

    // A function that simulates how long the microcontroller needs to start. It must call ANSWER when the
    // microcontroller can take commands. ANEW is true if the microcontroller has run the same program before: then it
    // needs longer.
    std::function<void(bool anew, std::function<void()> answer)> boot = [](bool, const auto& answer) { answer(); };

private:
    uint16_t& word(uint16_t reg, uint8_t lane = 0) { return registers.at(pmd, lane, reg); }
    uint8_t* byte_at(uint32_t address); // null if there is no RAM at this address
    uint32_t next_address(uint16_t reg, uint32_t step);
    void store();
    void fetch();
    void clear_ram();
    void follow_resets();
    void put(uint32_t start, uint32_t size, uint32_t value);
    void block_window_written(uint16_t reg);
    void block_window_store();
    void block_window_fetch();
    void run(bool released);
    void show_state();
    void obey(uint8_t lane);
    bool is_alive() const;

    const Kind& kind;
    const Design& design = *kind.design;
    Registers& registers;
    const Faults& faults;
    std::vector<uint8_t> program, data;
    uint32_t block_bytes = 0;                               // bytes written since the address was set
    bool running = false, answers = false, has_run = false; // has_run: whether it has run the present program before
    uint32_t starts = 0;
    std::optional<bool> whole; // whether the program is the right one; empty if that isn't checked yet
};

}
