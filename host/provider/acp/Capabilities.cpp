/*
 * Reads what an agent answers to `initialize` into Capabilities, and writes them out again in a
 * fixed order of members. Reading checks the version first, then the flags, then the agent's name
 * and version. Writing uses the same member names, so that its text can go back through the
 * reader.
 */
#include "host/provider/acp/Capabilities.h"

#include "base/JsonWriter.h"
#include "host/provider/Members.h"

namespace korvo::host::acp {
namespace {

// An absent member counts as false, while a present one of another type is an error. The test of
// boolean() asks whether there is a boolean at all, so a plain `false` passes.
Result<bool> flag(const json::Value& object, std::string_view name)
{
    const json::Value* const member = optionalMember(object, name);
    if (!member)
        return false;
    if (!member->boolean())
        return Error::InvalidACPConfiguration;
    return *member->boolean();
}

Result<std::optional<std::string_view>> agentText(const json::Value& agent, std::string_view name)
{
    // The limit is 128 bytes. An empty name or version is refused too, as isAgentText() takes no
    // empty text.
    const auto text = TRY(optionalString(agent, name));
    if (text && !isAgentText(*text, 128))
        return Error::InvalidACPConfiguration;
    return text;
}

Outcome readFlags(Capabilities& into, const json::Value& offered)
{
    if (!offered.isObject())
        return Error::InvalidACPConfiguration;
    into.loadSession = TRY(flag(offered, "loadSession"));
    if (const json::Value* const session = offered.find("sessionCapabilities")) {
        // Presence is what counts here: an object, even an empty one, means yes. Anything else
        // means no and isn't an error, unlike the flags around it.
        const json::Value* const prompt = session->find("systemPrompt");
        into.systemPrompt = prompt && prompt->isObject();
    }
    if (const json::Value* const prompt = optionalMember(offered, "promptCapabilities")) {
        if (!prompt->isObject())
            return Error::InvalidACPConfiguration;
        into.image = TRY(flag(*prompt, "image"));
        into.audio = TRY(flag(*prompt, "audio"));
        into.embeddedContext = TRY(flag(*prompt, "embeddedContext"));
    }
    return {};
}

} // namespace

Result<Capabilities> readCapabilities(const json::Value& result)
{
    // Comes before all else, so nothing is read from an answer in another version's layout.
    const json::Value* const version = result.find("protocolVersion");
    if (!version || version->integer() != 1)
        return Error::UnsupportedProviderVersion;
    Capabilities read;
    if (const json::Value* const offered = optionalMember(result, "agentCapabilities"))
        TRY(readFlags(read, *offered));
    if (const json::Value* const agent = optionalMember(result, "agentInfo")) {
        read.agentName = TRY(agentText(*agent, "name"));
        read.agentVersion = TRY(agentText(*agent, "version"));
    }
    return read;
}

Result<std::string_view> writeCapabilities(const Capabilities& capabilities, Arena& arena)
{
    json::Writer writer(arena);
    writer.beginObject().member("protocolVersion", 1).key("agentCapabilities").beginObject();
    writer.member("loadSession", capabilities.loadSession);
    // Written as an empty object, which readFlags() takes as yes; for no, the member is left out,
    // since a `false` would have no use there.
    if (capabilities.systemPrompt)
        writer.key("sessionCapabilities").beginObject().key("systemPrompt").beginObject().endObject().endObject();
    writer.key("promptCapabilities").beginObject().member("image", capabilities.image);
    writer.member("audio", capabilities.audio).member("embeddedContext", capabilities.embeddedContext).endObject();
    writer.endObject().key("agentInfo").beginObject();
    if (capabilities.agentName)
        writer.member("name", *capabilities.agentName);
    if (capabilities.agentVersion)
        writer.member("version", *capabilities.agentVersion);
    return writer.endObject().endObject().finish();
}

bool isAgentText(std::string_view text, std::size_t longest)
{
    const auto isControl = [](char character) {
        // The cast matters where char is signed: the bytes of UTF-8 beyond ASCII would be negative
        // and count as control characters, 0xC3 as -61 for example.
        return static_cast<Byte>(character) < 0x20 && character != '\t' && character != '\n';
    };
    return !text.empty() && text.size() <= longest && std::ranges::none_of(text, isControl);
}

} // namespace korvo::host::acp
