/*
 * Turns the events of a streamed assistant message into records, one event a call.
 * `readStreamEvent` checks the line and hands its event to a short-lived `EventReader`, while
 * `StreamState` carries the phase, the message id and the open block to the next call. The phases
 * run from Idle to Message to Block, back to Message after each block and to Idle at the end, and
 * an event that doesn't fit its phase is refused. A block's start and its pieces share a content
 * id, by which they can be joined again.
 */
#include "host/provider/claude/Stream.h"

#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/claude/ContentBlock.h"
#include "host/provider/claude/ContentDigest.h"

#include <limits>

namespace korvo::host::claude {
namespace {

// How the pieces of a block come: which blocks have them, and where their text stands.
struct Piece {
    std::string_view type;
    std::string_view member;
    // Whether a piece of this type may come in such a block; a "text_delta" in a thinking block is
    // `InvalidProviderMessage`.
    bool (*fits)(BlockType block);
    // If false, the piece is checked like the others but makes no record.
    bool isShown;
};

constexpr bool isText(BlockType block)
{
    return block == BlockType::Text;
}
constexpr bool isThinking(BlockType block)
{
    return block == BlockType::Thinking;
}
constexpr bool isToolUse(BlockType block)
{
    return block == BlockType::ToolUse || block == BlockType::ServerToolUse;
}

// Thinking blocks have two rows, as their signature comes in pieces too. A new row needs a string
// member: `readDelta` reads nothing else through this table.
constexpr Piece pieces[]{
    {"text_delta", "text", isText, true},
    {"thinking_delta", "thinking", isThinking, true},
    {"input_json_delta", "partial_json", isToolUse, true},
    {"signature_delta", "signature", isThinking, false},
};

Result<std::uint32_t> readIndex(const json::Value& event)
{
    const auto index = TRY(requiredMember(event, "index")).integer();
    // The range is checked before the cast, which would otherwise turn -1 into 4294967295 and
    // 4294967296 into 0.
    if (!index || *index < 0 || *index > std::numeric_limits<std::uint32_t>::max())
        return Error::InvalidProviderField;
    return static_cast<std::uint32_t>(*index);
}

// A missing type equals none of the names and ends as `ProviderError`, like an unknown one.
ProviderLimitReason reasonOf(std::optional<std::string_view> type)
{
    if (type == "overloaded_error")
        return ProviderLimitReason::ModelCapacity;
    if (type == "rate_limit_error")
        return ProviderLimitReason::RateLimit;
    if (type == "authentication_error")
        return ProviderLimitReason::Authentication;
    return ProviderLimitReason::ProviderError;
}

// Made for a single event. It keeps references, so the event, state, arena and list must outlive
// it. A failed read may leave the state half changed: "message_delta" ends the open block before
// it looks at "usage". The caller therefore has to work on a copy.
class EventReader {
public:
    EventReader(const json::Value& event, StreamState& state, Arena& arena, RecordList& records)
        : event_(event), state_(state), arena_(arena), records_(records)
    {
    }

    Outcome read(ProviderRecord record)
    {
        // The caller's record is the base with session, event id and role; the methods below fill
        // in the rest before they add it.
        record_ = record;
        const auto type = valueNamed<StreamEvent>(TRY(requiredStringMember(event_, "type")));
        if (!type)
            return Error::UnsupportedProviderVariant;
        switch (*type) {
        case StreamEvent::MessageStart: return startMessage();
        case StreamEvent::ContentBlockStart: return startBlock();
        case StreamEvent::ContentBlockDelta: return readDelta();
        case StreamEvent::ContentBlockStop: return stopBlock();
        case StreamEvent::MessageDelta:
            TRY(endLastBlock());
            // These two have to be present, but nothing is recorded from them.
            TRY(requiredObject(event_, "delta"));
            TRY(requiredObject(event_, "usage"));
            return {};
        case StreamEvent::MessageStop:
            TRY(endLastBlock());
            state_.endMessage();
            return {};
        case StreamEvent::Ping: return {};
        case StreamEvent::Error: return readError();
        }
        return Error::UnsupportedProviderVariant;
    }

private:
    Outcome expect(StreamPhase phase) const
    {
        return state_.phase == phase ? Outcome() : Error::InvalidProviderStreamOrder;
    }

