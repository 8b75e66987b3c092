/*
 * Turns prompts, interrupts and setting changes into the lines of JSON that an agent's process
 * reads. The public functions check ids and text first and then pick the form by agent kind:
 * Claude gets user messages and control requests, ACP gets JSON-RPC calls. Both forms go through
 * writeLine, which limits the size and ends the line. Nothing is sent here; callers get the
 * finished line or an error.
 */
#include "host/live/input/AgentLines.h"

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/claude/Words.h"

namespace korvo::host {
namespace {

// The newline is added after the writer has finished, outside this limit, so a whole line has at
// most 1'048'576 bytes.
constexpr std::size_t longestJson = 1'048'575;

struct ClaudeMode {
    std::string_view ours;
    std::string_view theirs;
};

// Looked up by `ours`, so "manual" goes out as "default", while a request for "default" itself
// finds no row and is refused.
constexpr ClaudeMode claudeModes[]{{"manual", "default"},
                                   {"plan", "plan"},
                                   {"dontAsk", "dontAsk"},
                                   {"acceptEdits", "acceptEdits"},
                                   {"auto", "auto"},
                                   {"bypassPermissions", "bypassPermissions"}};

Outcome checkId(std::string_view id)
{
    return isUtf8(TRY(checkIdentifier(id))) ? Outcome() : Error::InvalidIdentifier;
}

Outcome checkText(std::string_view text)
{
    return !text.empty() && isUtf8(text) ? Outcome() : Error::InvalidPrompt;
}

bool isCommandToLeave(std::string_view text)
{
    // Takes the word between the slash and the first white space: in "/word rest" the space is at
    // 5, so 4 characters from index 1 give "word". Without white space the count is huge and
    // substr stops at the end of the text. A text with a space before the slash doesn't count as a
    // command.
    return text.starts_with('/') && claude::leavesConversation(text.substr(1, text.find_first_of(" \t\r\n") - 1));
}

// A line is one object; `writeMembers` fills it.
template <class WriteMembers>
Result<std::string> writeLine(WriteMembers writeMembers)
{
    std::string line;
    json::Writer writer(line, {.limit = longestJson});
    writer.beginObject();
    writeMembers(writer);
    // A failure of the writer, such as going over the limit, shows up here, so a partly written
    // line is never returned.
    TRY(writer.endObject().finish());
    line += '\n';
    return line;
}

// Only what expects an answer has an `id`.
template <class WriteParameters>
Result<std::string> writeCall(std::string_view id, std::string_view method, std::string_view conversation,
                              WriteParameters writeParameters)
{
    // Checked here for each ACP call, so callers needn't check the conversation, but they do have
    // to check what goes into `id`.
    TRY(checkId(conversation));
    return writeLine([&](json::Writer& writer) {
        writer.member("jsonrpc", "2.0");
        if (!id.empty())
            writer.member("id", id);
        // The params object stays open after sessionId, so writeParameters adds its members to it
        // and must close whatever it opens itself.
        writer.member("method", method).key("params").beginObject().member("sessionId", conversation);
        writeParameters(writer);
        writer.endObject();
    });
}

// Writes `id` as it comes; both callers run checkId on the command first.
template <class WriteRequest>
Result<std::string> writeControlRequest(std::string_view id, WriteRequest writeRequest)
{
    return writeLine([&](json::Writer& writer) {
        writer.member("type", "control_request").member("request_id", id).key("request").beginObject();
        writeRequest(writer);
        writer.endObject();
    });
}

Result<std::string> encodeAcpPrompt(std::string_view conversation, std::string_view command, std::string_view text)
{
    const std::string id = fmt::format("korvo-prompt-{}", command);
    // The id is checked as a whole, with its prefix: command c1 becomes korvo-prompt-c1.
    TRY(checkId(id));
    TRY(checkText(text));
    return writeCall(id, "session/prompt", conversation, [&](json::Writer& writer) {
        writer.key("prompt").beginArray().beginObject().member("type", "text").member("text", text);
        writer.endObject().endArray();
    });
}

} // namespace

Outcome checkPrompt(AgentKind agent, std::string_view text)
{
    TRY(checkText(text));
    // Commands to leave are refused for Claude alone; for another kind the same text passes as a
    // plain prompt.
    return agent == AgentKind::Claude && isCommandToLeave(text) ? Error::InvalidPrompt : Outcome();
}

Result<std::string> encodeProviderPrompt(const AgentAddress& agent, std::string_view command, std::string_view text)
{
    switch (agent.kind) {
    case AgentKind::Claude:
        return encodeClaudeUserMessage(agent.conversation, command, text);
    case AgentKind::Acp:
        return encodeAcpPrompt(agent.conversation, command, text);
    default:
        return Error::ProviderNotInThisBuild;
    }
}

Result<std::string> encodeClaudeUserMessage(std::string_view conversation, std::string_view command,
                                            std::string_view text, bool composed)
{
    // An empty conversation is allowed and is written as an empty session_id.
    if (!conversation.empty())
        TRY(checkId(conversation));
    TRY(checkId(command));
    // Composed text skips the test for commands to leave and is marked as synthetic below, where
    // other text gets a human origin.
    TRY(composed ? checkText(text) : checkPrompt(AgentKind::Claude, text));
    return writeLine([&](json::Writer& writer) {
        writer.member("type", "user").member("session_id", conversation).member("uuid", command);
        if (composed)
            writer.member("isSynthetic", true).member("client_composed", true);
        else
            writer.key("origin").beginObject().member("kind", "human").endObject();
        writer.key("parent_tool_use_id").null();
        writer.key("message").beginObject().member("role", "user").member("content", text).endObject();
    });
}

Result<std::string> encodeProviderInterrupt(const AgentAddress& agent, std::string_view command)
{
    TRY(checkId(command));
    switch (agent.kind) {
    case AgentKind::Claude:
        return writeControlRequest(command, [](json::Writer& writer) { writer.member("subtype", "interrupt"); });
    case AgentKind::Acp:
        // The empty id makes this a notification, which JSON-RPC doesn't answer. The command is
        // checked above all the same, though this line doesn't carry it.
        return writeCall("", "session/cancel", agent.conversation, [](json::Writer&) {});
    default:
        return Error::ProviderNotInThisBuild;
    }
}

Result<std::string> encodeProviderPermissionChange(const AgentAddress& agent, std::string_view command,
                                                   std::string_view mode)
{
    TRY(checkId(command));
    if (agent.kind == AgentKind::Acp)
        return Error::UnsupportedPermissionMode; // its modes are settings of its own
    if (agent.kind != AgentKind::Claude)
        return Error::ProviderNotInThisBuild;
    const auto known = std::ranges::find(claudeModes, mode, &ClaudeMode::ours);
    if (known == std::end(claudeModes))
        return Error::UnsupportedPermissionMode;
    // The prefix keeps this request id apart from that of an interrupt, which is the bare command.
    return writeControlRequest(fmt::format("korvo-permission-{}", command), [&](json::Writer& writer) {
        writer.member("subtype", "set_permission_mode").member("mode", known->theirs);
    });
}

Result<std::string> buildAcpConfigurationCall(std::string_view conversation, std::string_view command,
                                              const ConfigurationChange& change)
{
    using enum ConfigurationOptionKind;
    TRY(checkId(command));
    const bool isBoolean = change.kind == Boolean;
    // A Boolean option needs `enabled`, the other kinds need `value`. What counts is that it's
    // there, so an `enabled` of false is a valid change. Without a kind, `value` is looked at, but
    // the next test refuses the change anyway.
    const bool saysValue = isBoolean ? change.enabled.has_value() : change.value.has_value();
    if (!change.id || !change.kind || change.kind == Unsupported || !saysValue)
        return Error::InvalidACPConfiguration;

    const std::string id = fmt::format("{}{}", configurationIdPrefix, command);
    // A mode has a method of its own, which takes the value as modeId; change.id must be set for
    // it too, but isn't written.
    if (change.kind == Mode)
        return writeCall(id, "session/set_mode", conversation,
                         [&](json::Writer& writer) { writer.member("modeId", *change.value); });
    return writeCall(id, "session/set_config_option", conversation, [&](json::Writer& writer) {
        writer.member("configId", *change.id);
        // Only a Boolean names its type, as in "type":"boolean","value":false; other options send
        // their value alone.
        if (isBoolean)
            writer.member("type", "boolean").member("value", *change.enabled);
        else
            writer.member("value", *change.value);
    });
}

} // namespace korvo::host
