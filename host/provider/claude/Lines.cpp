/*
 * Turns one parsed line of Claude Code's output into provider records. A reader made for that line
 * first fills in what its records share, such as the session, the event and the parent tool, and
 * then hands over to the method for the line's type. Most types give one record, but a message
 * gives one for each known block and, for a failed answer, a status before them. Lines and system
 * subtypes that aren't known become a status of the session, while a known line of the wrong form
 * gives an error.
 */
#include "host/provider/claude/Lines.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "host/provider/CommandCatalogue.h"
#include "host/provider/Members.h"
#include "host/provider/Notices.h"
#include "host/provider/claude/ContentBlock.h"
#include "host/provider/claude/Failures.h"
#include "host/provider/claude/TokenUsage.h"

namespace korvo::host::claude {
namespace {

// For one message. With 65 blocks it is refused before any of them is recorded.
constexpr std::size_t mostBlocks = 64;

// Clients read ids of up to 256 bytes; one that its prefix makes longer is told apart by its digest.
Result<std::string_view> taskToolId(std::string_view task, Arena& arena)
{
    // The prefix takes five bytes, so a task id of 251 bytes is still kept as it is. One of 252
    // becomes the prefix and 64 hexadecimal digits, 69 bytes in all.
    const std::string id = fmt::format("task:{}", task);
    return arena.copy(id.size() <= 256 ? id : "task:" + hexText(digest<Sha256>(task)));
}

// A paused task still counts as running, and a stopped or killed one as interrupted, not failed.
Result<ToolStatus> updatedTaskStatus(std::string_view word)
{
    if (word == "pending")
        return ToolStatus::Pending;
    if (word == "running" || word == "paused")
        return ToolStatus::Running;
    if (word == "completed")
        return ToolStatus::Completed;
    if (word == "failed")
        return ToolStatus::Failed;
    if (word == "stopped" || word == "killed")
        return ToolStatus::Interrupted;
    return Error::UnsupportedProviderVariant;
}

// A task's closing notification may carry only a final word. "running" is valid in an update but
// refused here.
Result<ToolStatus> endedTaskStatus(std::string_view word)
{
    if (word == "completed" || word == "failed" || word == "stopped")
        return updatedTaskStatus(word);
    return Error::UnsupportedProviderVariant;
}

// Whether Claude Code tells its model of an interrupt or of a command's output, as if the person had written that.
bool isOwnNote(std::string_view text)
{
    // The first form needs its closing bracket too, so a person's text that quotes the opening and
    // then goes on isn't taken for a note.
    return (text.starts_with("[Request interrupted by user") && text.ends_with(']')) ||
           text.starts_with("<local-command-");
}

// Only checks that the three counts are there. They aren't copied into fields, since the record
// keeps the whole line as its data.
Outcome checkTaskUsage(const json::Value& usage)
{
    for (const std::string_view count : {"total_tokens", "tool_uses", "duration_ms"})
        TRY(requiredCount(usage, count));
    return {};
}

// Good for one line: each method adds to the same record_, and nothing resets it between reads.
// The line, the arena and the list are held by reference and must outlive the reader.
class LineReader {
public:
    LineReader(const json::Value& line, std::string_view session, Arena& arena, RecordList& records)
        : line_(line), bound_(session), arena_(arena), records_(records)
    {
    }

