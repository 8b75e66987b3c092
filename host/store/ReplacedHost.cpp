/*
 * Finds the highest reset number among the names in a folder, and reads from the folder of a given
 * reset which host was replaced. Names that don't fit are passed over.
 */
#include "host/store/ReplacedHost.h"

#include "base/PrivateFile.h"

#include <charconv>
#include <filesystem>
#include <fmt/format.h>

namespace korvo::host {
namespace {

constexpr std::string_view resetPrefix = "reset-";
// Twelve digits are far below the limit of 64 bits, so no number of this length overflows.
constexpr std::size_t mostDigits = 12;
constexpr std::size_t longestMarker = 64;

std::optional<std::uint64_t> resetNumber(std::string_view name)
{
    if (!name.starts_with(resetPrefix) || name.size() > resetPrefix.size() + mostDigits)
        return std::nullopt;
    name.remove_prefix(resetPrefix.size());
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(name.begin(), name.end(), number);
    if (error != std::errc() || end != name.end() || number == 0)
        return std::nullopt;
    return number;
}

} // namespace

std::optional<std::uint64_t> findLatestReset(const std::string& folder)
{
    // An empty optional is less than any number, so `std::max` passes over other names. A folder
    // that can't be read ends the loop without an error.
    std::optional<std::uint64_t> latest;
    std::error_code unreadable;
    for (std::filesystem::directory_iterator entry(folder, unreadable), end; !unreadable && entry != end;
         entry.increment(unreadable))
        latest = std::max(latest, resetNumber(entry->path().filename().native()));
    return latest;
}

Result<std::optional<HostId>> readReplacedHost(int stateFolder, std::uint64_t reset)
{
    const auto marker =
        TRY(readPrivateStateFile(stateFolder, fmt::format("{}{}/replaced-host", resetPrefix, reset), longestMarker));
    // A missing marker is treated like one that can't be parsed.
    const auto host = marker ? HostId::fromHex(marker->text()) : Result<HostId>(Error::InvalidIdentifier);
    return host ? std::optional(*host) : std::nullopt;
}

} // namespace korvo::host
