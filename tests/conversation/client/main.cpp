#include "tests/testing/AppClient.h"

#include <cstdio>

// A client that follows a session up to an event, unless it's killed before: SOCKET SESSION FOLDER EVENT. It writes a
// line for each snapshot that it would show, "lost …" when something is missing that stood in the one before.
int main(int, char** arguments)
{
    using namespace korvo;
    core::SessionTarget target;
    const ByteVector bytes = readHex(std::string_view(arguments[2])).value();
    std::memcpy(&target, bytes.data(), sizeof target);

    testing::AppClient app(arguments[3], arguments[1]);
    const OpenConversations::Handle conversation = app.follow(target);
    const std::uint64_t last = std::stoull(arguments[4]);
    for (ConversationSnapshotPointer shown; !shown || shown->cursor < last;) {
        app.runUntil([&] { return conversation->snapshot() != shown; });
        const ConversationSnapshotPointer before = std::exchange(shown, conversation->snapshot());
        const std::string lost = testing::lossBetween(before, shown);
        fmt::print("{}\n", lost.empty() ? "shown" : "lost " + lost);
        std::fflush(stdout);
    }
}
