/*
 * Runs the journal against a real store, with each call in its own transaction, and compares error
 * names and the ids that were kept.
 */
#include "host/ingest/requests/RequestJournal.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

constexpr std::string_view prompt = R"({"id":"korvo-prompt-c1","method":"turn/start","params":{"threadId":"t"}})";
constexpr std::string_view interrupt = R"({"id":"korvo-interrupt-c1","method":"turn/interrupt","params":{}})";

class RequestJournal : public testing::SessionTest {
protected:
    // Empty on success, otherwise the name of the error.
    std::string journal(std::string_view lines, AgentKind agent = AgentKind::Codex)
    {
        const auto outcome = inTransaction([&] { return journalRequests(*store, session, agent, lines); });
        return outcome ? "" : std::string(errorName(outcome.error()));
    }

    std::string journalled()
    {
        return rows("SELECT id FROM provider_rpc WHERE session=? ORDER BY id", session.session.text());
    }

    const core::SessionTarget session = addSession(1, "codex");
};

TEST_F(RequestJournal, HoldsEachRequestOnce)
{
    // Four lines of which two are kept: the notification has no id, and the reply has no method.
    const std::string lines = fmt::format("{}\n{}\n{}", prompt, interrupt,
                                          R"({"method":"initialized"})"
                                          "\n"
                                          R"({"id":0,"result":{"decision":"accept"}})");
    // The second round finds both ids with equal digests and adds no rows.
    for (int time = 0; time < 2; ++time) { // the host was killed before it could write them, and does so again
        EXPECT_EQ(journal(lines), "");
        EXPECT_EQ(journalled(), "korvo-interrupt-c1\nkorvo-prompt-c1");
    }
}

TEST_F(RequestJournal, NeverTakesAnIdForAnotherRequest)
{
    ASSERT_EQ(journal(prompt), "");
    // Only `threadId` differs from the first request, which is enough to change the digest.
    EXPECT_EQ(journal(R"({"id":"korvo-prompt-c1","method":"turn/start","params":{"threadId":"u"}})"),
              "ProviderRequestConflict");
}

TEST_F(RequestJournal, HasAnEnd)
{
    // Sets the total to the host's limit directly instead of filling the journal; one less would
    // still leave room.
    store->execute("UPDATE provider_authority_totals SET count=524288 WHERE kind='rpc'").value();
    EXPECT_EQ(journal(prompt), "ProviderIdentityLimit");
    EXPECT_EQ(journal(prompt, AgentKind::Claude), "") << "isn't held against answers";
}

} // namespace
} // namespace korvo::host
