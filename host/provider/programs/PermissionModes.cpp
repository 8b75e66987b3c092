/*
 * Holds the permission modes of Claude, Codex and OpenCode as fixed tables, and finds a mode by
 * its id. permissionModes picks the table for a kind of agent, and findPermissionMode searches it.
 * The same id can stand in several tables, as plan does, so an id means something only together
 * with its kind. The tables last as long as the program, and so do the pointers and spans into
 * them.
 */
#include "host/provider/programs/PermissionModes.h"

#include <algorithm>

namespace korvo::host {
namespace {

using enum PermissionRisk;
// In the tables, simple goes with Elevated and named with Bypass. A row that stops after its three
// texts has normal risk, needs no confirmation and can be switched to while the agent runs.
constexpr auto simple = PermissionConfirmation::Simple;
constexpr auto named = PermissionConfirmation::Named;

// Only bypassPermissions sets the last field to false: it can't be switched to in a running agent.
constexpr PermissionMode claudeModes[] = {
    {"manual", "Ask first", "Asks before every edit and command."},
    {"plan", "Plan only", "Reads and plans; changes nothing until you approve the plan."},
    {"dontAsk", "Never ask, refuse", "Never asks; anything not already allowed is refused."},
    {"acceptEdits", "Accept edits", "Edits files without asking; still asks before commands.", Elevated, simple},
    {"auto", "Auto-approve safe steps",
     "Claude's classifier approves or blocks each step; needs a plan that offers it.", Elevated, simple},
    {"bypassPermissions", "Skip all approvals", "Never asks: any edit, command or network call runs.", Bypass, named,
     false},
};

// The approval policy and the sandbox, joined.
constexpr PermissionMode codexModes[] = {
    {"untrusted:read-only", "Read only, ask always",
     "Read-only sandbox; asks before any command it doesn't trust."},
    {"on-request:read-only", "Read only", "Read-only sandbox; asks when it needs more."},
    {"never:read-only", "Read only, never ask", "Read-only sandbox; anything more fails instead of asking."},
    {"untrusted:workspace-write", "Ask before commands",
     "Edits in the project; asks before commands it doesn't trust."},
    {"on-request:workspace-write", "Ask when needed",
     "Edits and runs commands in the project sandbox; asks to go further."},
    {"auto-review", "Codex reviews", "A Codex reviewer approves or blocks requests to leave the sandbox.", Elevated,
     simple},
    {"never:workspace-write", "Project, never ask", "Edits and runs commands in the project sandbox without asking.",
     Elevated, simple},
    {"untrusted:danger-full-access", "No sandbox, ask first",
     "Full disk and network; asks before commands it doesn't trust.", Elevated, simple},
    {"on-request:danger-full-access", "No sandbox", "Full disk and network; asks only when Codex decides to.", Bypass,
     named},
    {"never:danger-full-access", "Skip all approvals", "No sandbox and no approvals: full disk and network.", Bypass,
     named},
};

constexpr PermissionMode openCodeModes[] = {
    {"ask", "Ask first", "Asks before edits, commands, web access and other tools."},
    {"plan", "Plan only", "OpenCode's plan agent: no edits; asks before commands."},
    {"acceptEdits", "Accept edits", "Edits files without asking; still asks before commands.", Elevated, simple},
    {"allow", "Skip all approvals", "Never asks: any edit, command or network call runs.", Bypass, named},
};

} // namespace

// An empty span makes every lookup for that kind end in nullptr.
std::span<const PermissionMode> permissionModes(ProviderKind kind)
{
    switch (kind) {
    case ProviderKind::Claude:
        return claudeModes;
    case ProviderKind::Codex:
        return codexModes;
    case ProviderKind::Opencode:
        return openCodeModes;
    // The other kinds are written out instead of a default, so that a compiler that checks
    // switches can point here when a kind is added.
    case ProviderKind::Terminal:
    case ProviderKind::Acp:
    case ProviderKind::Grok:
        break;
    }
    return {};
}

// Compares the whole id, with upper and lower case told apart. The result points into `modes`, so
// for a list of the caller's own it is good only as long as that list.
const PermissionMode* findPermissionMode(std::span<const PermissionMode> modes, std::string_view id)
{
    const auto found = std::ranges::find(modes, id, &PermissionMode::id);
    return found == modes.end() ? nullptr : &*found;
}

const PermissionMode* findPermissionMode(ProviderKind kind, std::string_view id)
{
    return findPermissionMode(permissionModes(kind), id);
}

} // namespace korvo::host
