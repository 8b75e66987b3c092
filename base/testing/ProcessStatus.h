#pragma once

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

namespace korvo::testing {

// A number that the system tells of a process or thread: "VmRSS:" and "VmHWM:" are the kilobytes of memory that it has,
// and the most it ever had. The folder is /proc/ID, or one of /proc/ID/task.
inline std::int64_t readProcessStatus(const std::filesystem::path& folder, std::string_view name)
{
    std::ifstream status(folder / "status");
    std::int64_t value = 0;
    for (std::string word; status >> word;)
        if (word == name && status >> value)
            return value;
    throw std::runtime_error("no " + std::string(name) + " in " + folder.string());
}

inline std::int64_t readProcessStatus(int process, std::string_view name)
{
    return readProcessStatus("/proc/" + std::to_string(process), name);
}

} // namespace korvo::testing
