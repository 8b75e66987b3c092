#pragma once

#include "core/records/provider/ProviderRecord.h"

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

// The record has a turn, a tool id and a tool status. A tool that is there already keeps its owner.
Outcome upsertProviderTool(RecordPass& pass, const ToolKey& key, const ProviderRecord& record);

struct OpenTool {
    ToolKey key;
    ProviderRecord record;
};

// Those of the present turn, or of all turns, by key. `ProviderEventLimit` for more than there can be.
Result<std::vector<OpenTool>> findOpenTools(RecordPass& pass, bool allTurns);

// Those that the task's sub-agent has begun.
Result<std::vector<OpenTool>> findOpenToolsOfTask(RecordPass& pass, std::string_view task);

// `ProviderEventLimit` when a session or the host has no room for another tool, or for another open one.
Outcome checkToolCapacity(RecordPass& pass, bool opens);

} // namespace korvo::host