    Outcome read(std::optional<LineType> type)
    {
        record_.provider = AgentKind::Claude;
        record_.kind = ProviderRecordKind::Status;
        // An init or result line goes through this check again in its own method, with the last
        // argument true. There only failure matters, as the id is already set here.
        record_.sessionId = TRY(readNativeSession(line_, "session_id", bound_, false));
        record_.eventId = TRY(optionalIdentifier(line_, "uuid"));
        record_.parentToolId = TRY(optionalIdentifier(line_, "parent_tool_use_id"));
        // Made in the same way as the toolId in readTask, so what a sub-agent says can be matched
        // with the records of its task.
        if (const auto agent = TRY(optionalIdentifier(line_, "agent_id")); agent && record_.parentToolId)
            record_.nativeThread = TRY(taskToolId(*agent, arena_)); // the task as which it runs
        if (!type)
            return addUnmapped();
        switch (*type) {
        case LineType::System: return readSystem();
        case LineType::Assistant: return readMessage(MessageRole::Assistant);
        case LineType::User: return readMessage(MessageRole::User);
        case LineType::Result: return readResult();
        case LineType::ControlRequest: return readControlRequest();
        case LineType::ControlResponse: return readControlResponse();
        case LineType::ControlCancelRequest: return readControlCancelRequest();
        // Refused with an error, not recorded as unmapped, so the caller has to deal with stream
        // events before it comes here. The same holds for a session reset in readSystem.
        case LineType::StreamEvent: return Error::UnsupportedProviderVariant;
        case LineType::ToolProgress: return readToolProgress();
        case LineType::RateLimitEvent:
            // The line is kept even if readRateLimit finds nothing wrong and adds no notice.
            record_.data = wholeLine(line_);
            TRY(readRateLimit(record_, line_));
            break;
        case LineType::CommandLifecycle: record_.text = TRY(requiredStringMember(line_, "state")); break;
        case LineType::ToolUseSummary:
        case LineType::AuthStatus: break;
        }
        // Reached only by the types that left the switch with a break. They stay a status, named
        // after the type; the others have returned from their own methods.
        record_.name = nameOf(*type);
        return add();
    }

private:
    Outcome add() { return records_.add(record_); }

    // Keeps a trace of what a newer Claude Code may send without failing the line. Neither the
    // unknown word nor the line's content is kept.
    Outcome addUnmapped()
    {
        record_.name = unmappedName;
        record_.scope = ProviderRecordScope::Session;
        return add();
    }

    Outcome readSystem()
    {
        const std::string_view word = TRY(requiredStringMember(line_, "subtype"));
        const auto subtype = valueNamed<SystemSubtype>(word);
        if (!subtype)
            return addUnmapped();
        switch (*subtype) {
        case SystemSubtype::Init: return readInit();
        case SystemSubtype::SessionReset: return Error::UnsupportedProviderVariant;
        case SystemSubtype::ApiRetry: TRY(readRetry(record_, line_, arena_)); return add();
        case SystemSubtype::Status: return readStatus();
        case SystemSubtype::TaskStarted:
        case SystemSubtype::TaskProgress:
        case SystemSubtype::TaskNotification:
        case SystemSubtype::TaskUpdated: return readTask(*subtype);
        // Known subtypes without a method of their own are recorded by name only.
        default: record_.name = word; return add();
        }
    }

    // It names the permission mode when that has changed, such as once the agent's plan is approved.
    Outcome readStatus()
    {
        record_.name = nameOf(SystemSubtype::Status);
        const json::Value* const mode = line_.find("permissionMode");
        // A mode that is missing or isn't a string adds no data, but the status is recorded all
        // the same.
        if (mode && mode->string()) {
            json::Writer writer(arena_);
            record_.data = {TRY(writer.beginObject().member("permissionMode", *mode->string()).endObject().finish())};
        }
        return add();
    }

    Outcome readInit()
    {
        TRY(readNativeSession(line_, "session_id", bound_, true));
        record_.kind = ProviderRecordKind::Session;
        const auto mode = TRY(optionalString(line_, "permissionMode"));
        CommandCatalogue commands("claude", arena_);
        // Tells an empty list from a missing one: an empty list still writes `korvoCommands`, so
        // it can be seen that there are none, while a missing one writes nothing.
        bool listed = false;
        // Both lists go into one catalogue. Either may be missing, but one that isn't an array
        // fails the line.
        for (const std::string_view list : {"slash_commands", "skills"}) {
            const json::Value* const entries = optionalMember(line_, list);
            if (!entries)
                continue;
            if (!entries->isArray())
                return Error::InvalidProviderMessage;
            listed = true;
            // Commands that would leave the conversation aren't offered. An entry that isn't a
            // string is tested as empty text.
            for (const json::Value& entry : entries->elements())
                if (!leavesConversation(entry.string().value_or("")))
                    commands.add(entry);
        }
        if (mode || listed) {
            json::Writer writer(arena_);
            writer.beginObject();
            if (mode)
                writer.member("permissionMode", *mode);
            if (listed)
                writer.member("korvoCommands", commands);
            record_.data = {TRY(writer.endObject().finish())};
        }
        return add();
    }

