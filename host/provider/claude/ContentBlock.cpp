/*
 * Reads one content block of a Claude message into a provider record. The block's type decides
 * which role the message must have and which fields are read. The record starts as a copy of what
 * the message's blocks share, and a helper for tool calls or results adds its own fields to that
 * copy. A block that lacks a required field gives an error and no record.
 */
#include "host/provider/claude/ContentBlock.h"

#include "host/provider/Members.h"

namespace korvo::host::claude {
namespace {

// The name must be read before the kind, which is worked out from it. A tool run by the server
// starts as running and is a plain tool call whatever its name; one for this side starts as
// pending, and "Bash", for example, makes it a command.
Outcome readToolUse(ProviderRecord& record, const json::Value& block, BlockType type)
{
    record.toolId = TRY(requiredIdentifier(block, "id"));
    record.name = TRY(requiredStringMember(block, "name"));
    const json::Value input = TRY(requiredMember(block, "input"));
    if (!input.isObject())
        return Error::InvalidToolInput;
    record.data = {input.raw()};
    record.serverSide = type == BlockType::ServerToolUse;
    record.toolStatus = record.serverSide ? ToolStatus::Running : ToolStatus::Pending;
    record.kind = record.serverSide ? ProviderRecordKind::ToolCall : toolRecordKind(*record.name);
    return {};
}

Outcome readToolResult(ProviderRecord& record, const json::Value& block)
{
    record.kind = ProviderRecordKind::ToolResult;
    record.toolId = TRY(requiredIdentifier(block, "tool_use_id"));
    // The raw JSON is kept in any case, the text only if the content is a string: "ok" gives data
    // with its quotes and the text ok, while an array leaves the text unset.
    if (const json::Value* const content = optionalMember(block, "content")) {
        record.data = {content->raw()};
        record.text = content->string();
    }
    // A result that says nothing of an error counts as completed; a value other than true or false
    // is refused.
    bool failed = false;
    if (const json::Value* const isError = optionalMember(block, "is_error")) {
        if (!isError->boolean())
            return Error::InvalidProviderField;
        failed = *isError->boolean();
    }
    record.toolStatus = failed ? ToolStatus::Failed : ToolStatus::Completed;
    return {};
}

// Here failure shows in the type of the content, not in `is_error`, so the content must be an
// object. One without a type counts as completed.
Outcome readAdvisorResult(ProviderRecord& record, const json::Value& block)
{
    record.kind = ProviderRecordKind::ToolResult;
    record.toolId = TRY(requiredIdentifier(block, "tool_use_id"));
    const json::Value content = TRY(requiredMember(block, "content"));
    if (!content.isObject())
        return Error::InvalidProviderField;
    record.data = {content.raw()};
    const json::Value* const type = content.find("type");
    const bool failed = type && type->string() == "advisor_tool_result_error";
    record.toolStatus = failed ? ToolStatus::Failed : ToolStatus::Completed;
    record.serverSide = true;
    return {};
}

// No value means that either role may send the block, as with text and images.
std::optional<MessageRole> requiredRole(BlockType type)
{
    switch (type) {
    case BlockType::ToolUse:
    case BlockType::ServerToolUse:
    case BlockType::AdvisorToolResult: return MessageRole::Assistant;
    case BlockType::ToolResult: return MessageRole::User;
    default: return std::nullopt;
    }
}

} // namespace

ProviderRecordKind toolRecordKind(std::string_view tool)
{
    if (tool == "Bash")
        return ProviderRecordKind::Command;
    if (tool == "Edit" || tool == "Write" || tool == "MultiEdit")
        return ProviderRecordKind::FileEdit;
    return ProviderRecordKind::ToolCall;
}

// A type that is missing is an error, one that isn't known is Unknown. Callers can thus skip new
// kinds of blocks before readContentBlock, which refuses them.
Result<BlockType> readBlockType(const json::Value& block)
{
    return valueNamed<BlockType>(TRY(requiredStringMember(block, "type"))).value_or(BlockType::Unknown);
}

Result<ProviderRecord> readContentBlock(const ProviderRecord& message, const json::Value& block)
{
    const BlockType type = TRY(readBlockType(block));
    const auto role = requiredRole(type);
    if (!message.role || (role && message.role != role))
        return Error::InvalidProviderMessage;

    // Works on a copy, so the fields of one block can't get into the next one made from the same
    // message.
    ProviderRecord record = message;
    record.kind = ProviderRecordKind::Message;
    switch (type) {
    case BlockType::Text: record.text = TRY(requiredStringMember(block, "text")); break;
    case BlockType::Thinking:
        record.kind = ProviderRecordKind::Reasoning;
        record.text = TRY(requiredStringMember(block, "thinking"));
        break;
    case BlockType::RedactedThinking:
        record.kind = ProviderRecordKind::Reasoning;
        record.name = "redacted";
        break;
    case BlockType::ToolUse:
    case BlockType::ServerToolUse: TRY(readToolUse(record, block, type)); break;
    case BlockType::ToolResult: TRY(readToolResult(record, block)); break;
    case BlockType::AdvisorToolResult: TRY(readAdvisorResult(record, block)); break;
    case BlockType::Image:
    case BlockType::Document: record.data = {block.raw()}; break;
    case BlockType::Unknown: return Error::UnsupportedProviderVariant;
    }
    return record;
}

} // namespace korvo::host::claude
