/*
 * Turns a message with the data header into one "session/prompt" request for the agent. The header
 * is cut off, the rest checked and put between two delimiter lines, and the header set in front
 * again, so that the agent still reads it first.
 */
#include "host/session/DataPrompt.h"

#include "base/JsonWriter.h"
#include "base/Text.h"

#include <fmt/format.h>

namespace korvo::host {

Result<std::string> writeDataPrompt(std::string_view command, std::string_view agentSession, std::string_view message,
                                    RandomSource& random)
{
    if (!message.starts_with(dataMessageHeader))
        return Error::InvalidPrompt;
    const std::string_view data = message.substr(dataMessageHeader.size());
    if (!isSafeName(command) || !isUtf8(data))
        return Error::InvalidIdentifier;

    // 16 random bytes give 32 hex digits. They are drawn anew for each call, so the data can't
    // have been written to match them.
    const std::string delimiter = hexText(TRY(random.draw<16>()));
    // The newline before "end" is added even after empty data, so the delimiter starts a line of
    // its own.
    const std::string text = fmt::format("{}begin {}\n{}\nend {}", dataMessageHeader, delimiter, data, delimiter);
    std::string line;
    json::Writer writer(line);
    writer.beginObject().member("jsonrpc", "2.0").member("id", fmt::format("korvo-prompt-{}", command));
    writer.member("method", "session/prompt").key("params").beginObject().member("sessionId", agentSession);
    writer.key("prompt").beginArray().beginObject().member("type", "resource").key("resource").beginObject();
    writer.member("uri", "korvo-contact:" + delimiter)
        .member("mimeType", "text/plain")
        .member("text", text)
        .endObject();
    writer.endObject().endArray().endObject().endObject();
    TRY(writer.finish());
    return line += '\n';
}

} // namespace korvo::host
