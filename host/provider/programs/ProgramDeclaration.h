#pragma once

#include "base/JsonRecord.h"
#include "host/provider/programs/ProgramVersion.h"

#include <optional>
#include <span>
#include <string_view>

// The launch declarations as values. They are read once and live as long as the host.
namespace korvo::host {

struct ProgramDeclaration {
    std::string_view reviewedVersion; // as released, perhaps "rust-v0.165.0"
    NewerVersions newerVersions = NewerVersions::Refused;
    std::span<const std::string_view> compatibleVersions;
    std::span<const std::string_view> launchArguments;

    // What the help text must offer.
    std::span<const std::string_view> requiredHelpOptions;
    json::Value requiredChoices; // option → one value that it must take
    std::span<const std::string_view> permissionModeChoices;

    // What the schemas that the program writes must hold.
    std::span<const std::string_view> schemaCommand;
    json::Value schemaRequirements; // file → names

    VersionPolicy versions() const { return {reviewedVersion, compatibleVersions, newerVersions}; }
};

constexpr auto members(Record<ProgramDeclaration>)
{
    return record(required("cli_version", &ProgramDeclaration::reviewedVersion),
                  optional("newer_versions", &ProgramDeclaration::newerVersions),
                  optional("compatible_cli_versions", &ProgramDeclaration::compatibleVersions),
                  required("launch_arguments", &ProgramDeclaration::launchArguments),
                  optional("required_help_options", &ProgramDeclaration::requiredHelpOptions),
                  optional("required_choices", &ProgramDeclaration::requiredChoices),
                  optional("permission_mode_choices", &ProgramDeclaration::permissionModeChoices),
                  optional("schema_command", &ProgramDeclaration::schemaCommand),
                  optional("schema_requirements", &ProgramDeclaration::schemaRequirements));
}

// Of Claude Code, Codex and OpenCode; nullptr for the kinds that have no versions to review.
const ProgramDeclaration* programDeclaration(ProviderKind kind);

// An agent that speaks ACP, and how it is told to.
struct AcpAgent {
    std::string_view id;
    std::string_view executableName;
    std::span<const std::string_view> arguments;
};

constexpr auto members(Record<AcpAgent>)
{
    return record(required("executable_name", &AcpAgent::executableName), required("arguments", &AcpAgent::arguments));
}

std::span<const AcpAgent> knownAcpAgents();

// The arguments that an ACP agent's program needs when its start brings none; empty for programs that nobody knows.
std::span<const std::string_view> acpCatalogArguments(std::string_view executable);

struct GrokDeclaration {
    std::string_view executableName;
    std::span<const std::string_view> arguments;
    std::string_view blocker; // why it can't be started yet
};

constexpr auto members(Record<GrokDeclaration>)
{
    return record(required("executable_name", &GrokDeclaration::executableName),
                  required("arguments", &GrokDeclaration::arguments),
                  required("qualification_blocker", &GrokDeclaration::blocker));
}

const GrokDeclaration& grokDeclaration();

} // namespace korvo::host
