/*
 * Checks a change of an agent's settings against the snapshot last stored of them, then either
 * prepares the line for the agent or closes an earlier change. A barrier in the store, one for
 * each incarnation, carries the id of the change that has no settled outcome. `configureAgent`
 * refuses while it stands and writes nothing itself; `recordInput` later raises it from what is
 * put into the delivery. `acknowledgeConfiguration` needs that same id to clear it.
 */
#include "host/live/input/ConfigureAgent.h"

#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "host/live/LiveSession.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/SessionRequests.h"
#include "host/request/CommandJournal.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::size_t longestCommand = 64;

// Expects `acknowledge` to be set. Such a change may carry nothing besides it and the revision,
// and the id must have 1 to 64 bytes.
Outcome validateAcknowledgement(const ConfigurationChange& change)
{
    const bool saysMore = change.id || change.value || change.kind || change.enabled;
    const std::size_t length = change.acknowledge->size();
    return !saysMore && length >= 1 && length <= longestCommand ? Outcome() : Error::InvalidACPConfiguration;
}

// The change that the call asks for, if it fits what the agent has told of its settings.
Result<acp::Configuration> readReviewedSettings(Call& call, const LiveSession& session, Store& store)
{
    if (!session.runtime.protocol().offersSettings)
        return Error::UnsupportedACPConfiguration;
    if (!call.request.configuration)
        return Error::InvalidRequest;
    const auto state = TRY(acp::readAgentState(store, session.slot.target, call.arena));
    if (!state || !state->snapshot)
        return Error::ACPConfigurationUnavailable;
    TRY(validateConfigurationChange(*state->snapshot, *call.request.configuration));
    return *state->snapshot;
}

// After a crash in the midst of it the agent may never have heard of the change.
Result<bool> canStillBeAnswered(Store& store, std::string_view command, Arena& arena)
{
    // A command that can't be found counts like an uncertain one: no answer is to be expected. In
    // each other state, the change is still waited for.
    const auto stored = TRY(findCommand(store, command, arena));
    return stored && stored->state != nameOf(CommandState::Uncertain);
}

} // namespace

Outcome validateConfigurationChange(const acp::Configuration& configuration, const ConfigurationChange& change)
{
    using enum ConfigurationOptionKind;
    // Compared before all else, since the ids and choices below mean something only for the
    // settings that the person saw.
    if (change.revision != configuration.revision)
        return Error::ACPConfigurationChanged;
    if (change.acknowledge)
        return validateAcknowledgement(change);
    if (!change.id || !change.kind)
        return Error::InvalidACPConfiguration;

    const auto option = std::ranges::find(configuration.options, *change.id, &acp::ConfigOption::id);
    // An option that is gone or has become another kind counts as changed settings, not as a
    // malformed call. The kinds are compared by their names.
    if (option == configuration.options.end() || nameOf(option->kind) != nameOf(*change.kind))
        return Error::ACPConfigurationChanged;
    if (change.kind == Unsupported)
        return Error::UnsupportedACPConfiguration;
    const bool isBoolean = change.kind == Boolean;
    // A Boolean needs `enabled` and no value, each other kind a value and no `enabled`. What
    // counts is whether a field is there: a Boolean with `enabled` = false passes, and so does a
    // Select with only "fast".
    if (change.enabled.has_value() != isBoolean || change.value.has_value() == isBoolean)
        return Error::InvalidACPConfiguration;
    const auto isAsked = [&](const acp::ConfigChoice& choice) { return choice.value == *change.value; };
    // `isBoolean` comes first, so that `change.value` is read only where the check above has found
    // one.
    return isBoolean || std::ranges::any_of(option->choices, isAsked) ? Outcome() : Error::ACPConfigurationChanged;
}

Outcome configureAgent(Call& call, const LiveSession& session, Store& store, InputDelivery& delivery)
{
    const acp::Configuration reviewed = TRY(readReviewedSettings(call, session, store));
    const ConfigurationChange& change = *call.request.configuration;
    const core::SessionTarget& target = session.slot.target;
    if (TRY(acp::readBarrier(store, target.incarnation)))
        return Error::ACPConfigurationUncertain;
    delivery.line = TRY(acp::settingRequest(session.runtime.conversation, delivery.command, change));

    const std::string host = target.host.text();
    const std::string run = target.session.text();
    const std::string incarnation = target.incarnation.text();
    // Goes along as JSON text until `recordInput` stores it together with the barrier. It includes
    // the settings as they were reviewed.
    delivery.settingChange = TRY(json::toText(acp::SettingChange{
        .id = delivery.command, .target = {host, run, incarnation}, .reviewed = reviewed, .change = change}));
    return {};
}

Outcome acknowledgeConfiguration(Call& call, const LiveSession& session, Store& store)
{
    // Only the checks matter here, the snapshot is dropped. They also make sure that there is a
    // configuration to read in the next line, and that its revision is the current one.
    TRY(readReviewedSettings(call, session, store));
    const auto& acknowledged = call.request.configuration->acknowledge;
    assert(acknowledged && call.request.commandId);
    const core::SessionTarget& target = session.slot.target;
    const auto barrier = TRY(acp::readBarrier(store, target.incarnation));
    if (!barrier)
        return Error::ACPConfigurationChanged;
    if (barrier != acknowledged)
        return Error::ACPConfigurationUncertain;

    // The barrier and the record of the change are written together, so a barrier without its
    // record means damaged storage.
    auto change = TRY(acp::readSettingChange(store, *acknowledged, call.arena));
    if (!change)
        return Error::CorruptStorage;
    if (change->target.target() != target)
        return Error::WrongTarget;
    // A change still marked as awaiting can be acknowledged once its command is uncertain or gone.
    // Otherwise the barrier would stay for good after a crash.
    if (change->phase == acp::SettingPhase::Awaiting && TRY(canStillBeAnswered(store, *acknowledged, call.arena)))
        return Error::ACPConfigurationAwaiting;
    // The phase stays as it was: the record tells who took note, not that the change succeeded.
    // The barrier goes last, once that is written.
    change->acknowledgedBy = call.request.commandId;
    TRY(acp::writeSettingChange(store, *change));
    return acp::clearBarrier(store, target.incarnation, *acknowledged);
}

} // namespace korvo::host
