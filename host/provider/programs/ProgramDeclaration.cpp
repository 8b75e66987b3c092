/*
 * Reads the launch declarations of the agent programs once, at the first call that needs one, and
 * hands out references into them. They stay unchanged until the program ends, so callers may keep
 * what they get.
 */
#include "host/provider/programs/ProgramDeclaration.h"

#include "host/provider/programs/Declarations.h"
#include "host/provider/programs/ProgramPath.h"

#include <cassert>
#include <vector>

namespace korvo::host {
namespace {

// The texts are the program's own, so one that can't be read is a fault of this build.
template <class Declaration>
Declaration readDeclaration(std::string_view text, Arena& arena)
{
    // Members that the type doesn't know are passed over.
    const auto read = json::read<Declaration>(text, arena, {.accept = Accept::UnknownMembers});
    assert(read);
    return *read;
}

struct Declarations {
    // Stands first because members are made in this order, and those below are read with it.
    Arena arena;
    ProgramDeclaration claude = readDeclaration<ProgramDeclaration>(launchDeclaration(ProviderKind::Claude), arena);
    ProgramDeclaration codex = readDeclaration<ProgramDeclaration>(launchDeclaration(ProviderKind::Codex), arena);
    ProgramDeclaration openCode = readDeclaration<ProgramDeclaration>(launchDeclaration(ProviderKind::Opencode), arena);
    GrokDeclaration grok = readDeclaration<GrokDeclaration>(launchDeclaration(ProviderKind::Grok), arena);
    std::vector<AcpAgent> agents;

    Declarations()
    {
        // The agents are an object, and the id of each is its key there, so it is set after the
        // rest was read.
        const auto acp = json::parse(launchDeclaration(ProviderKind::Acp), arena);
        assert(acp && acp->find("agents"));
        for (const json::Member& each : acp->find("agents")->members()) {
            agents.push_back(readDeclaration<AcpAgent>(each.value.raw(), arena));
            agents.back().id = each.name;
        }
    }
};

const Declarations& declarations()
{
    static const Declarations all;
    return all;
}

} // namespace

const ProgramDeclaration* programDeclaration(ProviderKind kind)
{
    switch (kind) {
    case ProviderKind::Claude:
        return &declarations().claude;
    case ProviderKind::Codex:
        return &declarations().codex;
    case ProviderKind::Opencode:
        return &declarations().openCode;
    // ACP agents and Grok have declarations of other types, from knownAcpAgents and
    // grokDeclaration. Callers have to expect nullptr.
    case ProviderKind::Terminal:
    case ProviderKind::Acp:
    case ProviderKind::Grok:
        break;
    }
    return nullptr;
}

std::span<const AcpAgent> knownAcpAgents()
{
    return declarations().agents;
}

// Only the last part of the path counts, so the folder of the program doesn't matter. An agent
// without arguments is passed over and the search goes on.
std::span<const std::string_view> acpCatalogArguments(std::string_view executable)
{
    for (const AcpAgent& agent : knownAcpAgents())
        if (agent.executableName == lastPart(executable) && !agent.arguments.empty())
            return agent.arguments;
    return {};
}

const GrokDeclaration& grokDeclaration()
{
    return declarations().grok;
}

} // namespace korvo::host
