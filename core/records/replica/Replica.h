#pragma once

#include "core/records/replica/CursorTable.h"

namespace korvo::core {

// Checks that a copy of many sessions stays an exact continuation of their hosts' event streams. Batches are taken in
// two steps: `prepare` and `extend` move the cursors of a plan, the caller stores the events, and `commit` makes the
// plan the truth. So a crash or a failed write never leaves the cursors ahead of what was stored.
class Replica {
public:
    // Names the open plan. Each extension renews it, so that a plan can't be committed without having seen its end.
    struct Token {
        std::uint64_t owner = 0;
        std::uint64_t id = 0;
    };

    explicit Replica(std::uint64_t instance) : instance_(instance) {}

    // While a plan is open these answer `Busy`.
    Outcome bind(const SessionTarget& target, std::uint64_t cursor);
    Outcome unbind(const SessionTarget& target);

    // Each gives the mask of the batch's events that were new. A refused batch leaves plan and token as they were.
    Result<std::uint32_t> prepare(const HostId& source, Bytes batch, Token& token, CursorTable::Work& work);
    Result<std::uint32_t> extend(const HostId& source, Bytes batch, Token& token, CursorTable::Work& work);

    Result<std::uint64_t> cursor(const SessionTarget& target) const { return committed_.cursor(target); }
    Result<std::uint64_t> plannedCursor(const SessionTarget& target, const Token& token) const;

    // `StalePlan` unless the token is that of the open plan.
    Outcome commit(const Token& token);
    Outcome discard(const Token& token);

private:
    Outcome checkToken(const Token& token) const;
    Result<std::uint32_t> plan(const CursorTable& from, const HostId& source, Bytes batch, CursorTable::Work& work);
    void closePlan();

    std::uint64_t instance_;
    CursorTable committed_;
    CursorTable planned_;
    std::uint64_t pending_ = 0;        // the open plan's token id; 0: none is open
    std::uint64_t nextOperation_ = 1; // token ids come from here, so none is ever used twice
};

} // namespace korvo::core
