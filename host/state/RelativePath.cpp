/*
 * Accepts a relative path only if each part between slashes is a plain name.
 */
#include "host/state/RelativePath.h"

#include <algorithm>
#include <ranges>

namespace korvo::host {
namespace {

bool isSafePart(std::string_view part)
{
    constexpr std::string_view allowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._";
    return !part.empty() && part != "." && part != ".." && part.find_first_not_of(allowed) == part.npos;
}

} // namespace

bool isSafeRelativePath(std::string_view path)
{
    // Splitting "a//b" gives "a", "" and "b", and the empty part fails; a slash at either end
    // fails likewise.
    return !path.empty() && path.size() <= 128 && std::ranges::all_of(path | std::views::split('/'), [](auto part) {
        return isSafePart({part.begin(), part.end()});
    });
}

} // namespace korvo::host
