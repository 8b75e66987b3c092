/*
 * Follows the session's own turn from the host's prompt to its end and writes a record at each
 * change. beginOwnTurn makes it Pending, turn/started Active and turn/completed Ended; bindOwnTurn
 * brings the id from the prompt's answer, before or after the start. Ended turns are kept with the
 * digests of their first and last lines, which tells a repeated line from a contradicting one.
 * Items are placed by the same state or, once their turn is over, by the context's record of
 * turns.
 */
#include "host/provider/codex/Turns.h"

#include "base/Text.h"

namespace korvo::host::codex {
namespace {

Result<ShortId> shortId(std::string_view id)
{
    // Counts bytes, not characters: an id of 64 passes, one of 65 fails.
    if (id.size() > 64 || !isUtf8(id))
        return Error::InvalidIdentifier;
    return ShortId(id);
}

const EndedTurn* findEnded(const OwnTurn& own, std::string_view turn)
{
    const auto isIt = [&](const EndedTurn& ended) { return ended.turn.view() == turn; };
    const auto found = std::ranges::find_if(own.ended, isIt);
    return found == own.ended.end() ? nullptr : &*found;
}

// False when it was told before.
Result<bool> start(OwnTurn& own, std::string_view turn, const LineDigest& digest)
{
    const EndedTurn* const ended = findEnded(own, turn);
    const bool isRunning = own.running() == turn;
    // The same turn may be told twice if the lines are the same. Another digest under the same id
    // is a contradiction, whether the turn runs or has ended.
    if (ended || isRunning)
        return (ended ? ended->started : own.started) == digest ? Result<bool>(false) : Error::ProviderTurnMismatch;
    if (own.stage == TurnStage::Active)
        return Error::ProviderTurnMismatch;
    if (own.stage != TurnStage::Pending)
        return Error::NoActiveTurn;
    // The id is known here if the prompt's answer came first, and must then agree. If it's still
    // empty, this line sets it.
    if (!own.turn.view().empty() && own.turn.view() != turn)
        return Error::ProviderTurnMismatch;
    // Fails before anything is changed, so a bad id leaves the turn Pending.
    own.turn = TRY(shortId(turn));
    own.started = digest;
    own.stage = TurnStage::Active;
    return true;
}

Result<bool> complete(OwnTurn& own, std::string_view turn, const LineDigest& digest)
{
    // Looked up first, as this is what lets a repeated end pass: the turn is in this list once it
    // has completed.
    if (const EndedTurn* const ended = findEnded(own, turn))
        return ended->completed == digest ? Result<bool>(false) : Error::ProviderTurnMismatch;
    if (own.running() != turn)
        return Error::ProviderTurnMismatch;
    // Has to happen while `own` still holds this turn's id and start; the next prompt clears both.
    remember(own.ended, OwnTurn::mostEnded, {own.turn, own.started, digest});
    own.stage = TurnStage::Ended;
    return true;
}

struct ErrorKind {
    std::string_view word;
    ProviderLimitReason reason;
};

constexpr ErrorKind errorKinds[]{
    {"contextWindowExceeded", ProviderLimitReason::ContextLimit},
    {"sessionBudgetExceeded", ProviderLimitReason::BudgetLimit},
    {"usageLimitExceeded", ProviderLimitReason::UsageLimit},
    {"rateLimitExceeded", ProviderLimitReason::RateLimit},
    {"flexUnavailable", ProviderLimitReason::ModelCapacity},
    {"serverOverloaded", ProviderLimitReason::ModelCapacity},
    {"unauthorized", ProviderLimitReason::Authentication},
};

} // namespace

Outcome beginOwnTurn(State& state, std::string_view command)
{
    OwnTurn& own = state.own;
    const bool isOpen = own.stage == TurnStage::Pending || own.stage == TurnStage::Active;
    // The same command may be begun again while its turn is open, without being counted as another
    // prompt.
    if (own.command.view() == command)
        return isOpen ? Outcome() : Error::CommandAlreadyFinished;
    // Only an Active turn stands in the way. One still Pending is replaced by the new command.
    if (own.stage == TurnStage::Active)
        return Error::TurnInProgress;
    own.command = TRY(shortId(command));
    // Otherwise the new turn's id would be compared with the former one's and refused.
    own.turn = {};
    own.started = {};
    own.stage = TurnStage::Pending;
    ++state.prompts;
    return {};
}

Outcome bindOwnTurn(OwnTurn& own, std::string_view command, std::string_view turn)
{
    // An answer to an earlier prompt says nothing about the present turn.
    if (own.command.view() != command)
        return {};
    const bool isPending = own.stage == TurnStage::Pending;
    // A new prompt can't be given the id of an ended turn, nor one other than turn/started has
    // told. The same id passes, even when the answer comes after the end.
    if ((isPending && findEnded(own, turn)) || (!own.turn.view().empty() && own.turn.view() != turn))
        return Error::ProviderTurnMismatch;
    if (isPending)
        own.turn = TRY(shortId(turn));
    return {};
}

Outcome placeInTurn(const Line& line, ProviderRecord& record)
{
    const std::string_view turn = TRY(requiredIdentifier(line.params, "turnId"));
    if (line.state.own.running() == turn) {
        // Copied, so that the record doesn't lean on state that the next prompt overwrites.
        record.turnId = TRY(line.arena.copy(line.state.own.command.view()));
        return {};
    }
    const auto known = line.context.turns ? TRY(line.context.turns->find(turn, line.arena)) : std::nullopt;
    // Not the present turn, so it must be one that is known to be over. Without `context.turns`
    // nothing is known, and the line is refused.
    if (!known || !known->completed)
        return Error::ProviderTurnMismatch;
    record.turnId = known->owner;
    record.scope = ProviderRecordScope::Historical;
    return {};
}

Outcome readOwnTurn(const Line& line)
{
    const json::Value turn = TRY(requiredObject(line.params, "turn"));
    const std::string_view id = TRY(requiredIdentifier(turn, "id"));
    // Checks status against method before any state is touched.
    const auto end = TRY(readTurnEnd(line, turn));
    const LineDigest digest = line.digest();
    OwnTurn& own = line.state.own;
    const auto known = line.context.turns ? TRY(line.context.turns->find(id, line.arena)) : std::nullopt;
    // Must come before start and complete, which would take a turn of another command for a
    // mismatch.
    if (known && known->owner != own.command.view())
        return {}; // one of long ago
    // False means a repeated line, which gets no second record.
    if (!TRY(end ? complete(own, id, digest) : start(own, id, digest)))
        return {};

    ProviderRecord record = line.record(ProviderRecordKind::Turn);
    record.turnId = TRY(line.arena.copy(own.command.view()));
    record.eventId = id;
    record.lifecycleDigest = digest;
    record.name = line.method;
    record.phase = end.value_or(TurnPhase::Working);
    if (const json::Value* const error = optionalMember(turn, "error")) {
        record.text = TRY(optionalString(*error, "message"));
        record.data = wholeLine(*error);
        if (end == TurnPhase::Failed)
            record.notice = readErrorNotice(*error, NoticeRecovery::Stopped);
    }
    return line.records.add(record);
}

Result<std::optional<TurnPhase>> readTurnEnd(const Line& line, const json::Value& turn)
{
    const std::string_view status = TRY(requiredStringMember(turn, "status"));
    std::optional<TurnPhase> end;
    if (status == "completed")
        end = TurnPhase::Finished;
    else if (status == "failed")
        end = TurnPhase::Failed;
    else if (status == "interrupted")
        end = TurnPhase::Interrupted;
    else if (status != "inProgress")
        return Error::UnsupportedProviderVariant;
    // Only turn/completed may bring an end, and it must: "inProgress" is refused there, and
    // "completed" is refused in turn/started.
    return end.has_value() == (line.method == "turn/completed") ? Result<std::optional<TurnPhase>>(end)
                                                                : Error::InvalidProviderMessage;
}

ProviderNotice readErrorNotice(const json::Value& error, NoticeRecovery recovery)
{
    // A missing or unlisted word isn't a failure; it becomes `ProviderError`.
    const auto* const kind = std::ranges::find(errorKinds, textIn(error, "codexErrorInfo"), &ErrorKind::word);
    return {.reason = kind == std::end(errorKinds) ? ProviderLimitReason::ProviderError : kind->reason,
            .recovery = recovery};
}

} // namespace korvo::host::codex
