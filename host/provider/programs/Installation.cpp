/*
 * Lists the agents that the host offers, before anything is known of them on this computer. Three
 * come from reviewed declarations with a version and permission modes, the others from the table
 * of ACP agents, and grok is added last as blocked. Every entry starts as `Missing`, by the
 * default of its type.
 */
#include "host/provider/programs/Installation.h"

#include "host/provider/programs/ProgramDeclaration.h"

namespace korvo::host {
namespace {

constexpr std::string_view installFirst = "Install this provider on the host, then refresh.";
constexpr std::string_view syntheticAgent = "fake-acp"; // for tests, never a person's choice

Installation reviewedProgram(ProviderKind kind, std::optional<std::string_view> defaultPermission)
{
    // The name of the kind serves as both id and executable name. The declaration is used without
    // a check, so `kind` must have one.
    return {.id = nameOf(kind),
            .kind = kind,
            .executableName = nameOf(kind),
            .expectedVersion = withoutReleasePrefix(programDeclaration(kind)->reviewedVersion),
            .permissionModes = permissionModes(kind),
            .defaultPermission = defaultPermission,
            .action = std::string(installFirst)};
}

} // namespace

std::vector<Installation> buildProviderCatalogue()
{
    std::vector<Installation> catalogue;
    catalogue.push_back(reviewedProgram(ProviderKind::Claude, "manual"));
    catalogue.push_back(reviewedProgram(ProviderKind::Codex, {}));
    catalogue.push_back(reviewedProgram(ProviderKind::Opencode, "ask"));
    for (const AcpAgent& agent : knownAcpAgents())
        if (agent.id != syntheticAgent)
            catalogue.push_back({.id = agent.id,
                                 .executableName = agent.executableName,
                                 .arguments = agent.arguments,
                                 .action = std::string(installFirst)});
    const GrokDeclaration& grok = grokDeclaration();
    // The kind stays `Acp` by default, so only the id tells grok apart. Its action gives the
    // blocker instead of the advice to install.
    catalogue.push_back({.id = "grok",
                         .executableName = grok.executableName,
                         .arguments = grok.arguments,
                         .startBlocked = true,
                         .action = std::string(grok.blocker)});
    return catalogue;
}

} // namespace korvo::host
