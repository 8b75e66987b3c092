#pragma once

#include "client/store/history/HistorySnapshot.h"

// Finds words in a session's history, from the newest item to the oldest: in its text, its name, or its detail. One call
// reads half a megabyte at most; the search is a value that goes on where it stopped, also after a restart.
namespace korvo {

struct HistorySearch {
    HistorySnapshot snapshot;
    std::string query; // 1 to 256 bytes
    bool ignoresCase = false; // and marks: "cafe" finds "Café"

    // Where it is.
    std::optional<core::HistoryPosition> before = {}; // of the last item that is done
    std::optional<core::ItemId> item = {};            // the one that is being read
    HistoryField field = HistoryField::text;
    std::uint64_t offset = 0;
    std::uint64_t scannedBytes = 0;
    bool complete = false;

    std::string text() const; // to keep it
    static Result<HistorySearch> read(std::string_view text);

    friend bool operator==(const HistorySearch&, const HistorySearch&) = default;
};

// The first match in an item.
struct HistoryHit {
    core::HistoryEntry entry;
    HistoryField field{};
    std::uint64_t offset = 0; // in bytes
    std::string context;      // the match with some words around it
};

struct HistoryHits {
    std::vector<HistoryHit> hits;
    HistorySearch search; // to go on with
};

// `InvalidArgument` for a query that is too long, empty or holds a zero; `HistoryPruned` when the snapshot is gone.
Task<HistoryHits> searchHistory(AppDatabase& database, HistorySearch search);

} // namespace korvo
