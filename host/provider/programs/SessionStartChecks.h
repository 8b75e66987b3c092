#pragma once

#include "core/protocol/SessionMembers.h"

// What is refused before a session starts. Nothing is written or started by these.
namespace korvo::protocol {
struct ErrorDetail;
struct HostRequest;
}

namespace korvo::host {

using namespace protocol;

// Whether this build can start agents of that kind. `GrokNotQualified`, `ProviderNotInThisBuild` with the kind in
// `detail`.
Outcome checkServed(ProviderKind kind, ErrorDetail& detail);

// A branch, or what a new workspace begins from: 1 to 255 bytes that git can't take for an option or a pattern.
bool isReferenceName(std::string_view name);

// The name under which an agent finds its child again: 1 to 32 of a-z, 0-9, "_" and "-".
bool isChildName(std::string_view name);

// Practice runs the host's own agent, without an account or settings: `PracticeResumeUnsupported`,
// `PracticeAccountUnsupported`, `UnsupportedProviderSettings`, `InvalidArgument`, `UnsupportedProvider`.
Outcome checkPracticeStart(const HostRequest& request);
inline constexpr ProviderKind practiceKind = ProviderKind::Claude; // whose language that agent speaks

// An agent's children, as its start of another one finds them.
struct ChildCounts {
    int parentDepth = 0;          // 0 for a session that a person started
    int liveChildren = 0;
    bool isNameTaken = false;     // by a live one of them
};
Outcome checkChildCounts(const ChildCounts& counts); // `AgentDepthLimit`, `AgentNameTaken`, `AgentChildLimit`

} // namespace korvo::host
