/*
 * Checks how requests are written to `provider_requests` and read back, using the store that the
 * session fixture provides. The tests build a record, mostly with `approval`, change one thing
 * about it and pass it on, then compare the result, the row and what is left of the record. Since
 * the approvals share the id "r", a second one meets the row of the first and comes out as a
 * repetition or a conflict.
 */
#include "host/ingest/requests/RequestRecords.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class RequestRecords : public testing::SessionTest {
protected:
    static ProviderRecord approval(std::string_view input)
    {
        return {.provider = AgentKind::Claude,
                .kind = ProviderRecordKind::Approval,
                .toolId = "t",
                .requestId = "r",
                .name = "Bash",
                .data = {input},
                .canApprove = true,
                .risk = CommandRisk::Normal};
    }

    // Takes a copy, because recording changes the record it is given. A test can so pass the same
    // record twice and get an honest second answer.
    Result<RequestRecording> record(ProviderRecord request)
    {
        return recordProviderRequestItem(*store, session, request, "turn");
    }

    const core::SessionTarget session = addSession(1);
};

TEST_F(RequestRecords, AreStoredOnce)
{
    // The spaces in this input are gone in the expected row: what is stored is the compact form of
    // the JSON.
    const ProviderRecord first = approval(R"({ "command": "ls" })");
    EXPECT_EQ(record(first), RequestRecording::Recorded);
    // The record names no turn, so the row has the "turn" that was passed along. The 2 is
    // `Approvable::FromOutside`.
    EXPECT_EQ(rows("SELECT id,kind,input,tool,parent,turn,state,risk,approvable,summary,risk_action,action_name FROM "
                   "provider_requests"),
              R"(r|approval|{"command":"ls"}|t||turn|pending|normal|2|ls||Bash)");
    EXPECT_EQ(record(first), RequestRecording::Repeated);
    EXPECT_EQ(record(approval(R"({"command":"rm"})")).error(), Error::ProviderRequestConflict);

    // The id is still "r", yet a message neither conflicts with the stored row nor adds one: the
    // kind is what counts.
    ProviderRecord message = first;
    message.kind = ProviderRecordKind::Message;
    EXPECT_EQ(record(message), RequestRecording::NoRequest);
    ProviderRecord nameless = first;
    nameless.requestId.reset();
    EXPECT_EQ(record(nameless).error(), Error::InvalidIdentifier);
    EXPECT_EQ(rows("SELECT COUNT(*) FROM provider_requests"), "1");
}

TEST_F(RequestRecords, AreKnownAgainByTheirDigest)
{
    ProviderRecord request = approval(R"({"command":"ls"})");
    request.lifecycleDigest = std::array<char, 32>{'d'};
    ProviderRecord taken = request;
    EXPECT_EQ(recordProviderRequestItem(*store, session, taken, "turn"), RequestRecording::Recorded);
    // Recording takes the digest out of the record, which is why `request` keeps its own for the
    // next calls.
    EXPECT_FALSE(taken.lifecycleDigest);
    // The input now differs from the stored one, but the equal digest makes it the same request.
    request.data = {R"({"command":"ls","more":1})"};
    EXPECT_EQ(record(request), RequestRecording::Repeated);
    request.lifecycleDigest = std::array<char, 32>{'e'};
    EXPECT_EQ(record(request).error(), Error::ProviderRequestConflict);
}

TEST_F(RequestRecords, TellFromWhereTheyCanBeApproved)
{
    const auto approvable = [&](ProviderRecord request) {
        // Each call uses the id "r" again, so the former row has to go first or the changed input
        // would be a conflict.
        store->execute("DELETE FROM provider_requests").value();
        EXPECT_EQ(record(request), RequestRecording::Recorded);
        return readProviderRequest(*store, session, "r").value()->approvable;
    };
    ProviderRecord request = approval(R"({"command":"ls","description":"x"})");
    EXPECT_EQ(approvable(request), Approvable::FromOutside);
    // `timeout` isn't part of the summary, so someone outside the session wouldn't see it. The
    // `description` above did no harm.
    request.data = {R"({"command":"ls","timeout":1})"};
    EXPECT_EQ(approvable(request), Approvable::InSession);
    request.data = {R"({"command":"ls  -la"})"};
    EXPECT_EQ(approvable(request), Approvable::InSession) << "the summary isn't the command itself";
    request.canApprove = false;
    EXPECT_EQ(approvable(request), Approvable::Nowhere);
}

TEST_F(RequestRecords, KeepWhatTheHostRefusedAtOnce)
{
    ProviderRecord refused{.provider = AgentKind::Acp,
                           .kind = ProviderRecordKind::Status,
                           .requestId = "n:1",
                           .name = "provider_request_refused",
                           .text = "Korvo refused it."};
    // Copied before the first call, which clears the request id of `refused`.
    ProviderRecord again = refused;
    EXPECT_EQ(recordRefusedRequest(*store, session, refused, ""), RequestRecording::Recorded);
    EXPECT_FALSE(refused.requestId);
    EXPECT_EQ(rows("SELECT kind,state,summary FROM provider_requests"), "status|refused|Korvo refused it.");
    EXPECT_EQ(recordRefusedRequest(*store, session, again, "").error(), Error::ProviderRequestConflict);
}

TEST_F(RequestRecords, ThatMakeNoSenseAreCorrupt)
{
    EXPECT_EQ(record(approval("{}")), RequestRecording::Recorded);
    // An unknown id is an empty result and no error, unlike the row below whose state isn't one of
    // the names of `RequestState`.
    EXPECT_FALSE(readProviderRequest(*store, session, "x").value());
    store->execute("UPDATE provider_requests SET state='lost'").value();
    EXPECT_EQ(readProviderRequest(*store, session, "r").error(), Error::CorruptStorage);
}

} // namespace
} // namespace korvo::host
