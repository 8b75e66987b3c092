/*
 * Fixes the stored form of the tracker from both sides: what is encoded comes back equal, and text
 * is either read in full or refused as `CorruptStorage`. No store or key is needed, as only the
 * encoding is tested.
 */
#include "host/ingest/CheckpointTracker.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(CheckpointTracker, ComesBackAsItWas)
{
    // The cursor 63 and the places 15 and 63 below are the last ones in their lists, so that an
    // entry lost at the end would show.
    TurnTracker tracker{.phase = TurnPhase::Waiting, .providerWaiting = true, .started = true, .resolvedCursor = 63};
    tracker.turn.value.fill('t');
    tracker.pending[15].emplace().value.fill(0xFF); // isn't UTF-8, so it stands as numbers
    tracker.resolved[63].emplace().value.fill('r');
    tracker.nonblocking[15] = tracker.persistent[0] = tracker.wake = true;
    const SecretBytes text = encodeTurnTracker(tracker);
    EXPECT_EQ(decodeTurnTracker(text.text()).value(), tracker);
    EXPECT_TRUE(text.text().starts_with(R"({"phase":"waiting","provider_waiting":true,"turn":"tttttttt)")) << text.text();
}

TEST(CheckpointTracker, IsReadAsEarlierHostsWroteIt)
{
    EXPECT_EQ(decodeTurnTracker("{}").value(), TurnTracker());
    const auto list = [](std::string_view name, std::string_view entry, int count) {
        std::string text;
        for (int entries = 0; entries < count; ++entries)
            text += fmt::format("{}{}", entries == 0 ? "" : ",", entry);
        return fmt::format(R"({{"{}":[{}]}})", name, text);
    };
    // A list of nulls means the same as a missing one, as long as its length is right.
    EXPECT_EQ(decodeTurnTracker(list("pending", "null", 16)).value(), TurnTracker());
    // Refused are text that isn't one object, unknown names and phases, a cursor past the end, a
    // digest that is too short, and lists of a wrong length or type.
    for (const std::string& text :
         {std::string(), std::string("[]"), std::string(R"({"phase":"resting"})"), std::string(R"({"other":1})"),
          std::string(R"({"resolved_cursor":64})"), std::string(R"({"turn":"short"})"), std::string("{} {}"),
          list("pending", "null", 15), list("pending", "null", 17), list("pending", "7", 16),
          list("resolved", "null", 16), list("nonblocking", "true", 15), list("persistent", "1", 16)})
        EXPECT_EQ(decodeTurnTracker(text).error(), Error::CorruptStorage) << text;
}

} // namespace
} // namespace korvo::host
