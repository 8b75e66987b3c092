#pragma once

#include <cstdint>
#include <string>

// The host refuses a state directory that isn't private, and its error says no more than that. These look again, for
// the person who has to mend it.
namespace korvo::host {

// A file that isn't private, in the state directory or of the keys beside it. Empty when there is none.
std::string findUnsafeFile(const std::string& stateDirectory);

enum class UnsafeDirectory : std::uint8_t {
    no,
    link,
    notAFolder,
    notYours,
    openToOthers,
    parentOpenToOthers,
};
UnsafeDirectory examineDirectory(const std::string& stateDirectory);

// The folder that holds the path; the path itself when it names none.
std::string folderOf(const std::string& path);

} // namespace korvo::host
