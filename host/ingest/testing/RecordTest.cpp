#include "host/ingest/testing/RecordTest.h"

#include "base/JsonRecord.h"
#include "core/records/provider/RecordReader.h"

#include <ranges>

namespace korvo::host::testing {

void RecordTest::start(AgentKind agent, Byte number)
{
    session = addSession(number, nameOf(agent));
    store->execute("INSERT INTO provider_sessions(session) VALUES(?)", session.session.text()).value();
    slot = {.target = session, .provider = *valueNamed<ProviderKind>(nameOf(agent)), .agent = AgentState()};
    runtime = {.kind = agent,
               .project = "/home/me/project",
               .conversation = "s1",
               .translation = protocolOf(agent).newState()};
}

void RecordTest::beginTurn(std::string_view command)
{
    runtime.turn = command;
    slot.agent->tracker.phase = TurnPhase::Working;
    slot.agent->tracker.started = true;
}

std::string RecordTest::say(std::string_view line)
{
    Arena arena;
    const auto translation =
        translateProviderLine(line, {.nativeSession = runtime.conversation}, runtime.translation, arena);
    EXPECT_TRUE(translation) << line;
    return translation ? process(translation->records, arena) : "";
}

std::string RecordTest::record(std::string_view json)
{
    Arena arena;
    std::vector<ProviderRecord> records;
    for (const auto line : json | std::views::split('\n')) {
        std::string text = fmt::format(R"({{"provider":"{}",{})", nameOf(runtime.kind),
                                       std::string_view(line).substr(1));
        records.push_back(json::read<ProviderRecord>(arena.copy(text).value(), arena).value());
    }
    return process(records, arena);
}

std::string RecordTest::process(std::span<const ProviderRecord> records, Arena& arena)
{
    const auto output = inTransaction([&] {
        return processProviderRecords(
            *store, {.slot = slot, .runtime = runtime, .records = records, .now = {.milliseconds = now}}, arena);
    });
    if (!output)
        return std::string(errorName(output.error()));
    std::string told;
    written_.clear();
    for (const ProviderRecord& record : *output)
        told += (told.empty() ? "" : "\n") + shortText(record);
    return told;
}

std::string RecordTest::shortText(const ProviderRecord& record)
{
    Arena arena;
    const std::string text = json::toText(record).value();
    EXPECT_TRUE(core::readProviderRecord(text, arena)) << "no client could read this: " << text;

    written_ += text + "\n";
    std::string told(nameOf(record.kind));
    const auto add = [&](std::string_view word) { told += word.empty() ? "" : fmt::format(" {}", word); };
    add(record.toolId.value_or(record.requestId.value_or(record.messageId.value_or(""))));
    if (record.toolStatus)
        add(nameOf(*record.toolStatus));
    else if (record.controlStatus)
        add(nameOf(*record.controlStatus));
    else if (record.phase)
        add(nameOf(*record.phase));
    add(record.name.value_or(""));
    if (record.turnId.value_or("") != runtime.turn)
        told += record.turnId ? fmt::format(" of {}", *record.turnId) : " of no turn";
    if (record.origin == RecordOrigin::Background)
        told += " in the background";
    return told;
}

} // namespace korvo::host::testing
