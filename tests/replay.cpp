// The main function of the programs that test a parser with saved files (tests/fuzz/). It passes each file of a folder
// to the parser once. If the folder is empty, the test fails.
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

int main(int, char** words) {
    int replayed = 0;
    for (const auto& entry : std::filesystem::directory_iterator(words[1])) {
        std::cout << entry.path().filename().string() << std::endl;
        std::vector<uint8_t> data(entry.file_size());
        std::ifstream(entry.path(), std::ios::binary).read(reinterpret_cast<char*>(data.data()), std::ssize(data));
        LLVMFuzzerTestOneInput(data.data(), data.size());
        ++replayed;
    }
    return replayed == 0;
}
