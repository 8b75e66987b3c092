#pragma once

#include "base/JsonRecord.h"

// The settings that an ACP agent offers for its session. The revision is a digest of them all, so that a person changes
// what they have seen and nothing else.
namespace korvo::host::acp {

enum class OptionKind : std::uint8_t { Select, Boolean, Mode, Unsupported };

constexpr auto names(Enumeration<OptionKind>)
{
    using enum OptionKind;
    return enumeration<OptionKind>(
        {{"select", Select}, {"boolean", Boolean}, {"mode", Mode}, {"unsupported", Unsupported}});
}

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

// Checks the options and gives them their revision. `ACPConfigurationLimit` for too many of something,
// `ResponseTooLarge` beyond 65,536 bytes, `InvalidACPConfiguration` for the rest.
Result<Configuration> makeConfiguration(std::span<const ConfigOption> options, Arena& arena);

// From `configOptions`, or from `modes` of older agents, which become one option.
Result<Configuration> readAgentConfiguration(const json::Value& object, Arena& arena);

// The same options after the agent changed its mode by itself: `message` holds `currentModeId`.
Result<Configuration> applyCurrentMode(const Configuration& configuration, const json::Value& message, Arena& arena);

// As it stands in a record's data, under "korvoACPConfiguration"; none when it isn't there.
Result<std::string_view> writeConfigurationData(const Configuration& configuration, Arena& arena);
Result<std::optional<Configuration>> readConfigurationData(const json::Value& data, Arena& arena);

} // namespace korvo::host::acp
