#include "core/redaction/Redaction.h"

#include "core/CallFrame.h"
#include "core/redaction/SecretFinder.h"

#include <algorithm>
#include <limits>

namespace korvo::core {
namespace {

void countOne(std::uint32_t& count)
{
    count += count != std::numeric_limits<std::uint32_t>::max();
}

void append(Redaction& redaction, std::span<char> output, std::string_view text)
{
    const std::size_t length = std::min(text.size(), output.size() - redaction.length);
    std::ranges::copy(text.substr(0, length), output.begin() + redaction.length);
    redaction.length += length;
    redaction.isTruncated |= length < text.size();
}

} // namespace

Redaction redactSecrets(std::string_view text, std::span<char> output)
{
    Redaction redaction;
    SecretFinder finder(text);
    std::size_t copied = 0;
    while (const auto secret = finder.next(copied + output.size() - redaction.length + 1)) { // the rest has no room
        append(redaction, output, text.substr(copied, secret->sign - copied));
        if (redaction.isTruncated)
            return redaction;
        append(redaction, output, text.substr(secret->sign, secret->begin - secret->sign));
        append(redaction, output, redactedMark);
        countOne(redaction.secrets);
        if (redaction.isTruncated)
            return redaction;
        copied = secret->end;
    }
    append(redaction, output, text.substr(copied));
    return redaction;
}

std::uint32_t countSecrets(std::string_view text)
{
    std::uint32_t count = 0;
    for (SecretFinder finder(text); finder.next();)
        countOne(count);
    return count;
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_voice_trace_redact(const uint8_t* text, size_t length, uint8_t* output, size_t capacity,
                                      size_t* written)
{
    if (!areSeparate({{output, capacity}, memoryOf(written)}, {{text, length}}))
        return KORVO_INVALID_ARGUMENT;
    const Redaction redaction = redactSecrets(asText({text, length}), {reinterpret_cast<char*>(output), capacity});
    if (redaction.isTruncated)
        return KORVO_TOO_SHORT;
    *written = redaction.length;
    return KORVO_SUCCESS;
}
