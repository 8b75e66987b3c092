#pragma once

#include "base/Identifier.h"
#include "core/protocol/SessionMembers.h"

namespace korvo {
class Arena;
class Store;
}

// A child agent gets no wider model, effort or permission than its parent has.
namespace korvo::host {

using namespace protocol;


// How a parent runs, as far as its children are concerned.
struct ParentLaunch {
    ProviderKind provider = ProviderKind::Terminal;
    ProviderSettings settings;
    std::optional<std::string_view> permission; // the mode that it really has by now
    bool isReported = false;                    // by the agent, and nobody had asked for it
};

// From what the store knows of the session that is to get a child. The texts lie in the arena. `ParentPermissionInherited`,
// `ParentPermissionReported`, `ParentPermissionUnsettled` when nobody can say how freely it may act; `AgentEnded` without
// a session.
Result<ParentLaunch> resolveParentLaunch(Store& store, const SessionId& parent, Arena& arena);

// A workspace of its own can only be made by a parent that may write. `ParentPermissionUnknown`,
// `WorkspaceWriteRequired`.
Outcome checkWorkspaceWrite(const ParentLaunch& parent);

// Only a mode that the host knows can bound a child's. `ParentPermissionUnknown`.
Outcome checkParentPermissionKnown(const ParentLaunch& parent);

// What the child is launched with when it asks for `wanted`. `pinnedProgram`: it runs the program that the host itself
// found for its kind, and none that someone named. `GrantModelLimit`, `GrantEffortLimit`,
// `UnsupportedProviderSettings`, `ParentPermissionUnknown`, `ChildProviderUnbounded`, `ChildProgramUnpinned`,
// `ChildPermissionWider`, `ChildPermissionUnconfirmed`.
Result<ProviderSettings> boundChildLaunch(const ParentLaunch& parent, ProviderKind child,
                                          const ProviderSettings& wanted, bool pinnedProgram);

// The same refusals, as the person reads them. Empty for other errors.
std::string_view childRefusalReason(Error error);

} // namespace korvo::host
