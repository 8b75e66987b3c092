/*
 * Resolves a path one component at a time without needing the target to exist. `real` holds what
 * is settled and `rest` what is still to be walked; a link's target goes back to the front of
 * `rest`, so links and dots within it are followed as well.
 */
#include "host/ingest/requests/RealPaths.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int mostLinks = 40; // in one path, as the kernel has it

bool tellsNoLink(int error)
{
    return error == EINVAL || error == ENOENT || error == ENOTDIR;
}

} // namespace

std::optional<std::string_view> RealPaths::resolve(std::string_view path, std::span<char, 4096> buffer)
{
    std::string real;
    std::string rest(path);
    int links = 0;
    while (!rest.empty()) {
        const std::size_t end = std::min(rest.find('/'), rest.size());
        const std::string name = rest.substr(0, end);
        rest.erase(0, end + 1);
        if (name.empty() || name == ".")
            continue;
        if (name == "..") {
            // Drops the last component: "/a/b" becomes "/a". At the root `rfind` finds nothing, so
            // `real` stays empty.
            real.erase(std::min(real.rfind('/'), real.size()));
            continue;
        }
        const std::string next = real + '/' + name;
        const ssize_t size = ::readlink(next.c_str(), buffer.data(), buffer.size());
        if (size < 0 && !tellsNoLink(errno))
            return std::nullopt;
        if (size < 0) {
            real = next;
            continue;
        }
        const std::string_view target(buffer.data(), static_cast<std::size_t>(size));
        // `readlink` cuts a long target silently, so a full buffer may hold only a part of it. The
        // count of links ends loops.
        if (++links > mostLinks || target.size() == buffer.size())
            return std::nullopt;
        // A relative target continues from the link's folder, which `real` still is.
        if (target.starts_with('/'))
            real.clear();
        rest = fmt::format("{}/{}", target, rest);
    }
    if (real.empty())
        real = "/";
    if (real.size() > buffer.size())
        return std::nullopt;
    // The result points into the caller's buffer and lives no longer than that.
    return std::string_view(buffer.data(), std::ranges::copy(real, buffer.begin()).out - buffer.begin());
}

} // namespace korvo::host
