#pragma once

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "host/provider/Members.h"

// How lines for agents are written.
namespace korvo::host {

// Of one line or HTTP body, without its line feed.
inline constexpr std::size_t longestSent = 1'048'575;

// An identifier that may stand in what is sent.
inline Outcome checkSentId(std::string_view id)
{
    return isUtf8(TRY(checkIdentifier(id))) ? Outcome() : Error::InvalidIdentifier;
}

inline Outcome checkSentText(std::string_view text)
{
    return !text.empty() && isUtf8(text) ? Outcome() : Error::InvalidPrompt;
}

// An object; `writeMembers` fills it.
template <class WriteMembers>
Result<std::string> writeSentObject(WriteMembers writeMembers)
{
    std::string text;
    json::Writer writer(text, {.limit = longestSent});
    writer.beginObject();
    writeMembers(writer);
    TRY(writer.endObject().finish());
    return text;
}

template <class WriteMembers>
Result<std::string> writeSentLine(WriteMembers writeMembers)
{
    return TRY(writeSentObject(writeMembers)) + '\n';
}

} // namespace korvo::host
