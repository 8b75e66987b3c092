#pragma once

#include "base/Result.h"

#include <cstdint>
#include <optional>
#include <string>

// What the host tells others about the computer that it runs on.
namespace korvo::host {

// Texts of valid UTF-8 with spaces in the place of control characters; empty where the system doesn't say.
struct HostFacts {
    std::string model;         // "ThinkPad X1 Carbon Gen 9", at most 127 bytes
    std::string systemName;    // "Debian GNU/Linux", at most 63
    std::string systemVersion; // "12", at most 63
    std::string computerName;  // as its owner calls it, at most 127
    int chassisType = 0;       // what the computer looks like, by SMBIOS's numbers; 0 where nothing says it
};

// `root` is where the system's files lie; tests have their own.
HostFacts korvo_host_facts(const std::string& root = "");

// 36 characters that differ after each start of the computer. `StorageFailed`.
Result<std::string> korvo_host_computer_start();

struct DiskSpace {
    std::uint64_t available;
    std::uint64_t total;
};
std::optional<DiskSpace> korvo_host_disk(const std::string& path); // in bytes; nothing if the path can't be looked at

} // namespace korvo::host
