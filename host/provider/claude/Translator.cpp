/*
 * Turns one parsed line into records and keeps in the state what later lines need. Stream events
 * go straight to their reader; the records of other lines pass one by one through a
 * LineTranslator, which may join them to a streamed block, change them or drop them before they
 * reach the caller's list. A notice of a limit or failure is held in the state until it can
 * explain a failed turn or a better sign clears it. screenLine then judges by a line's records
 * whether it was understood, and if not, whether it may pass.
 */
#include "host/provider/claude/Translator.h"

#include "base/Text.h"
#include "host/provider/LineHead.h"
#include "host/provider/Members.h"
#include "host/provider/Notices.h"
#include "host/provider/RequestWords.h"
#include "host/provider/claude/ContentBlock.h"
#include "host/provider/claude/ContentDigest.h"
#include "host/provider/claude/Lines.h"
#include "host/provider/claude/Stream.h"

namespace korvo::host::claude {
namespace {

bool isMainAgent(const ProviderRecord& record)
{
    return !record.parentToolId;
}

// Whether the one record of an "assistant" line is the block that is being streamed.
bool completesBlock(const json::Value& line, const ProviderRecord& record, const StreamState& state)
{
    const json::Value* const message = line.find("message");
    const json::Value* const content = message ? message->find("content") : nullptr;
    // A message with several blocks can't be matched to the one being streamed, and a block that
    // is already completed isn't joined twice.
    if (state.phase != StreamPhase::Block || state.block.completed || !content || content->elements().size() != 1)
        return false;
    const StreamBlock& block = state.block;
    // Missing tool ids and names count as empty, so a block without a tool matches a record
    // without one.
    return record.messageId == state.message.view() && readBlockType(content->elements().front()) == block.kind &&
           record.kind == block.recordKind && record.toolId.value_or("") == block.tool.view() &&
           utf8Prefix(record.name.value_or(""), 256) == block.name.view();
}

Outcome joinToBlock(ProviderRecord& record, StreamState& state, Arena& arena)
{
    const StreamBlock& block = state.block;
    // The key lies in the state, which changes with later lines, so the record gets a copy in the
    // arena.
    record.contentId = TRY(arena.copy({block.key.data(), block.key.size()}));
    record.blockIndex = block.index;
    if (record.kind == ProviderRecordKind::Reasoning)
        record.text.reset(); // its pieces are all there
    state.block.completed = true;
    return {};
}

class LineTranslator {
public:
    LineTranslator(const json::Value& line, StreamState& state, Arena& arena, RecordList& records)
        : line_(line), state_(state), arena_(arena), records_(records)
    {
    }

    Outcome translate(std::optional<LineType> type, std::span<ProviderRecord> read)
    {
        type_ = type;
        // Must run before the records are taken: it changes the joined record in place, and it
        // clears the old failure notice, which done later would wipe out one that observeLimits
        // takes from this same line.
        if (type == LineType::Assistant)
            TRY(beginAssistant(read));
        for (ProviderRecord& record : read)
            TRY(take(record));
        return {};
    }

private:
    Outcome beginAssistant(std::span<ProviderRecord> read)
    {
        const bool failed = optionalMember(line_, "error") != nullptr;
        const bool isMain = optionalMember(line_, "parent_tool_use_id") == nullptr;
        // A failed line keeps the old notice so that observeLimits can join it with the new one. A
        // main agent's line without an error shows that the trouble is over; such a line from a
        // subagent leaves the notice alone.
        if (failed)
            state_.endMessage();
        else if (isMain)
            state_.failureNotice.reset();
        if (isMain && read.size() == 1 && completesBlock(line_, read.front(), state_))
            TRY(joinToBlock(read.front(), state_, arena_));
        // Empty text and the words of subagents don't count as an answer. addLastWords relies on
        // this to tell whether the turn's own text is still needed.
        for (const ProviderRecord& record : read)
            state_.answerSeen |= isMainAgent(record) && record.kind == ProviderRecordKind::Message &&
                                 !record.text.value_or("").empty();
        return {};
    }

    Outcome take(ProviderRecord& record)
    {
        // The first unmapped record sets the flag and goes through; later ones are dropped while
        // it is set.
        if (record.name == unmappedName && std::exchange(state_.toldUnmapped, true))
            return {};
        if (isMainAgent(record) && record.origin != RecordOrigin::Background)
            observeLimits(record);
        if (record.kind != ProviderRecordKind::Turn)
            return records_.add(record);
        if (record.phase == TurnPhase::Finished) {
            if (state_.phase != StreamPhase::Idle)
                return Error::IncompleteProviderStream;
            // The text goes out as a message ahead of the turn's own record, and is then removed
            // from the turn so that it isn't told twice.
            TRY(addLastWords(record));
            record.text.reset();
        }
        // Comes after observeLimits and addLastWords, which still read what the turn left in the
        // state.
        state_.endTurn();
        return records_.add(record);
    }

