// A fuzz target calls a parser with random input. It consists of NAME.cpp, which defines the function fuzz(), and of
// the folder NAME, which contains the first inputs.
#pragma once
#include "formats/bytes.h"
#include <cstdlib>

void fuzz(formats::bytes data);

inline void require(bool promise) {
    if (!promise) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    fuzz({data, size});
    return 0;
}
