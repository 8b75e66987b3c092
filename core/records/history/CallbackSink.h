#pragma once

#include "core/korvo_core.h"
#include "core/records/history/HistorySink.h"

namespace korvo::core {

// A database behind the functions of the C interface. What it answers is checked like any other input.
class CallbackSink final : public HistorySink {
public:
    CallbackSink(const korvo_history_sink& sink, const SessionTarget& target, std::pmr::memory_resource& memory)
        : sink_(sink), target_(target), memory_(memory)
    {
    }

    // `StorageFailed`, `WrongTarget`, `InvalidStoredItem` or why its metadata is refused.
    Result<std::optional<Stored>> findItem(const ItemId& id, Arena& arena) override;
    Result<std::optional<Stored>> findOpenRequest(std::string_view requestId, Arena& arena) override;

    // `StorageFailed`, or `RecordLimit` for an item that is too large.
    Outcome store(const HistoryEntry& entry, const ItemValue& value, TextChange change, std::string_view text,
                  Arena& arena) override;

private:
    Result<std::optional<Stored>> find(std::uint32_t keyKind, Bytes key, Arena& arena) const;

    const korvo_history_sink& sink_;
    const SessionTarget& target_;
    std::pmr::memory_resource& memory_;
};

} // namespace korvo::core
