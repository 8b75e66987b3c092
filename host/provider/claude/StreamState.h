#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "host/provider/InlineText.h"
#include "host/provider/claude/Words.h"

// What the translation of Claude Code's stream remembers from line to line. A plain value: a line is translated on a
// copy, and a failed one leaves the state as it was. It is stored with the session, so that a daemon that starts anew
// goes on in the middle of a sentence.
namespace korvo::host::claude {

enum class StreamPhase : std::uint8_t { Idle, Message, Block };

constexpr auto names(Enumeration<StreamPhase>)
{
    using enum StreamPhase;
    return enumeration<StreamPhase>({{"idle", Idle}, {"message", Message}, {"block", Block}});
}

// The content block that is being streamed.
struct StreamBlock {
    BlockType kind = BlockType::Text;
    ProviderRecordKind recordKind = ProviderRecordKind::Message;
    std::uint32_t index = 0;
    std::array<char, 64> key{}; // the `content_id` that holds its pieces together
    InlineText<256> tool;
    InlineText<256> name;
    bool serverSide = false;
    bool completed = false;       // its whole "assistant" line has come
    bool needsCompletion = false; // it has content

    friend bool operator==(const StreamBlock&, const StreamBlock&) = default;
};

struct StreamState {
    StreamPhase phase = StreamPhase::Idle;
    bool answerSeen = false;                     // the main agent has said something in this turn
    std::optional<ProviderNotice> failureNotice; // the last limit that it met
    InlineText<256> message;
    std::uint32_t nextIndex = 0;
    StreamBlock block;
    // New releases write a status of their own for each piece of thinking; one record a run tells enough. Not stored:
    // another one after a restart does no harm.
    bool toldUnmapped = false;

    void endMessage()
    {
        phase = StreamPhase::Idle;
        message = {};
        nextIndex = 0;
        block = {};
    }
    void endTurn() { *this = {.toldUnmapped = toldUnmapped}; }

    friend bool operator==(const StreamState&, const StreamState&) = default;
};

} // namespace korvo::host::claude
