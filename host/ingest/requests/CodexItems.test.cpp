/*
 * Checks which command or file edit a Codex approval gets to show, and when its review counts as
 * complete. item() and approval() build records with the same thread, turn and tool id, so that
 * they match unless a test changes one of these. review() passes the approval through
 * reviewCodexApproval and shortens the result to a word and the item's text. Items come from three
 * places here: kept ones, records in the database, and accepted records that are passed along.
 */
#include "host/ingest/requests/CodexItems.h"

#include "base/JsonRecord.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

// Two versions of one edit: only the diff differs, so nothing but a comparison of the data tells
// them apart.
constexpr std::string_view edit = R"({"changes":[{"path":"a","diff":"+x","kind":{"type":"add"}}]})";
constexpr std::string_view otherEdit = R"({"changes":[{"path":"a","diff":"+y","kind":{"type":"add"}}]})";
constexpr std::string_view accept = R"({"itemId":"i","threadId":"th","turnId":"tu","availableDecisions":["accept"]})";

class CodexItems : public testing::SessionTest {
protected:
    static ProviderRecord item(std::string_view data, ProviderRecordKind kind = ProviderRecordKind::FileEdit)
    {
        return {.provider = AgentKind::Codex,
                .kind = kind,
                .nativeThread = "th",
                .nativeTurn = "tu",
                .toolId = "i",
                .data = {data}};
    }

    // The tool id comes from item(), so the approval names that item even when its data is {} and
    // has no itemId.
    static ProviderRecord approval(std::string_view data, std::string_view name = "fileChange")
    {
        ProviderRecord record = item(data, ProviderRecordKind::Approval);
        record.requestId = "n:1";
        record.name = name;
        record.canApprove = true;
        return record;
    }

    // "yes" for a complete review, and the item in it.
    std::string review(const ProviderRecord& request, std::span<const ProviderRecord> accepted = {})
    {
        const auto data = reviewCodexApproval(*store, session, request, "turn", accepted, arena);
        if (!data)
            return std::string(errorName(data.error()));
        const json::Value reviewed = *json::parse(data->text, arena).value().find("korvoReview");
        const json::Value* const found = reviewed.find("item");
        return fmt::format("{} {}", reviewed.find("complete")->boolean().value() ? "yes" : "no",
                           found ? found->raw() : "-");
    }

    Arena arena;
    const core::SessionTarget session = addSession(1, "codex");
};

TEST_F(CodexItems, AreWhatAnApprovalShows)
{
    EXPECT_EQ(review(approval(accept)), "no -") << "never reported";
    keepCodexItem(*store, session, item(edit), "turn").value();
    EXPECT_EQ(review(approval(accept)), "yes " + std::string(edit));
    EXPECT_EQ(review(approval(accept, "commandExecution")), "no -") << "an edit is no command";
    // A list of decisions without accept makes the review incomplete, though the item is found.
    EXPECT_EQ(review(approval(R"({"availableDecisions":["decline"]})")), "no " + std::string(edit));
    EXPECT_EQ(review(approval("[]")), "InvalidProviderMessage");

    ProviderRecord cut = item(otherEdit);
    cut.truncatedValues.emplace();
    // Both records name the same item. The last one counts, and neither the whole record before it
    // nor the kept edit makes up for its being cut.
    const ProviderRecord accepted[] = {item(edit), cut};
    EXPECT_EQ(review(approval(accept), accepted), "no " + std::string(otherEdit)) << "the newest, which isn't whole";
}

TEST_F(CodexItems, OfCommandsNeedTheirFolder)
{
    const auto command = [&](std::string_view data) { return review(approval(data, "commandExecution")); };
    // Without a kept item the approval's own data has to say enough: a command needs its cwd,
    // while a network request needs neither.
    EXPECT_EQ(command(R"({"command":"ls"})"), "no -");
    EXPECT_EQ(command(R"({"command":"ls","cwd":"/p"})"), "yes -");
    EXPECT_EQ(command(R"({"networkApprovalContext":{"host":"h","protocol":"https"}})"), "yes -");
    keepCodexItem(*store, session, item(R"({"command":"ls","cwd":"/p"})", ProviderRecordKind::Command), "turn").value();
    // Data of {} says nothing itself, so command and folder come from the kept item.
    EXPECT_EQ(command("{}"), R"(yes {"command":"ls","cwd":"/p"})");
}

