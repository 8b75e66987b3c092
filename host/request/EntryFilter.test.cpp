/*
 * Tries filters against one empty group and one with two entries, from no filter at all to one
 * with all its parts.
 */
#include "host/request/EntryFilter.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(EntryFilter, EveryPartThatIsAskedForMustBeThere)
{
    const std::string_view tags[] = {"red", "blue"};
    const std::string_view members[] = {"one", "two"};
    // "plain" has no second name, tags or members, so asking it for a tag fails. "full" is found
    // only together with "er".
    const FilteredEntry entries[] = {{.name = "plain"},
                                     {.name = "full", .secondName = "er", .tags = tags, .members = members}};
    const EntryGroup groups[] = {{.name = "empty", .entries = {}}, {.name = "group", .entries = entries}};
    // The first case names a group that isn't there and still matches, because its filter asks for
    // nothing. Where tag and member are both given, one that fits doesn't make up for the other:
    // "blue" with "three" is no match.
    const struct {
        std::string_view group;
        EntryFilter filter;
        bool matches;
    } cases[] = {
        {"missing", {}, true},
        {"group", {.name = "plain"}, true},
        {"empty", {.name = "plain"}, false},
        {"group", {.name = "full"}, false},
        {"group", {.name = "full", .secondName = "er"}, true},
        {"group", {.name = "full", .secondName = "er", .tag = "blue", .member = "two"}, true},
        {"group", {.name = "full", .secondName = "er", .tag = "blue", .member = "three"}, false},
        {"group", {.name = "full", .secondName = "er", .tag = "green"}, false},
        {"group", {.name = "plain", .tag = "red"}, false},
    };
    for (const auto& [group, filter, matches] : cases)
        EXPECT_EQ(matchesEntryFilter(groups, group, filter), matches) << group << " " << filter.name.value_or("-");
}

} // namespace
} // namespace korvo::host
