/*
 * Turns errors into names and back. The table comes from the same list as the enumeration, so an
 * error's number is its place here.
 */
#include "base/Error.h"

#include <algorithm>
#include <array>
#include <ostream>

namespace korvo {
namespace {

constexpr auto names = std::to_array<std::string_view>({
#define KORVO_ERROR(name) #name,
#include "base/ErrorNames.inc"
#undef KORVO_ERROR
});

static_assert(std::ranges::is_sorted(names), "errorNamed searches the list by halves");

} // namespace

std::string_view errorName(Error error)
{
    return names[static_cast<std::size_t>(error)];
}

std::optional<Error> errorNamed(std::string_view name)
{
    const auto place = std::ranges::lower_bound(names, name);
    // The search gives the first name not below the one asked for, which may be another or the
    // end.
    if (place == names.end() || *place != name)
        return std::nullopt;
    return static_cast<Error>(place - names.begin());
}

void PrintTo(Error error, std::ostream* to)
{
    *to << errorName(error);
}

} // namespace korvo
