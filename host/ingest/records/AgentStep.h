#pragma once

#include "base/RecordNames.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>

// What the agent is busy with, as lists of sessions show it: "npm test", "src/main.c".
namespace korvo::host {

class RecordPass;

enum class StepKind : std::uint8_t { Command, Edit, Tool };

constexpr auto names(Enumeration<StepKind>)
{
    return enumeration<StepKind>({{"command", StepKind::Command}, {"edit", StepKind::Edit}, {"tool", StepKind::Tool}});
}

struct AgentStep {
    StepKind kind{};
    std::string title; // at most 160 bytes

    friend bool operator==(const AgentStep&, const AgentStep&) = default;
};

// None for anything but a tool of the main agent in its own turn.
Result<std::optional<AgentStep>> stepOfProviderRecord(const ProviderRecord& record);

// A new step takes over and counts. Else this says more of the present step, and nothing of any other tool's.
Outcome advanceProviderStep(RecordPass& pass, const AgentStep& step, std::string_view tool, bool newStep);

} // namespace korvo::host
