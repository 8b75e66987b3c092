#pragma once

#include "core/records/history/HistoryCursor.h"
#include "core/records/history/HistorySink.h"

namespace korvo::core {

// Takes a session's records one by one: finds the item that each belongs to in the caller's database, and stores it
// anew. The database finds items by their id only, so the tools that a turn leaves open can't be looked up when it ends:
// hosts write an end of unknown outcome for each of them before that of the turn.
class HistoryStep final : public RecordTaker {
public:
    HistoryStep(const SessionTarget& target, HistoryCursor& cursor, HistorySink& sink)
        : target_(target), cursor_(cursor), sink_(sink)
    {
    }

    // `InvalidStoredItem`, `ToolOutcomeConflict`, or what the sink refuses.
    Outcome take(const ProviderRecord& record, Arena& arena) override;

private:
    using Stored = HistorySink::Stored;

    Result<std::optional<Stored>> findRequest(const ProviderRecord& record, Arena& arena) const;
    Outcome endToolCall(const ProviderRecord& result, Arena& arena) const;
    Outcome checkPlace(const std::optional<Stored>& stored) const;
    HistoryPosition here() const { return {cursor_.stream.cursor, cursor_.stream.messageRecords}; }

    const SessionTarget& target_;
    HistoryCursor& cursor_;
    HistorySink& sink_;
};

} // namespace korvo::core
