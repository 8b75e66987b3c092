#pragma once

#include "core/protocol/SessionMembers.h"
#include "core/protocol/SessionReference.h"

// The settings that an ACP agent offers for its session, and a person's changes to them.
namespace korvo::protocol::acp {

using OptionKind = ConfigurationOptionKind;

struct ConfigChoice {
    std::string_view value;
    std::string_view name;
    std::optional<std::string_view> description;
    std::optional<std::string_view> group;
};

constexpr auto members(Record<ConfigChoice>)
{
    return record(required("value", &ConfigChoice::value),
                  required("name", &ConfigChoice::name),
                  optional("description", &ConfigChoice::description),
                  optional("group", &ConfigChoice::group));
}

struct ConfigOption {
    std::string_view id;
    std::string_view name;
    std::optional<std::string_view> description;
    std::optional<std::string_view> category;
    OptionKind kind{};
    std::optional<std::string_view> value; // of selects and modes
    std::optional<bool> enabled;           // of booleans
    std::span<const ConfigChoice> choices;
};

constexpr auto members(Record<ConfigOption>)
{
    return record(required("id", &ConfigOption::id),
                  required("name", &ConfigOption::name),
                  optional("description", &ConfigOption::description),
                  optional("category", &ConfigOption::category),
                  required("kind", &ConfigOption::kind),
                  optional("value", &ConfigOption::value),
                  optional("enabled", &ConfigOption::enabled),
                  optional("choices", &ConfigOption::choices));
}

struct Configuration {
    std::string_view revision; // 64 hexadecimal digits
    std::span<const ConfigOption> options;
};

constexpr auto members(Record<Configuration>)
{
    return record(required("revision", &Configuration::revision), required("options", &Configuration::options));
}

// What an agent said of itself when it was greeted.
struct Capabilities {
    std::optional<std::string_view> agentName;
    std::optional<std::string_view> agentVersion;
    bool loadSession = false;
    bool systemPrompt = false;
    bool image = false;
    bool audio = false;
    bool embeddedContext = false;
};

// As the host stores them and tells them to its clients.
constexpr auto members(Record<Capabilities>)
{
    return record(required("load_session", &Capabilities::loadSession),
                  required("system_prompt", &Capabilities::systemPrompt), required("image", &Capabilities::image),
                  required("audio", &Capabilities::audio), required("embedded_context", &Capabilities::embeddedContext),
                  optional("agent_name", &Capabilities::agentName),
                  optional("agent_version", &Capabilities::agentVersion));
}

// What an agent last said of itself in one run of a session.
struct AgentState {
    std::optional<Capabilities> capabilities;
    std::optional<Configuration> snapshot;
};

constexpr auto members(Record<AgentState>)
{
    return record(optional("capabilities", &AgentState::capabilities), optional("snapshot", &AgentState::snapshot));
}

enum class SettingPhase : std::uint8_t {
    Awaiting,
    Applied,
    Different, // the agent took another value
    Rejected   // by the agent, or it never reached it
};

constexpr auto names(Enumeration<SettingPhase>)
{
    using enum SettingPhase;
    return enumeration<SettingPhase>(
        {{"awaiting", Awaiting}, {"applied", Applied}, {"different", Different}, {"rejected", Rejected}});
}

struct SettingChange {
    std::string_view id; // the command that asked for it
    SessionReference target;
    Configuration reviewed; // what the person had before them
    ConfigurationChange change;
    SettingPhase phase = SettingPhase::Awaiting;
    std::optional<std::string_view> acknowledgedBy; // the command by which the person took note of an unclear outcome
};

constexpr auto members(Record<SettingChange>)
{
    return record(required("id", &SettingChange::id), required("target", &SettingChange::target),
                  required("reviewed", &SettingChange::reviewed), required("change", &SettingChange::change),
                  optional("phase", &SettingChange::phase),
                  optional("acknowledged_by", &SettingChange::acknowledgedBy));
}

} // namespace korvo::protocol::acp
