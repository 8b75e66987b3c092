#pragma once

#include "base/Result.h"

#include <string>
#include <string_view>
#include <vector>

// Paths of programs, as texts and as what they lead to.
namespace korvo::host {

inline constexpr std::size_t longestProgramPath = 4096;

constexpr std::string_view lastPart(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

// Empty for what lies at the root or is no path.
constexpr std::string_view folderOf(std::string_view path)
{
    const std::size_t slash = path.rfind('/');
    return slash == std::string_view::npos ? std::string_view() : path.substr(0, slash);
}

// 1 to 4,096 bytes that begin with a slash and hold no zero.
constexpr bool isAbsolutePathText(std::string_view path)
{
    return path.starts_with('/') && path.size() <= longestProgramPath && !path.contains('\0');
}

// An absolute path without ".", ".." and needless slashes.
bool isNormalPath(std::string_view path);

// Every entry of a search path, the empty ones too.
std::vector<std::string_view> foldersOf(std::string_view searchPath);

Result<std::string> realPath(const std::string& path); // `FileNotFound`

// Where programs are looked for: what HOME and PATH say, both possibly empty.
struct ProgramPlaces {
    std::string home;
    std::string path;

    static ProgramPlaces ofHost(); // from the host's own environment

    Result<std::string> checkedHome() const; // an absolute path, or `HostHomeUnavailable`
};

} // namespace korvo::host
