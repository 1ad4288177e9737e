#pragma once
#include <string>
#include <vector>

namespace platform {

// What the screen shows behind the last line end, a prompt and what is typed there: kept to draw it again.
class OpenLine {
public:
    void add(char byte); // one that was shown; not of an escape sequence
    size_t cursor() const { return at; }
    std::string text() const; // with the backspaces that lead to the cursor

private:
    std::vector<std::string> characters;
    size_t at = 0;
};

}
