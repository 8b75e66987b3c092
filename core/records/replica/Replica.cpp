/*
 * Carries a plan from its first batch to its end. `prepare` starts from the committed cursors and
 * `extend` from the planned ones; both go through `plan`, which draws a new token id for each
 * accepted batch. `commit` copies the planned table over the committed one, `discard` drops it,
 * and after either the token is stale.
 */
#include "core/records/replica/Replica.h"

namespace korvo::core {

Outcome Replica::bind(const SessionTarget& target, std::uint64_t cursor)
{
    if (pending_)
        return Error::Busy;
    TRY(committed_.bind(target, cursor));
    ++nextOperation_;
    return {};
}

Outcome Replica::unbind(const SessionTarget& target)
{
    if (pending_)
        return Error::Busy;
    TRY(committed_.unbind(target));
    ++nextOperation_;
    return {};
}

Result<std::uint32_t> Replica::prepare(const HostId& source, Bytes batch, Token& token, CursorTable::Work& work)
{
    if (pending_)
        return Error::Busy;
    const std::uint32_t applied = TRY(plan(committed_, source, batch, work));
    token = {instance_, pending_};
    return applied;
}

Result<std::uint32_t> Replica::extend(const HostId& source, Bytes batch, Token& token, CursorTable::Work& work)
{
    TRY(checkToken(token));
    const std::uint32_t applied = TRY(plan(planned_, source, batch, work));
    token.id = pending_;
    return applied;
}

Result<std::uint32_t> Replica::plan(const CursorTable& from, const HostId& source, Bytes batch, CursorTable::Work& work)
{
    if (batch.size() > maximumBatchSize)
        return Error::BatchLimit;
    if (!batch.data() && !batch.empty())
        return Error::InvalidArgument;
    std::array<SessionEvent, maximumBatchEvents> room;
    const auto events = TRY(readEventBatch(batch, room));
    // Cleared only once the batch could be read, so an earlier refusal leaves the caller's counts
    // untouched.
    work = {};
    // Moved on a copy, because `apply` may fail halfway and `from` may be `planned_` itself.
    CursorTable moved = from;
    const std::uint32_t applied = TRY(moved.apply(source, events, work));
    planned_ = moved;
    pending_ = nextOperation_++;
    return applied;
}

Result<std::uint64_t> Replica::plannedCursor(const SessionTarget& target, const Token& token) const
{
    TRY(checkToken(token));
    return planned_.cursor(target);
}

Outcome Replica::commit(const Token& token)
{
    TRY(checkToken(token));
    committed_ = planned_;
    closePlan();
    return {};
}

Outcome Replica::discard(const Token& token)
{
    TRY(checkToken(token));
    closePlan();
    return {};
}

Outcome Replica::checkToken(const Token& token) const
{
    // With no plan open `pending_` is 0, which an empty token would match without the test for 0.
    if (token.owner != instance_ || token.id == 0 || token.id != pending_)
        return Error::StalePlan;
    return {};
}

void Replica::closePlan()
{
    planned_ = {};
    pending_ = 0;
}

} // namespace korvo::core
