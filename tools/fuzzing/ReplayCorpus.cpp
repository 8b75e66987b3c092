// Stands in for the fuzzer in test builds: gives each file of the given folder to the fuzz target, so that what a
// fuzzer once found stays tested.

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

int main(int count, char** arguments)
{
    if (count != 2 || !std::filesystem::is_directory(arguments[1])) {
        std::fputs("usage: NAME-fuzz CORPUS, a folder with at least one input\n", stderr);
        return 2;
    }
    unsigned replayed = 0;
    for (const auto& entry : std::filesystem::directory_iterator(arguments[1])) {
        std::printf("%s\n", entry.path().filename().c_str());
        std::fflush(stdout); // The last name printed is the one that crashed.
        std::ifstream file(entry.path(), std::ios::binary);
        const std::vector<char> bytes{std::istreambuf_iterator(file), {}};
        LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
        ++replayed;
    }
    std::printf("%u inputs replayed\n", replayed);
    return replayed == 0;
}
