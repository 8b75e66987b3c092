/*
 * Searches the groups of one name for a single entry that meets each part of the filter at once.
 */
#include "host/request/EntryFilter.h"

#include <algorithm>

namespace korvo::host {
namespace {

bool hasWanted(std::span<const std::string_view> texts, const std::optional<std::string_view>& wanted)
{
    return !wanted || std::ranges::find(texts, *wanted) != texts.end();
}

} // namespace

bool matchesEntryFilter(std::span<const EntryGroup> groups, std::string_view group, const EntryFilter& filter)
{
    // Without a name the other parts aren't looked at, and the group needn't exist.
    if (!filter.name)
        return true;
    const auto isWanted = [&](const FilteredEntry& entry) {
        // An absent second name is compared as an empty one, so it doesn't match an entry that has
        // one.
        return entry.name == *filter.name && entry.secondName == filter.secondName.value_or("") &&
               hasWanted(entry.tags, filter.tag) && hasWanted(entry.members, filter.member);
    };
    return std::ranges::any_of(groups, [&](const EntryGroup& candidate) {
        return candidate.name == group && std::ranges::any_of(candidate.entries, isWanted);
    });
}

} // namespace korvo::host