    // Work that goes on beside the turn: a sub-agent, or a command left running.
    Outcome readTask(SystemSubtype subtype)
    {
        record_.kind = ProviderRecordKind::ToolCall;
        record_.name = nameOf(subtype);
        // Each line about one task gets the same id here, from its start to its end, which ties
        // the records together.
        record_.toolId = TRY(taskToolId(TRY(requiredIdentifier(line_, "task_id")), arena_));
        // The tool that started the task takes the place of the parent that read() took from the
        // line.
        if (const auto startedBy = TRY(optionalIdentifier(line_, "tool_use_id")))
            record_.parentToolId = startedBy;
        record_.origin = RecordOrigin::Background;
        record_.data = wholeLine(line_);
        // An update carries just what has changed, so the status may be missing and then stays
        // unset. It returns before the checks below, which are for the other three subtypes.
        if (subtype == SystemSubtype::TaskUpdated) {
            const json::Value patch = TRY(requiredObject(line_, "patch"));
            if (const auto status = TRY(optionalString(patch, "status")))
                record_.toolStatus = TRY(updatedTaskStatus(*status));
            return add();
        }

        // read() has already taken both as optional; here they are only checked to be present.
        TRY(requiredIdentifier(line_, "uuid"));
        TRY(requiredIdentifier(line_, "session_id"));
        const json::Value* usage = optionalMember(line_, "usage");
        if (subtype == SystemSubtype::TaskNotification) {
            TRY(requiredStringMember(line_, "output_file"));
            record_.text = TRY(requiredStringMember(line_, "summary"));
            record_.toolStatus = TRY(endedTaskStatus(TRY(requiredStringMember(line_, "status"))));
        } else {
            TRY(requiredStringMember(line_, "description"));
            if (subtype == SystemSubtype::TaskProgress) {
                record_.toolStatus = ToolStatus::Running;
                // Progress must come with its usage. A notification may leave it out, but is
                // checked if it has one.
                if (!usage)
                    return Error::MissingProviderField;
            } else {
                // A start needs no usage, so whatever it brings is neither checked nor a reason to
                // fail.
                usage = nullptr;
            }
        }
        if (usage)
            TRY(checkTaskUsage(*usage));
        return add();
    }

    // The order counts: the status for a failed answer is added before the content, and role,
    // usage and message id must be in record_ before readContent copies it for each block.
    Outcome readMessage(MessageRole role)
    {
        const bool isAssistant = role == MessageRole::Assistant;
        if (isAssistant)
            TRY(addAnswerError());
        const json::Value message = TRY(requiredObject(line_, "message"));
        // The role inside the message must agree with the type of the line; otherwise a tool's
        // result could be recorded as the assistant's words.
        if (TRY(requiredStringMember(message, "role")) != nameOf(role))
            return Error::InvalidProviderMessage;
        record_.role = role;
        if (isAssistant) {
            readUsage(message);
            record_.messageId = TRY(requiredIdentifier(message, "id"));
            // What no model said is told again under another id once the conversation has been summed up.
            if (record_.eventId && TRY(optionalString(message, "model")) == "<synthetic>")
                record_.messageId = record_.eventId;
        } else {
            // The person's messages may come without an id, and then the event's stands in. If
            // that is missing too, the message has none.
            const auto id = TRY(optionalIdentifier(message, "id"));
            record_.messageId = id ? id : record_.eventId;
            // The agent's own words to its model, not the person's.
            if (const json::Value* const synthetic = optionalMember(line_, "isSynthetic");
                synthetic && synthetic->boolean() == true)
                record_.origin = RecordOrigin::Background;
        }
        return readContent(TRY(requiredMember(message, "content")));
    }

