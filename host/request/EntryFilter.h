#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace korvo::host {

// Something that a group offers, told apart by two names; it may carry tags and consist of members.
struct FilteredEntry {
    std::string_view name;
    std::string_view secondName;
    std::span<const std::string_view> tags;
    std::span<const std::string_view> members;
};

struct EntryGroup {
    std::string_view name;
    std::span<const FilteredEntry> entries;
};

// Asks for an entry by its names, and if wanted for one with this tag or this member. Without a name it asks for
// nothing.
struct EntryFilter {
    std::optional<std::string_view> name;
    std::optional<std::string_view> secondName; // absent: the entry has none either
    std::optional<std::string_view> tag;
    std::optional<std::string_view> member;
};

// Whether the groups of this name offer what the filter asks for.
bool matchesEntryFilter(std::span<const EntryGroup> groups, std::string_view group, const EntryFilter& filter);

} // namespace korvo::host
