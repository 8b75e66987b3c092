/*
 * Builds the JSON-RPC lines that the host sends to an ACP agent. The public functions check their
 * values first and then hand over to one of two writers: writeRequest for opening a session, which
 * carries the folder, servers and instructions, and writeCall for everything said inside an open
 * one. The ids matter beyond this code, since the translator tells from the id of an answer which
 * request it belongs to.
 */
#include "host/provider/acp/SessionRequests.h"

#include "host/provider/AgentLine.h"
#include "host/provider/RequestIds.h"

namespace korvo::host::acp {
namespace {

Outcome checkFolder(std::string_view folder)
{
    // "p" and the empty string fail for want of the leading slash. Whether the folder exists isn't
    // looked at.
    return folder.starts_with('/') && !folder.contains('\0') ? Outcome() : Error::InvalidDirectory;
}

void writeServers(json::Writer& writer, std::optional<std::string_view> hostCommand)
{
    // The array is written even without a command, and is then empty.
    writer.key("mcpServers").beginArray();
    if (hostCommand) {
        writer.beginObject().member("name", "korvo").member("command", *hostCommand);
        writer.key("args").beginArray().value("agent").value("mcp").endArray();
        writer.key("env").beginArray().endArray().endObject();
    }
    writer.endArray();
}

void writeInstructions(json::Writer& writer, const SessionStart& start)
{
    // This member goes only to agents that declared it. The session's own instructions replace the
    // default ones here; the two are never joined.
    if (start.takesSystemPrompt) {
        writer.key("systemPrompt").beginObject().member("mode", "append").key("content").beginArray().beginObject();
        writer.member("type", "text").member("text", start.instructions.value_or(start.defaultInstructions));
        writer.endObject().endArray().endObject();
    }
    // Doesn't depend on takesSystemPrompt, so an agent that takes a system prompt gets the
    // session's instructions in both places. The default instructions are never written here.
    if (start.instructions) {
        writer.key("_meta").beginObject().key("antigravity").beginObject();
        writer.member("systemPrompt", *start.instructions).endObject().endObject();
    }
}

Result<std::string> writeRequest(std::string_view id, std::string_view method, const SessionStart& start,
                                 std::optional<std::string_view> nativeSession)
{
    return writeSentLine([&](json::Writer& writer) {
        writer.member("jsonrpc", "2.0").member("id", id).member("method", method).key("params").beginObject();
        // A new session has no id yet; only session/load names one.
        if (nativeSession)
            writer.member("sessionId", *nativeSession);
        writer.member("cwd", start.folder);
        writeServers(writer, start.hostCommand);
        writeInstructions(writer, start);
        writer.endObject();
    });
}

// Only what expects an answer has an `id`.
template <class WriteParameters>
Result<std::string> writeCall(std::string_view id, std::string_view method, std::string_view nativeSession,
                              WriteParameters writeParameters)
{
    // An empty session id is refused here, so nothing can be sent to a conversation before it is
    // known.
    TRY(checkSentId(nativeSession));
    return writeSentLine([&](json::Writer& writer) {
        writer.member("jsonrpc", "2.0");
        // In JSON-RPC a message without an id is a notification, which gets no answer.
        // cancelNotice relies on this by passing an empty id.
        if (!id.empty())
            writer.member("id", id);
        writer.member("method", method).key("params").beginObject().member("sessionId", nativeSession);
        writeParameters(writer);
        writer.endObject();
    });
}

} // namespace

Result<std::string> sessionNewRequest(const SessionStart& start)
{
    TRY(checkFolder(start.folder));
    return writeRequest(sessionNewId, "session/new", start, std::nullopt);
}

Result<std::string> sessionLoadRequest(const SessionStart& start, std::string_view nativeSession, bool canLoad)
{
    // Comes before the other checks, because the caller turns exactly this error into a refusal,
    // whatever else may be wrong.
    if (!canLoad)
        return Error::ResumeUnsupported;
    TRY(checkFolder(start.folder));
    TRY(checkSentId(nativeSession));
    return writeRequest(sessionLoadId, "session/load", start, nativeSession);
}

Result<std::string> promptRequest(std::string_view nativeSession, std::string_view command, std::string_view text)
{
    // Command "c1" becomes "korvo-prompt-c1". The check below covers the finished id, prefix
    // included.
    const std::string id = fmt::format("korvo-prompt-{}", command);
    TRY(checkSentId(id));
    TRY(checkSentText(text));
    return writeCall(id, "session/prompt", nativeSession, [&](json::Writer& writer) {
        writer.key("prompt").beginArray().beginObject().member("type", "text").member("text", text);
        writer.endObject().endArray();
    });
}

Result<std::string> cancelNotice(std::string_view nativeSession)
{
    return writeCall("", "session/cancel", nativeSession, [](json::Writer&) {});
}

Result<std::string> settingRequest(std::string_view nativeSession, std::string_view command,
                                   const ConfigurationChange& change)
{
    using enum ConfigurationOptionKind;
    // An empty command would leave the bare prefix as the id, which the translator doesn't accept
    // in an answer.
    TRY(checkSentId(command));
    const bool isBoolean = change.kind == Boolean;
    // A boolean option takes its value from `enabled`, the others from `value`. A boolean change
    // with only `value` set therefore says nothing and is refused.
    const bool saysValue = isBoolean ? change.enabled.has_value() : change.value.has_value();
    // This check is what allows the optionals to be dereferenced below. It asks for an option id
    // even for a mode, although set_mode doesn't send it.
    if (!change.id || !change.kind || change.kind == Unsupported || !saysValue)
        return Error::InvalidACPConfiguration;
    // The translator recognizes the answer to a setting by this same prefix, so both must keep
    // using the one constant.
    const std::string id = fmt::format("{}{}", configurationIdPrefix, command);
    if (change.kind == Mode)
        return writeCall(id, "session/set_mode", nativeSession,
                         [&](json::Writer& writer) { writer.member("modeId", *change.value); });
    return writeCall(id, "session/set_config_option", nativeSession, [&](json::Writer& writer) {
        writer.member("configId", *change.id);
        // Only a boolean value is sent along with its type.
        if (isBoolean)
            writer.member("type", "boolean").member("value", *change.enabled);
        else
            writer.member("value", *change.value);
    });
}

} // namespace korvo::host::acp
