/*
 * Checks and splits paths as plain text, and asks the system only for real paths and for HOME and
 * PATH. The text functions never touch the disk, so a path that passes them may still lead
 * nowhere.
 */
#include "host/provider/programs/ProgramPath.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

namespace korvo::host {

bool isNormalPath(std::string_view path)
{
    if (!isAbsolutePathText(path))
        return false;
    if (path == "/")
        return true;
    path.remove_prefix(1);
    for (;;) {
        const std::size_t slash = path.find('/');
        const std::string_view part = path.substr(0, slash);
        // "/usr//bin" and "/usr/" both fail here, as each leaves an empty part.
        if (part.empty() || part == "." || part == "..")
            return false;
        if (slash == std::string_view::npos)
            return true;
        path.remove_prefix(slash + 1);
    }
}

// The views point into the caller's text, which must outlive them. "/a::/b" gives three entries,
// an empty text gives one empty entry.
std::vector<std::string_view> foldersOf(std::string_view searchPath)
{
    std::vector<std::string_view> folders;
    for (;;) {
        const std::size_t colon = searchPath.find(':');
        folders.push_back(searchPath.substr(0, colon));
        if (colon == std::string_view::npos)
            return folders;
        searchPath.remove_prefix(colon + 1);
    }
}

Result<std::string> realPath(const std::string& path)
{
    // realpath allocates its answer with malloc, hence free.
    const std::unique_ptr<char, void (*)(void*)> real(::realpath(path.c_str(), nullptr), std::free);
    if (!real)
        return Error::FileNotFound;
    return std::string(real.get());
}

ProgramPlaces ProgramPlaces::ofHost()
{
    const auto variable = [](const char* name) {
        const char* const value = std::getenv(name);
        return std::string(value ? value : "");
    };
    return {.home = variable("HOME"), .path = variable("PATH")};
}

Result<std::string> ProgramPlaces::checkedHome() const
{
    if (!isAbsolutePathText(home))
        return Error::HostHomeUnavailable;
    return home;
}

} // namespace korvo::host