    Outcome startMessage()
    {
        TRY(expect(StreamPhase::Idle));
        const json::Value message = TRY(requiredObject(event_, "message"));
        const json::Value content = TRY(requiredMember(message, "content"));
        // The content must still be an empty array, because blocks come with events of their own.
        if (TRY(requiredStringMember(message, "role")) != "assistant" || !content.isArray() ||
            !content.elements().empty())
            return Error::InvalidProviderMessage;
        const std::string_view id = TRY(requiredIdentifier(message, "id"));
        state_.endMessage();
        // The provider is answering again, so an earlier limit no longer explains how the turn
        // ends.
        state_.failureNotice.reset();
        state_.message = InlineText<256>(id);
        state_.phase = StreamPhase::Message;
        return {};
    }

    Outcome startBlock()
    {
        TRY(expect(StreamPhase::Message));
        const std::uint32_t index = TRY(readIndex(event_));
        // Gaps are fine, going back isn't: after block 2 `nextIndex` is 3, so 5 is accepted and 2
        // refused.
        if (index < state_.nextIndex) // Claude Code streams some blocks not at all
            return Error::InvalidProviderStreamOrder;
        const json::Value content = TRY(requiredMember(event_, "content_block"));
        const BlockType type = TRY(readBlockType(content));
        // The block is opened all the same, so that its pieces and its stop find a matching index
        // and can be passed over without an error.
        if (type == BlockType::Unknown) {
            state_.block = {.kind = type, .index = index};
            state_.phase = StreamPhase::Block;
            return {};
        }
        record_ = TRY(readContentBlock(record_, content));

        // A text block that starts empty makes no record yet and needs no completion. If "Hi"
        // follows, `addPiece` sets the flag and adds the first record; if nothing follows, the
        // block leaves no trace.
        const bool isEmptyText = type == BlockType::Text && record_.text.value_or("").empty();
        StreamBlock& block = state_.block;
        block = {.kind = type,
                 .recordKind = record_.kind,
                 .index = index,
                 .key = contentKey(state_.message.view(), index),
                 .tool = InlineText<256>(record_.toolId.value_or("")),
                 .name = InlineText<256>(utf8Prefix(record_.name.value_or(""), 256)),
                 .serverSide = record_.serverSide,
                 .needsCompletion = !isEmptyText};
        state_.phase = StreamPhase::Block;
        if (isEmptyText)
            return {};
        // Not earlier: `readContentBlock` has replaced the whole record, and the place is taken
        // from the block set above.
        TRY(setPlace());
        return records_.add(record_);
    }

    // What holds the records of a block together. The state may be gone before they are.
    Outcome setPlace()
    {
        const StreamBlock& block = state_.block;
        record_.messageId = TRY(arena_.copy(state_.message.view()));
        record_.contentId = TRY(arena_.copy({block.key.data(), block.key.size()}));
        record_.blockIndex = block.index;
        return {};
    }

    Outcome expectBlock() const
    {
        TRY(expect(StreamPhase::Block));
        return TRY(readIndex(event_)) == state_.block.index ? Outcome() : Error::InvalidProviderStreamOrder;
    }

    Outcome readDelta()
    {
        TRY(expectBlock());
        if (state_.block.kind == BlockType::Unknown)
            return {};
        // The whole text is already there, and further pieces would be added to it a second time.
        if (state_.block.completed)
            return Error::InvalidProviderStreamOrder;
        const json::Value delta = TRY(requiredObject(event_, "delta"));
        const std::string_view type = TRY(requiredStringMember(delta, "type"));
        // Handled before the table, since it carries an object instead of a string. It is checked
        // and makes no record.
        if (type == "citations_delta") {
            TRY(requiredObject(delta, "citation"));
            return state_.block.kind == BlockType::Text ? Outcome() : Error::InvalidProviderMessage;
        }
        const auto* const piece = std::ranges::find(pieces, type, &Piece::type);
        if (piece == std::end(pieces))
            return Error::UnsupportedProviderVariant;
        if (!piece->fits(state_.block.kind))
            return Error::InvalidProviderMessage;
        const std::string_view text = TRY(requiredStringMember(delta, piece->member));
        // An empty piece adds nothing and doesn't mark the block as having content.
        return piece->isShown && !text.empty() ? addPiece(text) : Outcome();
    }

