/*
 * Chooses the host's folder from the environment, the account's entry and what already lies on the
 * disk. A folder that has a database wins over one that is merely preferred, so changed variables
 * don't lead away from an existing host. Choosing creates nothing; only `makeHostFolder` does.
 */
#include "base/HostFolder.h"

#include <cerrno>
#include <cstdlib>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace korvo {
namespace {

// Services often lack the desktop's variables, and must not begin an empty host beside the old one.
std::string homeFolder()
{
    const char* home = std::getenv("HOME");
    if (!home || *home != '/')
        if (const passwd* const user = ::getpwuid(::geteuid()))
            home = user->pw_dir;
    std::string path = home && *home == '/' ? home : "";
    // A home of `/` becomes empty and then counts as none.
    while (path.ends_with('/'))
        path.pop_back();
    return path;
}

bool holdsHost(const std::string& folder)
{
    struct stat status = {};
    return ::stat((folder + "/host.sqlite").c_str(), &status) == 0;
}

} // namespace

Result<std::string> hostFolder()
{
    const std::string home = homeFolder();
    const char* const data = std::getenv("XDG_DATA_HOME");
    std::vector<std::string> places;
    // A relative path is ignored, as it would depend on the working directory.
    if (data && *data == '/')
        places.push_back(std::string(data) + "/korvo/host");
    if (!home.empty())
        places.push_back(home + "/.local/share/korvo/host");
    if (places.empty())
        return Error::HostHomeUnavailable;
    if (const std::string older = home + "/Library/Application Support/Korvo/CoreHost"; !home.empty() && holdsHost(older))
        return older;
    for (const std::string& place : places)
        if (holdsHost(place))
            return place;
    return places.front();
}

Result<std::string> makeHostFolder()
{
    const std::string path = TRY(hostFolder());
    // Starts behind the leading slash and makes each part that ends at a later one. For
    // `/a/b/host` these are `/a` and `/a/b`; `host` itself is left to the caller.
    for (std::size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
        if (::mkdir(path.substr(0, slash).c_str(), 0700) != 0 && errno != EEXIST)
            return Error::UnsafeStateDirectory;
    return path;
}

} // namespace korvo
