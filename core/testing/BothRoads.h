#pragma once

#include "core/testing/TestHistory.h"

// One session goes two ways: to the screen, through the projection, and into the client's database, through the
// history.
namespace korvo::core {

using ItemsById = std::map<std::string, SeenItem>;

// The projection also shows what the history has no use for.
inline bool isOnlyShown(const SeenItem& item)
{
    const std::string kind = item.field("kind");
    return kind == "control" || kind == "approval_cancelled" || item.field("name") == "korvo-turn-state" ||
           (kind == "tool_result" && item.text.empty() && item.field("detail") == "null");
}

// Without those.
inline ItemsById shownItems(TestProjection& projection)
{
    ItemsById found;
    for (const SeenItem& item : projection.visit())
        EXPECT_TRUE(found.emplace(item.id, item).second) << "twice: " << ::testing::PrintToString(item);
    std::erase_if(found, [](const auto& each) { return isOnlyShown(each.second); });
    return found;
}

inline ItemsById storedItems(const TestHistory& history)
{
    ItemsById found;
    for (const auto& [id, item] : history.items)
        found[id] = item.item;
    return found;
}

inline void expectSame(const ItemsById& items, const ItemsById& expected)
{
    for (const auto& [id, item] : expected) {
        ASSERT_TRUE(items.contains(id)) << ::testing::PrintToString(item);
        ASSERT_EQ(items.at(id), item);
    }
    ASSERT_EQ(items.size(), expected.size());
}

} // namespace korvo::core
