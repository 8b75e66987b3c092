#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

namespace korvo {
class Store;
}

// The tools that an agent runs: one row of `provider_tools` each, from the call to the result, with the tool's latest
// record. So a result finds its call, a sub-agent the turn that it works for, and what a turn leaves open is known.
namespace korvo::host {

class RecordPass;

using ToolKey = std::array<Byte, 32>;

// `turn` stands in when the record names none.
ToolKey toolKey(const ProviderRecord& record, std::string_view turn);

// All texts of what is found lie in the pass's arena.
Result<std::optional<ProviderRecord>> findProviderTool(RecordPass& pass, const ToolKey& key);

// A tool of Claude Code by its id. `ProviderToolAmbiguous` when several have it and no parent tells them apart.
Result<std::optional<ProviderRecord>> findProviderToolEvent(RecordPass& pass, std::string_view tool,
                                                            const ProviderRecord::Text& parent = {});

// A sub-agent or a command of Claude Code that goes on beside the turn.
bool isTask(const ProviderRecord& record);

// The run of its task that this record is about: tools may have a task go on that has ended.
// `ProviderToolConflict` when it can't be told.
Result<std::optional<ProviderRecord>> findTaskRun(RecordPass& pass, const ProviderRecord& task);

// Of this task, whichever tool began it.
Result<std::optional<ProviderRecord>> findLatestRun(RecordPass& pass, std::string_view task);

// Whether the tool has started a task, which may have ended.
Result<bool> hasStartedTask(RecordPass& pass, std::string_view tool);

// Whether a task of Claude Code still runs: the sub-agent that this tool has started, or any for an empty id.
Result<bool> isTaskAtWork(Store& store, const core::SessionTarget& session, std::string_view tool);

// The record has a turn, a tool id and a tool status. A tool that is there already keeps its owner. One that isn't
// `followed` is never among the open ones.
Outcome upsertProviderTool(RecordPass& pass, const ToolKey& key, const ProviderRecord& record, bool followed = true);

struct OpenTool {
    ToolKey key;
    ProviderRecord record;
};

// Those of the present turn, or of all turns, by key. `ProviderEventLimit` for more than there can be.
Result<std::vector<OpenTool>> findOpenTools(RecordPass& pass, bool allTurns);

// Those that the task's sub-agent has begun.
Result<std::vector<OpenTool>> findOpenToolsOfTask(RecordPass& pass, std::string_view task);

// What room there is for another tool: for an open one, for one whose end nobody waits for, or none at all, neither in
// its session nor in the host.
enum class ToolRoom : std::uint8_t { Open, NotFollowed, None };
Result<ToolRoom> findToolRoom(RecordPass& pass);

// For something about a tool that isn't there: `MissingProviderIdentity`, unless there was no room for it.
Outcome checkUnknownTool(RecordPass& pass);

} // namespace korvo::host
