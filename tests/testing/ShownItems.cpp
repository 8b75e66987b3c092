/*
 * Fetches a session's events from the host page by page, feeds them to the projection that the
 * app's library uses, and turns the resulting items into short lines. The cursor of each page is
 * where the next request begins, until the host says that there is no more. What a test compares
 * is thus the state after all events, not the events themselves.
 */
#include "tests/testing/ShownItems.h"

#include "core/testing/RecordEvents.h"
#include "core/testing/TestProjection.h"

namespace korvo::testing {
namespace {

// Gives an empty string for an item without a notice that fits no other kind; `shownItems` leaves
// such items out.
std::string describe(const core::SeenItem& item)
{
    const std::string kind = item.field("kind");
    if (kind == "message")
        return fmt::format("{}: {}", item.field(item.fields.contains("origin") ? "origin" : "role"), item.text);
    if (kind == "reasoning")
        return "thought: " + item.text;
    if (kind == "tool_call" || kind == "command")
        return fmt::format("{} {}", item.field("name"), item.field("tool status"));
    if (kind == "approval" || kind == "question")
        return fmt::format("{} {}", kind, item.field("outcome"));
    return item.field("notice");
}

} // namespace

std::vector<std::string> shownItems(RunningHost& host)
{
    core::TestProjection app;
    std::string after = "0";
    // `hasMore` starts as "true" so that the first page is asked for in any case. Both values stay
    // raw JSON text, which is why they are compared and passed on as strings.
    for (std::string hasMore = "true"; hasMore == "true";) {
        const std::string page =
            host.ask(fmt::format(R"("op":"session.sync","target":{},"after":{})", host.target, after));
        const std::string batch = memberOf(page, "batch_base64");
        const ByteVector bytes = readBase64(std::string_view(batch).substr(1, batch.size() - 2)).value();
        std::array<core::SessionEvent, core::maximumBatchEvents> room;
        const auto events = core::readEventBatch(bytes, room).value();
        // The projection has to know its session before it is fed. The target comes from the first
        // event, so the first page must hold one.
        if (after == "0")
            app.reset(events.front().target);
        EXPECT_EQ(app.feedAll(events), KORVO_SUCCESS);
        after = memberOf(page, "cursor");
        hasMore = memberOf(page, "has_more");
    }
    std::vector<std::string> lines;
    // Two spaces mark an item that belongs to another tool's work.
    for (const core::SeenItem& item : app.visit())
        if (const std::string line = describe(item); !line.empty())
            lines.push_back((item.fields.contains("parent tool") ? "  " : "") + line);
    return lines;
}

} // namespace korvo::testing
