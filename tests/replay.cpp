// In the fuzzer's place: gives a target each file of its folder once. An empty folder fails.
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