TEST_F(CodexItems, TooLongToKeepAreFoundAmongTheRecords)
{
    // The diff alone has 524'288 bytes, which is too long to keep: a marker without data takes its
    // place, and the review finds no item until the whole record lies in provider_records.
    const std::string large = fmt::format(R"({{"changes":[{{"path":"a","diff":"{}","kind":{{"type":"add"}}}}]}})",
                                          std::string(524'288, 'x'));
    keepCodexItem(*store, session, item(large), "turn").value();
    EXPECT_EQ(rows("SELECT value FROM meta WHERE key LIKE 'codex-item/v1/%'"), R"({"truncated":true,"data":null})");
    EXPECT_EQ(review(approval(accept)), "no -");

    const ProviderRecord stored[] = {item(large)};
    store->execute("INSERT INTO provider_records(session,incarnation,key,digest,first_sequence,last_sequence,data) "
                   "VALUES(?,?,x'01',zeroblob(32),1,1,?)",
                   session.session.text(), session.incarnation.text(),
                   json::toText(std::span<const ProviderRecord>(stored)).value())
        .value();
    EXPECT_EQ(review(approval(accept)), "yes " + large);
}

TEST_F(CodexItems, ThatChangeWithdrawWhatWasReviewed)
{
    keepCodexItem(*store, session, item(edit), "turn").value();
    ProviderRecord request = approval(accept);
    // The review goes into the stored request, as a later version of the edit is held against what
    // was reviewed.
    request.data = reviewCodexApproval(*store, session, request, "turn", {}, arena).value();
    ASSERT_EQ(recordProviderRequestItem(*store, session, request, "turn"), RequestRecording::Recorded);
    const auto approvable = [&] { return readProviderRequest(*store, session, "n:1").value()->approvable; };

    keepCodexItem(*store, session, item(edit), "turn").value();
    EXPECT_EQ(approvable(), Approvable::InSession) << "the same edit again";
    // Turn and tool id are the same, but the thread differs, so this is a different item.
    ProviderRecord elsewhere = item(otherEdit);
    elsewhere.nativeThread = "other";
    keepCodexItem(*store, session, elsewhere, "turn").value();
    EXPECT_EQ(approvable(), Approvable::InSession) << "another thread's";
    keepCodexItem(*store, session, item(otherEdit), "turn").value();
    EXPECT_EQ(approvable(), Approvable::Nowhere);
    // The withdrawal rewrites the review inside the stored input, and itemId stays beside it.
    EXPECT_EQ(rows("SELECT json_extract(input,'$.korvoReview.complete','$.korvoReview.reason','$.itemId') FROM "
                   "provider_requests"),
              R"([false,"The proposed file changes updated after this approval was requested. Deny this request or )"
              R"(inspect it on the host.","i"])");

    // The new review holds the other edit, yet a request id that is already recorded counts as
    // repeated.
    request = approval(accept);
    request.data = reviewCodexApproval(*store, session, request, "turn", {}, arena).value();
    EXPECT_EQ(recordProviderRequestItem(*store, session, request, "turn"), RequestRecording::Repeated);
}

TEST_F(CodexItems, NameFollowupQuestionsByRun)
{
    // Run and request both have to change the id, or two questions would share one when a request
    // id occurs in two runs.
    const std::string id = followupQuestionId(session.incarnation, "n:1");
    EXPECT_EQ(id.size(), 66);
    EXPECT_NE(id, followupQuestionId(target(1, 2).incarnation, "n:1"));
    EXPECT_NE(id, followupQuestionId(session.incarnation, "n:2"));
}

} // namespace
} // namespace korvo::host
