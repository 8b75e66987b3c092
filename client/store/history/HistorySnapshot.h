#pragma once

#include "base/Uuid.h"
#include "client/store/AppDatabase.h"
#include "client/store/history/HistoryRecords.h"

// What a session's history shows at one moment. It stays the same while more is built in, and while a new generation
// takes the place of this one; until the app ends, or for good if nothing was built anew.
namespace korvo {

struct HistorySnapshot {
    core::SessionTarget target;
    Uuid generation;
    std::uint64_t upperCursor = 0; // nothing later is shown
    bool hasPartialRecord = false; // the newest record hasn't come whole yet

    friend bool operator==(const HistorySnapshot&, const HistorySnapshot&) = default;
};

struct HistoryItem {
    core::HistoryEntry entry;
    HistoryLabels labels;
    std::string name;    // its first 1,024 bytes
    std::string preview; // the text's first 4,096 bytes
    ByteVector record;   // all but the text, for `core::readMetadata`; only if it was asked for
};

struct HistoryPage {
    std::vector<HistoryItem> items;                  // newest first
    std::optional<core::HistoryPosition> nextBefore; // none when there is nothing older
    std::optional<core::HistoryPosition> nextAfter;  // none when there is nothing newer
};

// The newest items, or those next to a position, which itself is left out.
struct HistoryRange {
    std::optional<core::HistoryPosition> before = {};
    std::optional<core::HistoryPosition> after = {}; // or this one
    std::size_t limit = 32;
    bool onlyMessage = false; // the nearest message alone
    bool withRecords = false;
};

enum class HistoryGapReason : std::uint8_t { missingHere, goneFromHost, incompleteRecord };

// Events that the history lacks: those after `after` through `through`.
struct HistoryGap {
    std::uint64_t after = 0;
    std::uint64_t through = 0;
    HistoryGapReason reason{};

    friend bool operator==(const HistoryGap&, const HistoryGap&) = default;
};

enum class HistoryField : std::uint8_t { text, name, detail };

constexpr auto names(Enumeration<HistoryField>)
{
    return enumeration<HistoryField>(
        {{"text", HistoryField::text}, {"name", HistoryField::name}, {"detail", HistoryField::detail}});
}

struct HistoryText {
    std::string text;
    std::optional<std::uint64_t> next; // where the rest begins
    std::vector<std::uint64_t> gaps;   // where something is missing: places in the whole text, rising
};

// Snapshots that can't be read any more are `HistoryPruned`, like items that they don't show.
class SavedHistory {
public:
    static constexpr std::size_t mostItems = 32;
    static constexpr std::size_t mostText = 64 * 1024;

    explicit SavedHistory(AppDatabase& database) : database_(database) {}

    Task<std::optional<HistorySnapshot>> snapshot(core::SessionTarget target); // none before the first build is done

    Task<HistoryPage> page(HistorySnapshot snapshot, HistoryRange range);
    // The newest items that began by an event, and the next ones after it; oldest first.
    Task<std::vector<HistoryItem>> around(HistorySnapshot snapshot, std::uint64_t sequence, std::size_t before,
                                          std::size_t after);
    Task<std::vector<HistoryGap>> gaps(HistorySnapshot snapshot, std::uint64_t after, std::size_t limit);

    Task<std::optional<core::HistoryEntry>> entry(HistorySnapshot snapshot, core::ItemId id);
    // Whole characters, up to 64 KiB from a place on.
    Task<HistoryText> content(HistorySnapshot snapshot, core::ItemId id, HistoryField field, std::uint64_t offset);

private:
    AppDatabase& database_;
};

// The same for operations over the connection.
namespace history {

Outcome check(Store& store, const HistorySnapshot& snapshot);
Result<std::optional<core::HistoryEntry>> entry(Store& store, const HistorySnapshot& snapshot, const core::ItemId& id);
Result<std::optional<core::HistoryEntry>> next(Store& store, const HistorySnapshot& snapshot,
                                               std::optional<core::HistoryPosition> before);
Result<HistoryText> text(Store& store, const HistorySnapshot& snapshot, const core::HistoryEntry& entry,
                         HistoryField field, std::uint64_t offset, std::size_t limit);

// The whole characters of a text that was cut at both ends; none when it is no text.
std::optional<std::string_view> wholeCharacters(std::string_view bytes);

} // namespace history

} // namespace korvo
