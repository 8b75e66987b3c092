#include "host/provider/acp/SessionRequests.h"

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"

namespace korvo::host::acp {
namespace {

Outcome checkFolder(std::string_view folder)
{
    return folder.starts_with('/') && !folder.contains('\0') ? Outcome() : Error::InvalidDirectory;
}

void writeServers(json::Writer& writer, std::optional<std::string_view> hostCommand)
{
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
    if (start.takesSystemPrompt) {
        writer.key("systemPrompt").beginObject().member("mode", "append").key("content").beginArray().beginObject();
        writer.member("type", "text").member("text", start.instructions.value_or(start.defaultInstructions));
        writer.endObject().endArray().endObject();
    }
    if (start.instructions) {
        writer.key("_meta").beginObject().key("antigravity").beginObject();
        writer.member("systemPrompt", *start.instructions).endObject().endObject();
    }
}

Result<std::string> writeRequest(std::string_view id, std::string_view method, const SessionStart& start,
                                 std::optional<std::string_view> nativeSession)
{
    std::string line;
    json::Writer writer(line, {.limit = 1'048'575});
    writer.beginObject().member("jsonrpc", "2.0").member("id", id).member("method", method);
    writer.key("params").beginObject();
    if (nativeSession)
        writer.member("sessionId", *nativeSession);
    writer.member("cwd", start.folder);
    writeServers(writer, start.hostCommand);
    writeInstructions(writer, start);
    TRY(writer.endObject().endObject().finish());
    return line + '\n';
}

} // namespace

Result<std::string> sessionNewRequest(const SessionStart& start)
{
    TRY(checkFolder(start.folder));
    return writeRequest(sessionNewId, "session/new", start, std::nullopt);
}

Result<std::string> sessionLoadRequest(const SessionStart& start, std::string_view nativeSession, bool canLoad)
{
    if (!canLoad)
        return Error::ResumeUnsupported;
    TRY(checkFolder(start.folder));
    if (!isUtf8(TRY(checkIdentifier(nativeSession))))
        return Error::InvalidIdentifier;
    return writeRequest(sessionLoadId, "session/load", start, nativeSession);
}

} // namespace korvo::host::acp
