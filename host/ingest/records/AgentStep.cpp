/*
 * Works out the short step that a tool record stands for and writes it to the session's row.
 * stepOfProviderRecord filters the record, parses its data and picks a title; advanceProviderStep
 * stores the result, either as a new step or as more about the present one.
 */
#include "host/ingest/records/AgentStep.h"

#include "core/records/items/ToolValues.h"
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/RequestSummary.h"
#include "host/request/ToolPath.h"

namespace korvo::host {
namespace {

// ?5 is 1 for a new step, which is written in any case and raises the number by one. With 0 the
// number stays, and the row changes only if the tool is the same and its kind or title differs.
constexpr Sql updateStep =
    "/* overview */ UPDATE provider_sessions SET step_number=step_number+?5,step_kind=?1,step_title=?2,step_tool=?4 "
    "WHERE session=?3 AND (?5=1 OR (step_tool=?4 AND (step_kind<>?1 OR step_title<>?2)))";

bool canBeStep(const ProviderRecord& record)
{
    using enum ProviderRecordKind;
    return (record.kind == ToolCall || record.kind == FileEdit || record.kind == Command) && record.toolId &&
           !record.requestId && !record.parentToolId && record.origin != RecordOrigin::Background &&
           record.scope != ProviderRecordScope::Historical;
}

} // namespace

Result<std::optional<AgentStep>> stepOfProviderRecord(const ProviderRecord& record)
{
    if (!canBeStep(record))
        return std::nullopt;
    // The parsed values may point into the arena, so it has to outlive them; the title is a string
    // of its own and can be returned.
    Arena arena;
    const json::Value data = TRY(json::parse(record.data.text, arena));
    // A command comes first, whichever of the three kinds the record has.
    if (const std::string_view command = core::readToolCommand(record, data, arena); !command.empty())
        return AgentStep{StepKind::Command, summarizeText(command)};
    // The record's own path wins over one found in the tool's input. An edit without any path
    // falls through and is shown as a tool.
    const std::string_view path = record.path.value_or(primaryToolPath(data).value_or(""));
    if (record.kind == ProviderRecordKind::FileEdit && !path.empty())
        return AgentStep{StepKind::Edit, summarizeText(path)};
    const std::string source = nameWithPath(record, data);
    if (source.empty())
        return std::nullopt;
    return AgentStep{StepKind::Tool, summarizeText(source)};
}

Outcome advanceProviderStep(RecordPass& pass, const AgentStep& step, std::string_view tool, bool newStep)
{
    TRY(pass.store.execute(updateStep, nameOf(step.kind), step.title, pass.session, tool, int{newStep}));
    return {};
}

} // namespace korvo::host
