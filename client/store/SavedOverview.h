#pragma once

#include "base/Clock.h"
#include "base/Identifier.h"
#include "base/Random.h"
#include "client/store/AppDatabase.h"

// What each computer told last of its sessions, and of what wants attention there: the list that is there before the
// computer answers. A computer sends it page by page; until the last one is here, the list before it stands.
namespace korvo {

enum class OverviewKind : std::uint8_t { sessions = 0, attention = 1 };

struct OverviewEntry {
    ByteVector key;    // its identity within computer and kind, 1 to 64 bytes
    ByteVector record; // as the computer told it, up to 64 KiB; the member `order` of a session's JSON gives its place

    friend bool operator==(const OverviewEntry&, const OverviewEntry&) = default;
};

struct OverviewPage {
    std::uint64_t revision = 0; // of the whole list, from 1
    std::uint64_t after = 0;    // 0 for the first page
    std::uint64_t next = 0;     // what `after` is for the next one; 0 for the last page
    std::vector<OverviewEntry> entries; // up to 128
};

// How far the newest list of a computer has come.
struct OverviewScan {
    std::string id;
    std::uint64_t revision = 0;
    std::optional<std::uint64_t> next; // none when it is whole
    double updatedAt = 0;              // seconds since 2001

    friend bool operator==(const OverviewScan&, const OverviewScan&) = default;
};

// Sessions stand in the order that their records tell, the latest first, then those without one; what wants attention
// stands as it came.
struct OverviewSnapshot {
    std::vector<OverviewEntry> sessions; // 256 at most, like the next
    std::vector<OverviewEntry> attention;
    std::uint64_t sessionCount = 0; // all there are
    std::uint64_t attentionCount = 0;
    std::optional<OverviewScan> sessionScan;
    std::optional<OverviewScan> attentionScan;
};

class SavedOverview {
public:
    explicit SavedOverview(AppDatabase& database, Clock& clock = systemClock(), RandomSource& random = systemRandom())
        : database_(database), clock_(clock), random_(random)
    {
    }

    // `InvalidArgument` for a page that doesn't continue the list: then ask from the beginning. False when it only said
    // again what was known.
    Task<bool> save(HostId host, OverviewKind kind, OverviewPage page);

    // Single entries, up to 256 of each kind, that came in between. One that nobody else has told of yet also outlives
    // the list that was on its way.
    Task<> saveHints(HostId host, std::vector<OverviewEntry> sessions, std::vector<OverviewEntry> attention);

    Task<std::vector<OverviewEntry>> entries(HostId host, OverviewKind kind, std::size_t limit, std::uint64_t offset);
    Task<OverviewSnapshot> snapshot(HostId host, std::uint64_t sessionOffset = 0, std::uint64_t attentionOffset = 0);

private:
    AppDatabase& database_;
    Clock& clock_;
    RandomSource& random_;
};

} // namespace korvo
