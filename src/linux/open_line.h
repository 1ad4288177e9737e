#pragma once
#include <string>
#include <vector>

namespace platform {

// The text of the last line on the screen, which isn't ended yet: the prompt and what the user has typed. It is kept so
// that the line can be drawn again.
class OpenLine {
public:
    void add(char byte); // adds a byte that was printed and isn't part of an escape sequence
    size_t cursor() const { return at; }
    std::string text() const; // the line, followed by the backspaces that bring the cursor back to its place

private:
    std::vector<std::string> characters;
    size_t at = 0;
};

}
