/*
 * Turns JSON and agent records into SHA-256 digests by feeding the hash a canonical text. Values
 * are walked recursively, with members sorted, strings written anew and numbers brought to one
 * form. The digests of replies and messages build on this, but take a record's own
 * `lifecycleDigest` in place of its data where there is one. Any change to the text that is fed in
 * makes stored digests stop matching.
 */
#include "host/ingest/requests/RecordDigests.h"

#include "base/Hash.h"
#include "base/JsonWriter.h"
#include "core/records/provider/ItemIdentity.h"

#include <algorithm>
#include <charconv>

namespace korvo::host {
namespace {

// The same text for the same number: 1, 1.0 and 10e-1 are "1".
std::string canonicalNumber(std::string_view text)
{
    const std::size_t exponentAt = text.find_first_of("eE");
    std::int64_t exponent = 0;
    if (exponentAt != text.npos) {
        // `from_chars` reads a minus but no plus, so the plus is skipped first.
        const std::string_view written = text.substr(exponentAt + 1 + text.substr(exponentAt + 1).starts_with('+'));
        if (std::from_chars(written.data(), written.data() + written.size(), exponent).ec != std::errc() ||
            std::abs(exponent) > 1'000'000)
            return std::string(text); // no program means such a number
    }
    std::string digits;
    bool isFraction = false;
    for (const char character : text.substr(0, exponentAt)) {
        isFraction |= character == '.';
        // Zeros after the point are kept for now even when they lead, because each of them shifts
        // the exponent: 0.05 collects "05" with exponent -2, and the zero goes below.
        if (character < '0' || character > '9' || (digits.empty() && character == '0' && !isFraction))
            continue;
        digits += character;
        exponent -= isFraction;
    }
    digits.erase(0, digits.find_first_not_of('0'));
    // Zero loses its sign and exponent here, so -0.0e9 is "0" too.
    if (digits.empty())
        return "0";
    // Trailing zeros move into the exponent: 1.0 is "10" with -1, then "1" with 0.
    const std::size_t zeros = digits.size() - 1 - digits.find_last_not_of('0');
    digits.resize(digits.size() - zeros);
    exponent += static_cast<std::int64_t>(zeros);

    const std::string_view sign = text.starts_with('-') ? "-" : "";
    // Pads with as many zeros as the exponent says: 1e2 becomes "100", while 1e21 and 1e-1 keep
    // their exponent.
    if (exponent >= 0 && exponent <= 20)
        return fmt::format("{}{}{:0<{}}", sign, digits, "", exponent);
    return fmt::format("{}{}e{}", sign, digits, exponent);
}

void addString(Sha256& hash, std::string_view text)
{
    std::string quoted;
    json::Writer(quoted).value(text).finish().value();
    hash.add(quoted);
}

// Each entry ends with a comma, also the last one.
void addValue(Sha256& hash, const json::Value& value)
{
    switch (value.kind()) {
    case json::Kind::String: addString(hash, *value.string()); return;
    case json::Kind::Integer:
    case json::Kind::Real:
    case json::Kind::NumberText: hash.add(canonicalNumber(value.raw())); return;
    case json::Kind::Null:
    case json::Kind::Boolean: hash.add(value.raw()); return;
    case json::Kind::Array:
        hash.add("[");
        for (const json::Value& element : value.elements()) {
            addValue(hash, element);
            hash.add(",");
        }
        hash.add("]");
        return;
    case json::Kind::Object: break;
    }
    std::vector<const json::Member*> members;
    for (const json::Member& member : value.members())
        members.push_back(&member);
    // Sorts pointers, so the value itself keeps its order of members.
    std::ranges::sort(members, {}, &json::Member::name);
    hash.add("{");
    for (const json::Member* const member : members) {
        addString(hash, member->name);
        hash.add(":");
        addValue(hash, member->value);
        hash.add(",");
    }
    hash.add("}");
}

// What its translator says that the record stands for, or else what it holds.
Result<RecordDigest> contentDigest(const ProviderRecord& record)
{
    // The data isn't parsed in this case, so it may even be empty.
    if (record.lifecycleDigest)
        return std::bit_cast<RecordDigest>(*record.lifecycleDigest);
    Arena arena;
    return jsonDigest(TRY(json::parse(record.data.text, arena)));
}

} // namespace

RecordDigest jsonDigest(const json::Value& value)
{
    Sha256 hash;
    addValue(hash, value);
    return hash.finish();
}

Result<RecordDigest> providerOutcomeDigest(const ProviderRecord& reply)
{
    // A reply without a status is hashed as `Request`.
    return digest<Sha256>(nameOf(reply.controlStatus.value_or(ControlStatus::Request)), TRY(contentDigest(reply)));
}

Result<RecordDigest> claudeCompletionDigest(const ProviderRecord& message)
{
    const auto text = [](const ProviderRecord::Text& member) { return member.value_or(""); };
    const std::string block = message.blockIndex ? std::to_string(*message.blockIndex) : "";
    const RecordDigest data = message.hasData() ? TRY(contentDigest(message)) : RecordDigest();
    // The words "text" and "data" mark that the member is present, so an empty text differs from
    // none. For the other optional members, absent and empty give the same digest. The length
    // prefixes keep neighbouring members from running into each other.
    return core::lengthPrefixedDigest({"korvo.claude.completion.v2", nameOf(message.kind), message.sessionId,
                                       text(message.parentToolId), text(message.messageId), block,
                                       message.role ? nameOf(*message.role) : "", text(message.toolId),
                                       text(message.name), message.text ? "text" : "", text(message.text),
                                       message.hasData() ? "data" : "", asText(data)});
}

} // namespace korvo::host
