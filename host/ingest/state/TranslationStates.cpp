/*
 * Writes the state of whichever translator a session uses as JSON, and reads it back. The text is
 * an object with a single key for the agent, which decides the type on the way back. Claude's
 * stream is converted here, Codex and OpenCode have converters of their own, and ACP keeps
 * nothing, so its object is empty. Reading takes looser forms than writing produces, but what
 * doesn't fit ends in `CorruptStorage`.
 */
#include "host/ingest/state/TranslationStates.h"

#include "host/ingest/state/CodexStates.h"
#include "host/ingest/state/OpenCodeStates.h"

namespace korvo::host {
namespace {

// In bytes; a text of just this length still passes.
constexpr std::size_t longestState = 1'114'112;

struct StoredBlock {
    claude::BlockType kind = claude::BlockType::Text;
    ProviderRecordKind recordKind = ProviderRecordKind::Message;
    std::uint32_t index = 0;
    StoredBytes<64> key;
    StoredText<256> tool;
    StoredText<256> name;
    bool serverSide = false;
    bool completed = false;
    bool needsCompletion = false;
};

constexpr auto members(Record<StoredBlock>)
{
    using B = StoredBlock;
    // recordKind goes by the key event_kind, so the key can't be worked out from the field's name.
    return record(optional("kind", &B::kind), optional("event_kind", &B::recordKind), optional("index", &B::index),
                  optional("key", &B::key), optional("tool", &B::tool), optional("name", &B::name),
                  optional("server_side", &B::serverSide), optional("completed", &B::completed),
                  optional("needs_completion", &B::needsCompletion));
}

struct StoredStream {
    claude::StreamPhase phase = claude::StreamPhase::Idle;
    bool answerSeen = false;
    std::optional<ProviderNotice> failureNotice;
    StoredText<256> message;
    std::uint32_t nextIndex = 0;
    StoredBlock block;
};

constexpr auto members(Record<StoredStream>)
{
    using S = StoredStream;
    return record(optional("phase", &S::phase), optional("answer_seen", &S::answerSeen),
                  optional("failure_notice", &S::failureNotice), optional("message", &S::message),
                  optional("next_index", &S::nextIndex), optional("block", &S::block));
}

// streamState is its mirror: a field added to one must go into the other and into `members`, or it
// comes back as its default.
StoredStream storedForm(const claude::StreamState& state)
{
    const claude::StreamBlock& block = state.block;
    return {.phase = state.phase,
            .answerSeen = state.answerSeen,
            .failureNotice = state.failureNotice,
            .message = StoredText<256>(state.message),
            .nextIndex = state.nextIndex,
            .block = {.kind = block.kind,
                      .recordKind = block.recordKind,
                      .index = block.index,
                      .key = {block.key},
                      .tool = StoredText<256>(block.tool),
                      .name = StoredText<256>(block.name),
                      .serverSide = block.serverSide,
                      .completed = block.completed,
                      .needsCompletion = block.needsCompletion}};
}

// Needs no Result: text() cuts a stored length beyond the capacity, and the other values were
// settled when the text was parsed.
claude::StreamState streamState(const StoredStream& stored)
{
    const StoredBlock& block = stored.block;
    return {.phase = stored.phase,
            .answerSeen = stored.answerSeen,
            .failureNotice = stored.failureNotice,
            .message = stored.message.text(),
            .nextIndex = stored.nextIndex,
            .block = {.kind = block.kind,
                      .recordKind = block.recordKind,
                      .index = block.index,
                      .key = block.key.bytes,
                      .tool = block.tool.text(),
                      .name = block.name.text(),
                      .serverSide = block.serverSide,
                      .completed = block.completed,
                      .needsCompletion = block.needsCompletion}};
}

// Without members it's written as {}, and an object with a key in it, such as {"a":1}, is refused.
struct Nothing {};

constexpr auto members(Record<Nothing>)
{
    return record();
}

// Exactly one of them is there and says whose state it is.
struct StoredState {
    std::optional<StoredStream> claude;
    std::optional<Nothing> acp;
    std::optional<StoredCodex> codex;
    std::optional<StoredOpenCode> openCode;
};

constexpr auto members(Record<StoredState>)
{
    // omittedWhenAbsent keeps the other agents' keys out of the text, although
    // encodeTranslationState asks for null where a value is absent.
    return record(optional("claude", &StoredState::claude, omittedWhenAbsent),
                  optional("acp", &StoredState::acp, omittedWhenAbsent),
                  optional("codex", &StoredState::codex, omittedWhenAbsent),
                  optional("opencode", &StoredState::openCode, omittedWhenAbsent));
}

} // namespace

SecretBytes encodeTranslationState(const TranslationState& state)
{
    StoredState stored;
    // The last branch takes whatever is left over, which is AcpState. A further alternative of
    // TranslationState would be stored as acp too, without a word from the compiler, so it needs a
    // branch here.
    if (const auto* stream = std::get_if<claude::StreamState>(&state))
        stored.claude = storedForm(*stream);
    else if (const auto* codex = std::get_if<codex::State>(&state))
        stored.codex = storedForm(*codex);
    else if (const auto* openCode = std::get_if<opencode::State>(&state))
        stored.openCode = storedForm(*openCode);
    else
        stored.acp = Nothing();
    std::string text = json::toText(stored, {.nullWhenAbsent = true}).value();
    SecretBytes encoded(asBytes(text));
    // Wiped only after `encoded` has been made from it, so that the plain text doesn't linger in
    // freed memory.
    wipe({reinterpret_cast<Byte*>(text.data()), text.size()});
    return encoded;
}

Result<TranslationState> decodeTranslationState(std::string_view text)
{
    Arena arena;
    // Enumerations may also come as numbers, numbers as text and bytes as text:
    // {"phase":2,"next_index":"7"} reads as the phase Block and the index 7.
    const auto stored =
        json::read<StoredState>(text, arena,
                                {.accept = Accept::EnumerationNumbers | Accept::NumbersAsText | Accept::BytesAsText});
    // `!stored` must stand before the reads through `stored`. The sum counts the agents that are
    // there: {} gives 0, {"acp":{},"claude":{}} gives 2, and both are refused.
    if (text.size() > longestState || !stored ||
        stored->claude.has_value() + stored->acp.has_value() + stored->codex.has_value() +
                stored->openCode.has_value() != 1)
        return Error::CorruptStorage;
    if (stored->claude)
        return streamState(*stored->claude);
    if (stored->codex)
        return TRY(codexState(*stored->codex));
    if (stored->openCode)
        return TRY(openCodeState(*stored->openCode));
    // The sum was 1 and the three others are absent, so this is acp.
    return AcpState();
}

} // namespace korvo::host
