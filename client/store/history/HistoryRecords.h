#pragma once

#include "core/records/history/HistoryEntry.h"
#include "core/records/items/ItemStates.h"

#include <string>

// How a history's rows name and describe their items.
namespace korvo {

// What a list shows of an item before anybody reads it.
struct HistoryLabels {
    AgentKind provider{};
    ProviderRecordKind kind{};
    std::optional<MessageRole> role;
    std::optional<TurnPhase> phase;
    std::optional<ToolStatus> toolStatus;
    std::optional<core::ItemNotice> notice;

    friend bool operator==(const HistoryLabels&, const HistoryLabels&) = default;
};

HistoryLabels labelsOf(const core::ItemValue& value);

std::string labelsText(const HistoryLabels& labels);
Result<HistoryLabels> readLabels(std::string_view text);

std::string entryText(const core::HistoryEntry& entry);
Result<core::HistoryEntry> readEntry(std::string_view text, const core::SessionTarget& target); // `InvalidStoredItem`

} // namespace korvo
