#include "database/Store.h"
#include "host/ingest/AgentReports.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/SettingChanges.h"

#include <algorithm>

namespace korvo::host {
namespace {

using acp::ConfigOption;
using acp::Configuration;
using acp::SettingPhase;

// After a crash nobody could know whether the agent had heard of the change.
constexpr Sql endDoubt = "UPDATE commands SET state='dispatched' WHERE id=? AND state='uncertain'";

std::optional<std::string_view> changeAnswered(const ProviderRecord& record)
{
    const std::string_view id = record.requestId.value_or("");
    const bool isAnswer = id.starts_with(configurationIdPrefix) && id.size() > configurationIdPrefix.size() &&
                          record.kind == ProviderRecordKind::Control;
    return isAnswer ? std::optional(id.substr(configurationIdPrefix.size())) : std::nullopt;
}

const ConfigOption* findOption(const Configuration& configuration, const ConfigurationChange& change)
{
    const auto found = std::ranges::find(configuration.options, change.id.value_or(""), &ConfigOption::id);
    return found == configuration.options.end() ? nullptr : &*found;
}

bool isAsAsked(const ConfigOption* option, const ConfigurationChange& change)
{
    return option && (change.enabled ? option->enabled == change.enabled : option->value == change.value);
}

// An agent that takes the change without saying how it is set now has set what it was told.
Result<Configuration> withChange(const Configuration& configuration, const ConfigurationChange& change, Arena& arena)
{
    const std::size_t count = configuration.options.size();
    auto* const options = arena.tryArray<ConfigOption>(count);
    if (!options)
        return Error::OutOfMemory;
    std::ranges::uninitialized_copy(configuration.options, std::span(options, count));
    if (const ConfigOption* const asked = findOption(configuration, change)) {
        ConfigOption& option = options[asked - configuration.options.data()];
        option.value = change.value;
        option.enabled = change.enabled;
    }
    return acp::makeConfiguration({options, count}, arena);
}

class SettingFollower {
public:
    SettingFollower(Store& store, const core::SessionTarget& session, const ProviderRecord& record, Arena& arena)
        : store_(store), session_(session), record_(record), arena_(arena)
    {
    }

    Outcome follow()
    {
        const json::Value data = TRY(json::parse(record_.data.text, arena_));
        acp::AgentState state = TRY(acp::readAgentState(store_, session_, arena_)).value_or(acp::AgentState());
        const std::string before = TRY(json::toText(state));
        if (record_.name == "initialized")
            state.capabilities = TRY(acp::readCapabilities(data));
        else if (record_.name == "current_mode_update" && state.snapshot)
            state.snapshot = TRY(acp::applyCurrentMode(*state.snapshot, data, arena_));
        else if (const auto told = TRY(acp::readConfigurationData(data, arena_)))
            state.snapshot = told;
        if (const auto command = changeAnswered(record_))
            TRY(settleChange(*command, state, data));
        return TRY(json::toText(state)) == before ? Outcome() : acp::writeAgentState(store_, session_, state);
    }

private:
    Outcome settleChange(std::string_view command, acp::AgentState& state, const json::Value& data)
    {
        auto change = TRY(acp::readSettingChange(store_, command, arena_));
        if (!change || change->phase != SettingPhase::Awaiting)
            return {};
        if (record_.controlStatus == ControlStatus::Failed) {
            change->phase = SettingPhase::Rejected;
        } else {
            if (state.snapshot && !data.find("korvoACPConfiguration"))
                state.snapshot = TRY(withChange(*state.snapshot, change->change, arena_));
            const ConfigOption* const option = state.snapshot ? findOption(*state.snapshot, change->change) : nullptr;
            const bool applied = isAsAsked(option, change->change);
            change->phase = applied ? SettingPhase::Applied : SettingPhase::Different;
        }
        TRY(acp::writeSettingChange(store_, *change));
        TRY(store_.execute(endDoubt, command));
        return acp::clearBarrier(store_, session_.incarnation, command);
    }

    Store& store_;
    const core::SessionTarget& session_;
    const ProviderRecord& record_;
    Arena& arena_;
};

} // namespace

Outcome followSettings(Store& store, const core::SessionTarget& session, const ProviderRecord& record, Arena& arena)
{
    const bool tells = protocolOf(record.provider).offersSettings &&
                       (record.name == "initialized" || record.name == "current_mode_update" ||
                        record.data.text.starts_with(R"({"korvoACPConfiguration")") || changeAnswered(record));
    return tells ? SettingFollower(store, session, record, arena).follow() : Outcome();
}

} // namespace korvo::host
