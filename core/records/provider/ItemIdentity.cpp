/*
 * Derives ids by hashing the fields that tell one item from another, with SHA-256.
 * conversationItemId tries its rules from the most specific to the most general, and the first
 * that fits decides which parts are hashed. Pieces of streamed speech go through the memo, which
 * every call either sets or clears; this is why the order of calls matters. Changing a label, a
 * part or the order of parts changes the ids, and they would no longer agree with those worked out
 * elsewhere.
 */
#include "core/records/provider/ItemIdentity.h"

namespace korvo::core {
namespace {

constexpr std::string_view label = "korvo.conversation.item.v1";

using Parts = std::initializer_list<std::string_view>;

// The length before each part keeps the borders apart: {"ab", "c"} and {"a", "bc"} would otherwise
// hash the same bytes. The hash comes by value, with whatever the caller has already added to it.
Digest finishParts(Sha256 hash, Parts parts)
{
    for (const std::string_view part : parts) {
        std::array<Byte, 8> length;
        storeBigEndian<std::uint64_t>(length.data(), part.size());
        hash.add(length);
        hash.add(part);
    }
    return hash.finish();
}

Digest itemDigest(Parts parts)
{
    Sha256 hash;
    hash.add(label);
    return finishParts(hash, parts);
}

ItemId itemId(Parts parts)
{
    return {itemDigest(parts)};
}

// An absent text and an empty one thus give the same id, while the number of parts stays fixed.
std::string_view orEmpty(const ProviderRecord::Text& text)
{
    return text.value_or(std::string_view());
}

std::string_view roleText(const ProviderRecord& record)
{
    return record.role ? nameOf(*record.role) : std::string_view();
}

ItemId toolItemId(const SessionTarget& target, const ProviderRecord& record, std::string_view use)
{
    return itemId({asText(target.bytes()), orEmpty(record.turnId), nameOf(record.provider),
                   orEmpty(record.parentToolId), use, orEmpty(record.toolId)});
}

bool isSpeech(ProviderRecordKind kind)
{
    return kind == ProviderRecordKind::Message || kind == ProviderRecordKind::Reasoning;
}

// A piece of a message that has no id for its content: it continues the one before it, or begins a new item.
StreamMemo::Link streamedItem(const SessionTarget& target, const ProviderRecord& record, const MessageId& message,
                              std::string_view position, const StreamMemo& memo)
{
    // The stream tells whose speech it is, without saying which message. Another turn, kind, role
    // or parent tool makes another stream, and so ends the item being continued.
    const Digest stream = itemDigest({asText(target.bytes()), orEmpty(record.turnId), nameOf(record.kind),
                                      roleText(record), orEmpty(record.parentToolId)});
    if (record.messageId)
        return {stream, itemId({asText(stream), *record.messageId, position})};
    // A piece without a message id also continues an item that an earlier piece began with one,
    // since the memo holds the last link of either sort.
    if (memo.link && memo.link->stream == stream)
        return *memo.link;
    return {stream, itemId({asText(stream), asText(message.bytes()), position})};
}

} // namespace

ItemId conversationItemId(const SessionTarget& target, const ProviderRecord& record, const MessageId& message,
                          std::uint64_t position, StreamMemo& memo)
{
    using enum ProviderRecordKind;
    // The block index wins over the position when there is one. The array has to outlive
    // `placeText`, which only points to it.
    std::array<Byte, 8> place;
    storeBigEndian<std::uint64_t>(place.data(), record.blockIndex.value_or(position));
    const std::string_view placeText = asText(place);

    if (isSpeech(record.kind) && !record.contentId && !record.toolId && record.mode == RecordMode::Delta) {
        memo.link = streamedItem(target, record, message, placeText, memo);
        return memo.link->item;
    }
    // Whatever is not a streamed piece ends the stream, so this has to happen before any of the
    // returns below.
    memo.link.reset();

    const std::string_view session = asText(target.bytes());
    const std::string_view turn = orEmpty(record.turnId);
    if (isSpeech(record.kind) && record.contentId)
        return itemId({session, turn, nameOf(record.provider), nameOf(record.kind), roleText(record),
                       orEmpty(record.parentToolId), *record.contentId});
    // Comes before the rule for tool ids: a question or approval that also names a tool still gets
    // the id of its request.
    if (record.kind == Question || record.kind == Approval)
        return requestItemId(target, record);
    // A result gets an item apart from its call; other kinds with the same tool id share the
    // call's item.
    if (record.toolId)
        return toolItemId(target, record, record.kind == ToolResult ? "result" : "tool");
    if (record.kind == Turn && record.name == turnStateName)
        return itemId({session, turn, turnStateName});
    if (record.kind == Session || record.kind == Turn)
        return itemId({session, turn, nameOf(record.kind)});
    const std::string_view source =
        record.eventId ? *record.eventId : record.messageId.value_or(asText(message.bytes()));
    return itemId({session, turn, nameOf(record.kind), source, placeText});
}

ItemId toolCallItemId(const SessionTarget& target, const ProviderRecord& record)
{
    return toolItemId(target, record, "tool");
}

ItemId requestItemId(const SessionTarget& target, const ProviderRecord& record)
{
    return itemId({asText(target.bytes()), orEmpty(record.turnId), "request", orEmpty(record.requestId)});
}

Digest lengthPrefixedDigest(Parts parts)
{
    return finishParts(Sha256(), parts);
}

std::string codexItemKey(const SessionId& session, const IncarnationId& incarnation, const ProviderRecord& record,
                         std::string_view turn)
{
    Sha256 hash;
    // These strings have to be held in variables, because the loop only sees views of them.
    const std::string sessionText = session.text();
    const std::string incarnationText = incarnation.text();
    for (const std::string_view part : {std::string_view(sessionText), std::string_view(incarnationText),
                                        record.turnId.value_or(turn), nameOf(record.kind), orEmpty(record.toolId),
                                        orEmpty(record.nativeThread), orEmpty(record.nativeTurn)}) {
        hash.add(part);
        // The length is given because a view made from the literal alone would end at the zero
        // byte and be empty.
        hash.add(std::string_view("\0", 1));
    }
    return "codex-item/v1/" + hexText(hash.finish());
}

} // namespace korvo::core
