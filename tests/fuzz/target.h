// A fuzz target is NAME.cpp, which defines fuzz(), and the folder NAME with inputs to start from.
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
