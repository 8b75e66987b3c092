/*
 * Keeps setting changes, barriers and agent states as JSON texts in the store's meta entries, each
 * kind under a key prefix of its own. All of them go through readRecord and writeRecord, which
 * share one size limit and one way of reporting damage. A barrier is raised for a command and can
 * be cleared only by naming the same command.
 */
#include "host/provider/acp/SettingChanges.h"

#include "base/JsonRecord.h"
#include "host/provider/acp/AgentState.h"
#include "host/store/Meta.h"

namespace korvo::host::acp {
namespace {

// Holds for both directions: a record of exactly 262144 bytes can be read, one byte more is
// CorruptStorage.
constexpr std::size_t longestRecord = 262'144;

struct Barrier {
    std::optional<std::string> command; // none once it is cleared
};

constexpr auto members(Record<Barrier>)
{
    return record(optional("command", &Barrier::command));
}

std::string changeKey(std::string_view command)
{
    return fmt::format("acp-operation/v1/{}", command);
}

std::string barrierKey(const core::IncarnationId& incarnation)
{
    return "acp-barrier/v1/" + incarnation.text();
}

std::string stateKey(const core::SessionTarget& target)
{
    return agentStateKey(target.session.text(), target.incarnation.text());
}

template <class Type>
Result<std::optional<Type>> readRecord(Store& store, std::string_view key, Arena& arena)
{
    // No entry is a normal outcome and gives nullopt; only an entry that can't be used is an
    // error.
    const auto stored = TRY(readMetaText(store, key));
    if (!stored)
        return std::nullopt;
    // The text is copied into the arena first, because the record that is returned may point into
    // it and `stored` ends with this call.
    const auto record = json::read<Type>(TRY(arena.copy(*stored)), arena);
    // Running out of memory says nothing about the stored text, so it mustn't be reported as
    // corruption.
    if (!record && record.error() == Error::OutOfMemory)
        return Error::OutOfMemory;
    if (!record || stored->size() > longestRecord)
        return Error::CorruptStorage;
    return std::optional(*record);
}

template <class Type>
Outcome writeRecord(Store& store, std::string_view key, const Type& record)
{
    return writeMetaText(store, key, TRY(json::toText(record, {.limit = longestRecord})));
}

} // namespace

Result<std::optional<SettingChange>> readSettingChange(Store& store, std::string_view command, Arena& arena)
{
    return readRecord<SettingChange>(store, changeKey(command), arena);
}

Outcome writeSettingChange(Store& store, const SettingChange& change)
{
    return writeRecord(store, changeKey(change.id), change);
}

Result<std::optional<std::string>> readBarrier(Store& store, const core::IncarnationId& incarnation)
{
    Arena arena;
    const auto barrier = TRY(readRecord<Barrier>(store, barrierKey(incarnation), arena));
    // An entry that was never written and one that was cleared look the same to the caller.
    return barrier ? barrier->command : std::nullopt;
}

Outcome raiseBarrier(Store& store, const core::IncarnationId& incarnation, std::string_view command)
{
    // Any standing barrier stops this, even one of the same command, so raising it twice fails the
    // second time.
    if (TRY(readBarrier(store, incarnation)))
        return Error::ACPConfigurationUncertain;
    return writeRecord(store, barrierKey(incarnation), Barrier{std::string(command)});
}

Outcome clearBarrier(Store& store, const core::IncarnationId& incarnation, std::string_view command)
{
    // With no barrier the optional is empty and differs from every command, so clearing twice does
    // no harm. A late call for an old command can't remove the barrier of a newer one.
    if (TRY(readBarrier(store, incarnation)) != command)
        return {};
    // The entry stays in the store but without a command, which readBarrier reports as no barrier.
    return writeRecord(store, barrierKey(incarnation), Barrier{});
}

Result<std::optional<AgentState>> readAgentState(Store& store, const core::SessionTarget& target, Arena& arena)
{
    return readRecord<AgentState>(store, stateKey(target), arena);
}

Outcome writeAgentState(Store& store, const core::SessionTarget& target, const AgentState& state)
{
    return writeRecord(store, stateKey(target), state);
}

} // namespace korvo::host::acp
