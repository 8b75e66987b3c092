/*
 * Lets a test play the agent of a session: `start` prepares the rows, `prompt`, `line` and
 * `hostRecord` feed output in, and `events` and `activity` read back what the store holds.
 * Whatever is fed in goes through `take`, which runs one ingestion transaction and returns an
 * empty string or the error's name. Client replays the stored events on two roads, screen and
 * history, and tells their records as text. `start` has to come first, since the others work with
 * the session and runtime it prepares.
 */
#include "host/ingest/testing/IngestionTest.h"

#include "core/records/stream/RecordStream.h"
#include "core/testing/BothRoads.h"
#include "host/session/SessionState.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"

namespace korvo::host::testing {
namespace {

// As the clients' library takes records, with the items that it makes of them. Screen and history get the same ones.
class Client final : public core::RecordTaker {
public:
    explicit Client(const core::SessionTarget& session) : session_(session), history_(session)
    {
        screen_.reset(session);
    }

    Outcome follow(const core::SessionEvent& event)
    {
        // The same event goes down both roads, so that compareRoads can set their items side by
        // side once all events are in.
        EXPECT_EQ(screen_.feed(event), KORVO_SUCCESS);
        EXPECT_EQ(history_.reduce({&event, 1}), KORVO_SUCCESS) << history_.reason();
        return stream_.follow(event, 64, *this);
    }

    void compareRoads() { core::expectSame(core::storedItems(history_), core::shownItems(screen_)); }

    // stream_ calls this while it follows an event, and stream_.message must be set by then. Each
    // record adds one line of kind, tool id or else request id, name and text, without the absent
    // ones: kind K, tool id t1, name Bash and no text give "K t1 Bash".
    Outcome take(const ProviderRecord& record, Arena&) override
    {
        items.push_back(core::conversationItemId(session_, record, *stream_.message, stream_.messageRecords,
                                                 stream_.memo)
                            .text());
        told += told.empty() ? "" : "\n";
        told += nameOf(record.kind);
        const ProviderRecord::Text& id = record.toolId ? record.toolId : record.requestId;
        for (const ProviderRecord::Text& word : {id, record.name, record.text})
            told += word ? fmt::format(" {}", *word) : "";
        // A phase is told for turn states alone; on another record it's left out.
        if (record.phase && record.name == core::turnStateName)
            told += fmt::format(" {}", nameOf(*record.phase));
        return {};
    }

    std::string told;
    std::vector<std::string> items;

private:
    const core::SessionTarget session_;
    core::RecordStream stream_{*std::pmr::new_delete_resource()};
    core::TestProjection screen_;
    core::TestHistory history_;
};

} // namespace

IngestionTest::IngestionTest() : ingestion({*store, keys, random, session.host, "/state", true, {.olderDevices = true}})
{
    createSearchTable(*store);
}

void IngestionTest::start(AgentKind agent)
{
    RecordTest::start(agent);
    slot.correlation.value.fill(9);
    // Without a WHERE this reaches each row of the table, which suits a store with a single
    // session.
    store->execute("UPDATE provider_sessions SET provider_id=?", runtime.conversation).value();
    store->execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", session.session.text(),
                   session.incarnation.text())
        .value();
    inTransaction([&] {
        return applySessionEvent(*store, session, {.cause = SessionCause::IncarnationStarted}, now);
    }).value();
}

// After a failure `update` still holds the result of the last success.
std::string IngestionTest::take(const TranslatedOutput& output)
{
    Arena arena;
    auto taken = runIngestionTransaction(ingestion, {slot, runtime}, output, {.milliseconds = now}, arena);
    if (!taken)
        return std::string(errorName(taken.error()));
    update = std::move(*taken);
    return "";
}

std::string IngestionTest::prompt(std::string_view command)
{
    // The session gets its turn before the output that begins it. This stands outside the
    // transaction of `take`, so it remains even when that fails.
    store->execute("UPDATE provider_sessions SET turn_id=? WHERE session=?", command, session.session.text()).value();
    return take({.bytes = command, .beginsTurn = command});
}

std::string IngestionTest::line(std::string_view text)
{
    Arena arena;
    // The translator works on a copy, which is kept only when the store took the line. A refused
    // line thus leaves the memory as it was, and the next one is translated as if it had never
    // come.
    TranslationState next = runtime.translation;
    const auto translation = translateProviderLine(text, {.nativeSession = runtime.conversation}, next, arena);
    if (!translation)
        return std::string(errorName(translation.error()));
    std::string failure = take({.bytes = text, .records = translation->records, .reply = translation->reply});
    if (failure.empty())
        runtime.translation = next;
    return failure;
}

std::string IngestionTest::hostRecord(std::string_view label, ProviderRecord record)
{
    // The record was passed by value, so filling in provider and session here doesn't touch the
    // caller's one.
    record.provider = runtime.kind;
    record.sessionId = runtime.conversation;
    return take({.bytes = label, .records = {&record, 1}});
}

std::string IngestionTest::ask(std::string_view request, std::string_view tool, std::string_view input)
{
    // `input` must be JSON itself, as it goes in without quotes, and nothing is escaped: ask("r1",
    // "Bash", "{}") makes the request r1 for the tool use tool-r1 with an empty object as input.
    return line(fmt::format(R"({{"type":"control_request","request_id":"{0}","request":{{"subtype":"can_use_tool",)"
                            R"("tool_name":"{1}","tool_use_id":"tool-{0}","input":{2}}}}})",
                            request, tool, input));
}

std::string IngestionTest::endTurn(std::string_view subtype)
{
    // is_error is false for "success" and true for other subtypes. The uuid contains the turn, so
    // the ends of different turns differ.
    return line(fmt::format(R"({{"type":"result","subtype":"{0}","session_id":"s1","uuid":"end-{2}","is_error":{1},)"
                            R"("result":""}})",
                            subtype, subtype != "success", runtime.turn));
}

std::string IngestionTest::events(std::int64_t after)
{
    // The replay starts at the first event even when just those past `after` are wanted, because
    // the stream and both roads build on what came before.
    Client client(session);
    const std::string id = session.session.text();
    auto rows = store->prepare("SELECT sequence,data,message FROM events WHERE session=? AND kind='structured' ORDER "
                               "BY sequence",
                               id)
                    .value();
    std::string before;
    while (rows.step().value()) {
        const ByteVector data = readBase64(rows.columnText(1)).value();
        const core::SessionEvent event{.target = session,
                                       .sequence = static_cast<std::uint64_t>(rows.columnInteger(0)),
                                       .message = core::MessageId::from(rows.columnBlob(2)).value(),
                                       .kind = core::SessionEvent::recordData,
                                       .data = data};
        const Outcome followed = client.follow(event);
        EXPECT_TRUE(followed) << errorName(followed.error());
        // Rows come in order of sequence, so `before` ends up as the text told up to and including
        // `after`, the part that the result leaves out.
        if (rows.columnInteger(0) <= after)
            before = client.told;
    }
    client.compareRoads();
    // Not shortened by `after`: these are the items of all records replayed, and they replace
    // those of the last call.
    items = std::move(client.items);
    return client.told.substr(before.empty() ? 0 : before.size() + 1);
}

std::string IngestionTest::activity()
{
    Arena arena;
    // Read from the store and not from `update`, so it shows what the transactions left there.
    return std::string(nameOf(readSessionStatus(*store, session, false, arena).value().activity));
}

} // namespace korvo::host::testing
