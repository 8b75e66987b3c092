#pragma once

#include "base/Hash.h"
#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

// Which conversation item a record creates or updates. Host and client work it out each for itself, and the ids have to
// agree bit for bit: the host's search index leads to what the client shows.
namespace korvo::core {

using ItemId = Identifier<struct ItemTag, 32>;
using Digest = std::array<Byte, 32>;

// Holds a streamed message together when its pieces carry no identifier of their own: the last one's stream and item.
// It is kept from record to record, over batches and restarts, for as long as the session's incarnation lives.
struct StreamMemo {
    struct Link {
        Digest stream;
        ItemId item;
        friend bool operator==(const Link&, const Link&) = default;
    };
    std::optional<Link> link;
    friend bool operator==(const StreamMemo&, const StreamMemo&) = default;
};

// The name of the records that tell a turn's phase. Those of one turn make one item.
inline constexpr std::string_view turnStateName = "korvo-turn-state";

// `message` is the id of the event that brought the record, `position` counts the records that came under it. Every
// record of a session has to go through here once and in order, also those whose id nobody needs.
ItemId conversationItemId(const SessionTarget& target, const ProviderRecord& record, const MessageId& message,
                          std::uint64_t position, StreamMemo& memo);

// The id of the item of the tool call that a record with a tool id belongs to.
ItemId toolCallItemId(const SessionTarget& target, const ProviderRecord& record);

// The id of the question or approval with this record's turn and request.
ItemId requestItemId(const SessionTarget& target, const ProviderRecord& record);

// SHA-256 over the parts, each behind its length as 8 bytes big-endian.
Digest lengthPrefixedDigest(std::initializer_list<std::string_view> parts);

// The key of a file edit or command of Codex: "codex-item/v1/" and 64 hexadecimal digits. `turn` stands in when the
// record names none.
std::string codexItemKey(const SessionId& session, const IncarnationId& incarnation, const ProviderRecord& record,
                         std::string_view turn);

} // namespace korvo::core
