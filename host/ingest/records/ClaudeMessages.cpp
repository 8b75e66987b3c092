/*
 * Ties each answer of the assistant to a stored message, and each whole block with an event id to
 * a stored delivery, and refuses what contradicts those rows. bindClaudeMessage first asks whether
 * the line was delivered before, then binds the message to its turn, and keeps the delivery last.
 * That order is needed because wasDelivered computes the digests that keepDelivery stores. Every
 * row belongs to one session and incarnation, and new rows are added only while there is room.
 */
#include "base/Hash.h"
#include "host/ingest/records/RecordPass.h"
#include "host/ingest/requests/RecordDigests.h"
#include "host/provider/claude/ContentDigest.h"

// Claude Code streams a message and then says it whole, and may say it again after a restart. Each message is bound to
// its turn and each whole block to its message, so that what comes twice shows once, and nothing rewrites what people
// have read.
namespace korvo::host {
namespace {

// Both limits are exclusive: at a count of 1,999,999 a session may add one more row, at 2,000,000
// none.
constexpr std::int64_t mostOfSession = 2'000'000;
constexpr std::int64_t mostOfHost = 8'000'000;

// A count that has no row yet reads as 0, so this always yields exactly one row, and getting none
// means that the storage is corrupt.
constexpr Sql selectCounts =
    "SELECT COALESCE((SELECT count FROM provider_authority_counts WHERE kind='claude' AND session=?1 AND "
    "incarnation=?2),0),COALESCE((SELECT count FROM provider_authority_totals WHERE kind='claude'),0)";
constexpr Sql selectCompletion =
    "SELECT message,digest,block,content FROM claude_completions WHERE session=? AND incarnation=? AND delivery=?";
constexpr Sql insertCompletion =
    "INSERT INTO claude_completions(session,incarnation,delivery,message,digest,block,content) VALUES(?,?,?,?,?,?,?)";
constexpr Sql selectMessage =
    "SELECT turn,streamed FROM claude_messages WHERE session=? AND incarnation=? AND message=?";
constexpr Sql insertMessage =
    "INSERT INTO claude_messages(session,incarnation,message,turn,streamed) VALUES(?,?,?,?,?)";

// Asked before each insert but not for rows that are known already, so a full store still
// recognises what it holds.
Outcome checkClaudeAuthorityCapacity(RecordPass& pass)
{
    auto counts = TRY(pass.store.prepare(selectCounts, pass.session, pass.incarnation));
    if (!TRY(counts.step()))
        return Error::CorruptStorage;
    const bool hasRoom = counts.columnInteger(0) < mostOfSession && counts.columnInteger(1) < mostOfHost;
    return hasRoom ? Outcome() : Error::ProviderIdentityLimit;
}

bool isAnswer(const ProviderRecord& record)
{
    return protocolOf(record.provider).repeatsMessages && record.role == MessageRole::Assistant &&
           (record.kind == ProviderRecordKind::Message || record.kind == ProviderRecordKind::Reasoning);
}

// One block of a message, as this line brings it.
class Block {
public:
    // Reads blockIndex and messageId without a check, so the caller must have made sure of both.
    // The record is kept by reference and has to outlive the block. The parent tool is part of the
    // digest, which keeps a sub-agent's message apart from one of the main agent with the same id.
    Block(RecordPass& pass, const ProviderRecord& record)
        : pass_(pass), record_(record), index_(*record.blockIndex),
          message_(claude::messageDigest(record.sessionId, record.parentToolId.value_or(""), *record.messageId))
    {
    }

    Outcome bindMessage()
    {
        const std::string_view turn = pass_.turnOf(record_);
        const bool streamed = record_.contentId.has_value();
        {
            // The inner scope ends the select before anything is inserted.
            auto known = TRY(pass_.store.prepare(selectMessage, pass_.session, pass_.incarnation, message_));
            if (TRY(known.step())) {
                // The first record decides whether a message is streamed; one that comes the other
                // way later is refused, even in the same turn.
                if ((known.columnInteger(1) == 1) != streamed)
                    return Error::UnboundProviderContent;
                return known.columnText(0) == turn ? Outcome() : Error::ProviderContentConflict;
            }
        }
        TRY(checkClaudeAuthorityCapacity(pass_));
        TRY(pass_.store.execute(insertMessage, pass_.session, pass_.incarnation, message_, turn, streamed));
        return {};
    }

    // Whether the same line has brought it before.
    Result<bool> wasDelivered()
    {
        // Without a content id the block's index is part of the key, so one event can deliver
        // several blocks. With one the index is left out and compared below instead, so that
        // another index under the same event is a conflict and not a new delivery.
        delivery_ = claude::deliveryDigest(*record_.eventId, record_.contentId ? 0 : index_);
        completion_ = TRY(claudeCompletionDigest(record_));
        auto known = TRY(pass_.store.prepare(selectCompletion, pass_.session, pass_.incarnation, delivery_));
        if (!TRY(known.step()))
            return false;
        const bool isSame = std::ranges::equal(known.columnBlob(0), message_) &&
                            std::ranges::equal(known.columnBlob(1), completion_) &&
                            (!record_.contentId ||
                             (known.columnInteger(2) == index_ && known.columnText(3) == *record_.contentId));
        return isSame ? Result<bool>(true) : Error::ProviderContentConflict;
    }

    // Needs wasDelivered to have run and returned false, since it fills in delivery_ and
    // completion_.
    Outcome keepDelivery()
    {
        TRY(checkClaudeAuthorityCapacity(pass_));
        // The content may be a view into this key, which therefore has to live until the insert is
        // done.
        const auto key = claude::contentKey(*record_.messageId, index_);
        const std::string_view content = record_.contentId.value_or(std::string_view(key.data(), key.size()));
        TRY(pass_.store.execute(insertCompletion, pass_.session, pass_.incarnation, delivery_, message_, completion_,
                                index_, content));
        return {};
    }

private:
    RecordPass& pass_;
    const ProviderRecord& record_;
    std::uint32_t index_;
    std::array<Byte, 32> message_;
    std::array<Byte, 32> delivery_{};
    RecordDigest completion_{};
};

} // namespace

Result<Next> bindClaudeMessage(RecordPass& pass, ProviderRecord& record)
{
    if (!isAnswer(record))
        return Next::Continue;
    if (!record.messageId || !record.blockIndex)
        return Error::MissingProviderIdentity;
    if (pass.turnOf(record).empty())
        return Error::NoActiveTurn;
    Block block(pass, record);
    // A known delivery is left out before its turn is looked at, so an old line that comes again
    // in a later turn is dropped and isn't a conflict.
    const bool isWhole = record.mode == RecordMode::Complete;
    if (isWhole && record.eventId && TRY(block.wasDelivered()))
        return Next::LeaveOut;
    TRY(block.bindMessage());
    // A delta is bound to its message only. A whole block with a content id but no event id is
    // refused, as its repetition couldn't be recognised.
    if (isWhole && record.eventId)
        TRY(block.keepDelivery());
    else if (isWhole && record.contentId)
        return Error::MissingProviderIdentity;
    return Next::Continue;
}

} // namespace korvo::host