    Outcome addPiece(std::string_view text)
    {
        StreamBlock& block = state_.block;
        block.needsCompletion = true;
        // The event says nothing of the record's kind; it was remembered when the block started.
        record_.kind = block.recordKind;
        record_.mode = RecordMode::Delta;
        TRY(setPlace());
        record_.text = text;
        // Without these, each piece of a tool's input would look like a tool of its own.
        if (!block.tool.view().empty()) {
            record_.toolId = TRY(arena_.copy(block.tool.view()));
            record_.name = TRY(arena_.copy(block.name.view()));
            record_.serverSide = block.serverSide;
        }
        return records_.add(record_);
    }

    // A block normally has had its whole "assistant" line by now. When the connection to the provider broke it hasn't,
    // and keeps the pieces that came; an unfinished tool is closed with its turn.
    Outcome stopBlock()
    {
        TRY(expectBlock());
        return endBlock();
    }

    // A message that is broken off, by the person or by the provider, ends without a word about its open block.
    Outcome endLastBlock()
    {
        // "message_delta" and "message_stop" both come through here. If the first closes block 1,
        // the phase is Message again and the second has nothing left to close. In Idle both are
        // refused.
        return state_.phase == StreamPhase::Block ? endBlock() : expect(StreamPhase::Message);
    }

    Outcome endBlock()
    {
        // `readIndex` lets 4294967295 through, but one more would wrap `nextIndex` to 0 and allow
        // old indexes again.
        if (state_.block.index == std::numeric_limits<std::uint32_t>::max())
            return Error::ProviderEventLimit;
        state_.nextIndex = state_.block.index + 1;
        state_.block = {};
        state_.phase = StreamPhase::Message;
        return {};
    }

    // Accepted in any phase, as a provider can fail at any moment. The open message is dropped,
    // and a new one has to begin with "message_start".
    Outcome readError()
    {
        const json::Value error = TRY(requiredObject(event_, "error"));
        record_.kind = ProviderRecordKind::Status;
        // This is a status and not something the assistant said, so the role from the base record
        // has to go.
        record_.role.reset();
        record_.name = "api_error";
        record_.text = TRY(optionalString(error, "message"));
        record_.data = {error.raw()};
        record_.notice = ProviderNotice{.reason = reasonOf(TRY(optionalString(error, "type")))};
        state_.endMessage();
        // `endMessage` doesn't touch the notice, which stays until the next message or turn
        // starts.
        state_.failureNotice = record_.notice;
        return records_.add(record_);
    }

    const json::Value& event_;
    StreamState& state_;
    Arena& arena_;
    RecordList& records_;
    ProviderRecord record_;
};

} // namespace

Outcome readStreamEvent(const json::Value& line, std::string_view nativeSession, StreamState& state, Arena& arena,
                        RecordList& records)
{
    // The session is checked for sub-agents too, before their events are passed over; their "uuid"
    // and "event" aren't read at all.
    const std::string_view session = TRY(readNativeSession(line, "session_id", nativeSession, true));
    if (optionalMember(line, "parent_tool_use_id"))
        return {};
    const std::string_view id = TRY(requiredIdentifier(line, "uuid"));
    const json::Value event = TRY(requiredObject(line, "event"));
    return EventReader(event, state, arena, records)
        .read({.provider = AgentKind::Claude, .sessionId = session, .eventId = id, .role = MessageRole::Assistant});
}

} // namespace korvo::host::claude
