/*
 * Builds the first bytes for four kinds of agent program and sends nothing itself. Two greetings
 * are JSON lines that go through a writer with one shared length limit and get their newline from
 * the same helper. The third is a fixed text, and the last is a whole HTTP/1.1 request. Whatever
 * is refused is refused before any text is put together, save for a line that grows too long,
 * which shows when the writer is finished.
 */
#include "host/provider/programs/Greetings.h"

#include "base/JsonWriter.h"
#include "base/Text.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 1'048'575;

// The writer has to be finished before the newline goes in, since both work on the same `text`.
// The caller's string is moved out and must not be used afterwards.
Result<std::string> lineOf(json::Writer& writer, std::string& text)
{
    TRY(writer.finish());
    text += '\n';
    return std::move(text);
}

bool isHeaderText(std::string_view text)
{
    // The length 3 is needed: without it the view would stop at the leading NUL, be empty and find
    // nothing in any text.
    return text.find_first_of(std::string_view("\0\r\n", 3)) == std::string_view::npos;
}

// Goes byte by byte, so a letter of two UTF-8 bytes gives two escapes. A slash is escaped too: "/a
// b" becomes "%2Fa%20b".
std::string percentEncoded(std::string_view text)
{
    std::string encoded;
    for (const char character : text) {
        const bool plain = (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z') ||
                           (character >= '0' && character <= '9') || std::string_view("-._~").contains(character);
        if (plain)
            encoded += character;
        else
            encoded += fmt::format("%{:02X}", static_cast<unsigned char>(character));
    }
    return encoded;
}

} // namespace

Result<std::string> claudeInitializeRequest(std::string_view requestId)
{
    if (requestId.contains('\0') || !isUtf8(requestId))
        return Error::InvalidIdentifier;
    std::string text;
    json::Writer writer(text, {.limit = longestLine});
    writer.beginObject().member("type", "control_request").member("request_id", requestId).key("request");
    // The first `endObject` closes "request", the second the whole message. "hooks" is sent as
    // null rather than left out.
    writer.beginObject().member("subtype", "initialize").key("hooks").null().endObject().endObject();
    return lineOf(writer, text);
}

Result<std::string> codexInitializeRequest(std::string_view requestId)
{
    std::string text;
    json::Writer writer(text, {.limit = longestLine});
    writer.beginObject().member("id", requestId).member("method", "initialize").key("params").beginObject();
    writer.key("clientInfo").beginObject().member("name", "korvo").member("version", "1").endObject();
    writer.key("capabilities").beginObject().member("experimentalApi", true).endObject().endObject().endObject();
    return lineOf(writer, text);
}

std::string_view acpInitializeRequest()
{
    // The view points at a literal, so it stays valid for the whole run. The id is spelled out
    // here and has to change together with `initializeId`.
    return R"({"jsonrpc":"2.0","id":"korvo-initialize-v1","method":"initialize","params":{"protocolVersion":1,)"
           R"("clientCapabilities":{"fs":{"readTextFile":false,"writeTextFile":false},"terminal":false,)"
           R"("session":{"configOptions":{"boolean":{}}}},"clientInfo":{"name":"korvo","version":"1"}}})"
           "\n";
}

Result<std::string> openCodeRequest(const OpenCodeRequest& request)
{
    if (!request.folder.starts_with('/') || !isHeaderText(request.folder))
        return Error::InvalidDirectory;
    // The id goes into its header unescaped, so a line break in it would begin another header.
    if (request.requestId.empty() || request.requestId.size() > 256 || !isHeaderText(request.requestId) ||
        !isUtf8(request.requestId))
        return Error::InvalidIdentifier;
    const std::string head = fmt::format("{} {}?directory={} HTTP/1.1\r\n"
                                         "Host: 127.0.0.1\r\n"
                                         "Connection: close\r\n"
                                         "Accept: application/json\r\n"
                                         "X-Korvo-Request: {}\r\n",
                                         request.method, request.path, percentEncoded(request.folder), request.requestId);
    const std::string_view login = request.authorization;
    const std::string_view body = request.body.value_or("");
    // Ends with the blank line that closes the head, so the login must go in before it. Without a
    // body the length is still sent, as 0.
    const std::string length = fmt::format("{}Content-Length: {}\r\n\r\n",
                                           request.body ? "Content-Type: application/json\r\n" : "", body.size());
    // The login stands in no memory but the caller's text.
    std::string text;
    // The 32 spare bytes cover the 17 of "Authorization: " and its line end, so no append below
    // has to grow the buffer.
    text.reserve(head.size() + login.size() + length.size() + body.size() + 32);
    text += head;
    if (!login.empty())
        text.append("Authorization: ").append(login).append("\r\n");
    return text.append(length).append(body);
}

} // namespace korvo::host