    // Fills in a copy, so the notice and its text don't get into the records of the message's
    // blocks. The message may be missing here; the notice then rests on the error word alone.
    Outcome addAnswerError()
    {
        const auto error = TRY(optionalString(line_, "error"));
        if (!error)
            return {};
        ProviderRecord status = record_;
        status.notice = readAnswerError(*error, optionalMember(line_, "message"));
        status.text = providerNoticeText(status.notice->reason);
        return records_.add(status);
    }

    // Usage that can't be read doesn't cost the message: the record carries an error mark in its
    // place.
    void readUsage(const json::Value& message)
    {
        if (const auto usage = readMessageUsage(message, record_.sessionId, {}))
            record_.tokenUsage = *usage;
        else
            record_.tokenUsageError = TokenUsageError::ContractChanged;
    }

    // Takes the record by value, so the mark stays with this one block. In a message with a note
    // and a sentence by the person, only the note becomes background.
    Outcome addContent(ProviderRecord record)
    {
        if (record.kind == ProviderRecordKind::Message && record.role == MessageRole::User &&
            isOwnNote(record.text.value_or("")))
            record.origin = RecordOrigin::Background;
        return records_.add(record);
    }

    Outcome readContent(const json::Value& content)
    {
        // Only the person's messages may be plain text. An assistant's content has to be an array,
        // and a string from it falls through to the error below.
        if (content.string() && record_.role == MessageRole::User) {
            record_.kind = ProviderRecordKind::Message;
            record_.text = content.string();
            return addContent(record_);
        }
        if (!content.isArray())
            return Error::InvalidProviderField;
        if (content.elements().size() > mostBlocks)
            return Error::ProviderEventLimit;
        std::uint32_t index = 0;
        for (const json::Value& block : content.elements()) {
            // Skipped blocks are counted as well, so the index is the block's place in the
            // message: with text, an unknown block and a tool use, the records have 0 and 2.
            record_.blockIndex = index++;
            // The type is looked at first because readContentBlock answers an unknown one with an
            // error, which would end the whole message.
            if (TRY(readBlockType(block)) != BlockType::Unknown)
                TRY(addContent(TRY(readContentBlock(record_, block))));
        }
        return {};
    }

    Outcome readResult()
    {
        TRY(readNativeSession(line_, "session_id", bound_, true));
        const auto failed = TRY(requiredMember(line_, "is_error")).boolean();
        if (!failed)
            return Error::InvalidProviderField;
        const std::string_view word = TRY(requiredStringMember(line_, "subtype"));
        const auto subtype = valueNamed<ResultSubtype>(word);
        if (!subtype)
            return Error::UnsupportedProviderVariant;
        // Another subtype than success must come with `is_error`, or the line contradicts itself.
        // Success with an error is allowed, and makes a failed turn.
        if (*subtype != ResultSubtype::Success && !*failed)
            return Error::InvalidProviderMessage;
        record_.kind = ProviderRecordKind::Turn;
        record_.phase = *failed ? TurnPhase::Failed : TurnPhase::Finished;
        record_.name = word;
        // Must come after the phase is set, which it clears for a background turn, and before the
        // test for an interrupt, which needs the origin.
        TRY(readOrigin());
        const auto reason = TRY(optionalString(line_, "terminal_reason"));
        const bool isBackground = record_.origin == RecordOrigin::Background;
        // Replaces even a failed phase. A line with `is_error` and "aborted_tools" thus ends as
        // interrupted, and no reason for a failure is looked for.
        if (!isBackground && (reason == "aborted_streaming" || reason == "aborted_tools"))
            record_.phase = TurnPhase::Interrupted;
        // readTurnFailure searches this text and fills it in if it is empty, so it has to be set
        // first.
        record_.text = TRY(optionalString(line_, "result"));
        if (const json::Value* const errors = optionalMember(line_, "errors"))
            record_.data = {errors->raw()};
        TRY(readResultUsage(record_, line_, arena_));
        // Never so for a background turn, as readOrigin has cleared its phase.
        if (record_.phase == TurnPhase::Failed)
            TRY(readTurnFailure(record_, line_));
        return add();
    }