    void observeLimits(ProviderRecord& record)
    {
        auto& known = state_.failureNotice;
        if (type_ == LineType::Assistant && record.notice) {
            if (known)
                record.notice = joinNotices(*record.notice, *known);
            record.text = providerNoticeText(record.notice->reason);
            known = record.notice;
        } else if (type_ == LineType::RateLimitEvent) {
            observeRateLimit(record);
        } else if (record.kind == ProviderRecordKind::Turn && record.phase == TurnPhase::Failed && known) {
            explainFailure(record);
        }
    }

    void observeRateLimit(const ProviderRecord& record)
    {
        // Waiting replaces the held notice. A notice without waiting, or the status "allowed",
        // drops it. Otherwise it stays as it was.
        const json::Value* const info = line_.find("rate_limit_info");
        const json::Value* const status = info ? info->find("status") : nullptr;
        if (record.phase == TurnPhase::Waiting)
            state_.failureNotice = record.notice;
        else if (record.notice || (status && status->string() == "allowed"))
            state_.failureNotice.reset();
    }

    // The turn's last line often says less than what was seen before it.
    void explainFailure(ProviderRecord& turn) const
    {
        // A turn with no notice counts as ProviderError, the unknown reason. Such a turn takes on
        // the held notice unless the line has an `api_error_status`; a turn with a known reason is
        // joined with it in either case.
        ProviderNotice notice = turn.notice.value_or(ProviderNotice{.reason = ProviderLimitReason::ProviderError});
        const bool isUnknown = notice.reason == ProviderLimitReason::ProviderError;
        if (!isUnknown || !optionalMember(line_, "api_error_status"))
            turn.notice = notice = joinNotices(notice, *state_.failureNotice);
        if (!optionalMember(line_, "result"))
            turn.text = providerNoticeText(notice.reason);
    }

    // Some answers, such as those of slash commands, stand only in the line that ends the turn.
    Outcome addLastWords(const ProviderRecord& turn)
    {
        if (state_.answerSeen || turn.text.value_or("").empty())
            return {};
        // There is no message to take an id from, so the turn's event id stands in, with block 0
        // for the content key.
        ProviderRecord words{.provider = AgentKind::Claude,
                             .kind = ProviderRecordKind::Message,
                             .sessionId = turn.sessionId,
                             .eventId = turn.eventId,
                             .messageId = turn.eventId,
                             .blockIndex = 0,
                             .role = MessageRole::Assistant,
                             .text = turn.text};
        const auto key = contentKey(turn.eventId.value_or(""), 0);
        words.contentId = TRY(arena_.copy({key.data(), key.size()}));
        return records_.add(words);
    }

    const json::Value& line_;
    StreamState& state_;
    Arena& arena_;
    RecordList& records_;
    std::optional<LineType> type_;
};

bool isHarmless(const json::Value& line, std::string_view word)
{
    using enum LineHead::Field;
    return !LineHead::of(line).hasAny(RequestId | Request | Response | Result | ErrorField) &&
           !isApprovalLikeMethod(word);
}

} // namespace

Outcome translateLine(const json::Value& line, std::string_view nativeSession, StreamState& state, Arena& arena,
                      RecordList& records)
{
    const auto type = lineType(TRY(requiredStringMember(line, "type")));
    if (type == LineType::StreamEvent)
        return readStreamEvent(line, nativeSession, state, arena, records);
    RecordList read(arena);
    TRY(readLine(line, type, nativeSession, arena, read));
    return LineTranslator(line, state, arena, records).translate(type, read.records());
}

Outcome screenLine(const json::Value& line, std::string_view nativeSession, RecordList& records)
{
    // More than one record, or one that isn't a status, means that the line was understood.
    const auto told = records.records();
    if (told.size() > 1 || (told.size() == 1 && told.front().kind != ProviderRecordKind::Status))
        return {};
    const std::string_view word = TRY(requiredStringMember(line, "type"));
    const auto type = lineType(word);
    if (type == LineType::System) {
        const std::string_view subtype = TRY(requiredStringMember(line, "subtype"));
        const auto known = valueNamed<SystemSubtype>(subtype);
        // Works by the order of the enum: TaskUpdated is 6 and Status 7, so "task_updated" passes
        // at once, while "hook_started" has to be harmless.
        const bool isUnderstood = known && *known < SystemSubtype::Status;
        return isUnderstood || isHarmless(line, subtype) ? Outcome() : Error::UnqualifiedProviderStop;
    }
    if (type)
        return {};
    if (!isHarmless(line, word))
        return Error::UnqualifiedProviderStop;
    // Removes the one status that may be there, so that the unknown line is told once.
    records.clear();
    return records.add(toleratedRecord(AgentKind::Claude, nativeSession, word));
}

} // namespace korvo::host::claude
