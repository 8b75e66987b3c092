#include "base/testing/StandInAgent.h"

#include "base/Bytes.h"
#include "base/testing/Program.h"

#include <filesystem>
#include <fstream>

namespace korvo::testing {

void putStandInAgent(const std::string& path, std::string_view script)
{
    std::filesystem::copy_file(builtProgram("stand-in-agent"), path, std::filesystem::copy_options::overwrite_existing);
    // The program finds its script at the end of its own file, followed by the script's length.
    std::array<Byte, 8> length;
    storeLittleEndian(length.data(), std::uint64_t{script.size()});
    std::ofstream file(path, std::ios::binary | std::ios::app);
    file << script << asText(length);
    if (!file.flush())
        throw std::runtime_error("the stand-in agent can't be written to " + path);
}

} // namespace korvo::testing