    // A turn that the agent gave itself, such as for a task that ended, isn't the person's turn, unless it took in what
    // the person said meanwhile.
    Outcome readOrigin()
    {
        const json::Value* const origin = optionalMember(line_, "origin");
        if (!origin)
            return {};
        const auto kind = TRY(optionalString(*origin, "kind"));
        if (!kind)
            return {};
        // The mere presence of `user_message_uuid` is enough; its value isn't read.
        const bool isPersons = kind == "human" || optionalMember(line_, "user_message_uuid");
        record_.origin = isPersons ? RecordOrigin::Human : RecordOrigin::Background;
        if (isPersons)
            return {};
        // Takes back the kind and phase that readResult has set, so that a background result
        // doesn't end the person's turn.
        record_.kind = ProviderRecordKind::Status;
        record_.phase.reset();
        // Other kinds of origin leave the result's subtype as the name.
        if (kind == "task-notification")
            record_.name = kind;
        return {};
    }

    Outcome readControlRequest()
    {
        const json::Value request = TRY(requiredObject(line_, "request"));
        record_.requestId = TRY(requiredIdentifier(line_, "request_id"));
        record_.controlStatus = ControlStatus::Request;
        record_.name = TRY(requiredStringMember(request, "subtype"));
        // Requests other than for the use of a tool are passed on whole. For a tool, the name read
        // above is replaced by that of the tool.
        if (record_.name != "can_use_tool") {
            record_.kind = ProviderRecordKind::Control;
            record_.data = {request.raw()};
            return add();
        }
        record_.name = TRY(requiredStringMember(request, "tool_name"));
        record_.toolId = TRY(requiredIdentifier(request, "tool_use_id"));
        const json::Value input = TRY(requiredMember(request, "input"));
        if (!input.isObject())
            return Error::InvalidToolInput;
        record_.data = {input.raw()};
        // A question to the person arrives as the use of a tool, and only the tool's name tells it
        // from a request for approval.
        record_.kind =
            record_.name == "AskUserQuestion" ? ProviderRecordKind::Question : ProviderRecordKind::Approval;
        record_.phase = TurnPhase::Waiting;
        record_.toolStatus = ToolStatus::Pending;
        return add();
    }

    // Unlike in a request, the id lies within `response`, not on the line itself. It ties the
    // answer to what was asked.
    Outcome readControlResponse()
    {
        const json::Value response = TRY(requiredObject(line_, "response"));
        const std::string_view subtype = TRY(requiredStringMember(response, "subtype"));
        if (subtype != "success" && subtype != "error")
            return Error::UnsupportedProviderVariant;
        record_.kind = ProviderRecordKind::Control;
        record_.requestId = TRY(requiredIdentifier(response, "request_id"));
        record_.controlStatus = subtype == "success" ? ControlStatus::Success : ControlStatus::Failed;
        // Optional even for a failure, so a failed response may have no text.
        if (record_.controlStatus == ControlStatus::Failed)
            record_.text = TRY(optionalString(response, "error"));
        return add();
    }

    Outcome readControlCancelRequest()
    {
        record_.kind = ProviderRecordKind::ApprovalCancelled;
        record_.requestId = TRY(requiredIdentifier(line_, "request_id"));
        record_.controlStatus = ControlStatus::Cancelled;
        return add();
    }

    Outcome readToolProgress()
    {
        // The id and the name are required but not kept. With the parent cleared as well, the
        // record belongs to the session and to no tool call.
        TRY(requiredIdentifier(line_, "tool_use_id"));
        TRY(requiredStringMember(line_, "tool_name"));
        record_.name = nameOf(LineType::ToolProgress);
        record_.scope = ProviderRecordScope::Session;
        record_.parentToolId.reset();
        return add();
    }

    const json::Value& line_;
    std::string_view bound_;
    Arena& arena_;
    RecordList& records_;
    ProviderRecord record_; // what all records of the line begin with
};

} // namespace

// Each line gets a reader of its own, so nothing carries over from one to the next. An error can
// come after a record was added: a failed answer's status is already in `records` when the message
// after it turns out to be malformed.
Outcome readLine(const json::Value& line, std::optional<LineType> type, std::string_view nativeSession, Arena& arena,
                 RecordList& records)
{
    return LineReader(line, nativeSession, arena, records).read(type);
}

} // namespace korvo::host::claude
