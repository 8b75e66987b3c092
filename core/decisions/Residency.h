#pragma once

#include "core/SessionTarget.h"

#include <array>
#include <optional>
#include <vector>

namespace korvo::core {

// Decides which conversations stay in memory. Each has an entry that leases hold. One that nobody holds any more stays
// warm, until the budget, the number of warm ones or a lack of memory pushes it out, the one longest unused first.
class Residency {
public:
    struct Limits {
        std::uint64_t bytes;
        std::uint32_t warm;
    };
    static constexpr Limits desktop{160 * 1024 * 1024, 3};
    static constexpr Limits phone{80 * 1024 * 1024, 1};
    static constexpr Limits watch{40 * 1024 * 1024, 0};

    struct Lease {
        std::uint64_t entry = 0;
        std::uint64_t id = 0;

        friend bool operator==(const Lease&, const Lease&) = default;
    };

    struct Plan {
        Lease lease;
        bool reused = false;                // the conversation was there already
        std::vector<SessionTarget> evicted; // in this order; whoever has their data frees it
    };

    struct Counts {
        std::uint32_t active = 0; // entries with a lease
        std::uint32_t warm = 0;
        std::uint32_t leases = 0;
        std::uint64_t bytes = 0;

        friend bool operator==(const Counts&, const Counts&) = default;
    };

    explicit Residency(const Limits& limits) : limits_(limits) {}

    // None when there is no room for it without a conversation that is held.
    std::optional<Plan> acquire(const SessionTarget& target, std::uint64_t bytes);

    // None for a lease that is no more.
    std::optional<Plan> release(const Lease& lease);

    // None also when there is no room for it, or when another lease holds what is to shrink.
    std::optional<Plan> resize(const Lease& lease, std::uint64_t bytes);

    Plan dropWarm(); // memory is short
    Plan drop(const SessionTarget& target);
    Plan drop(const HostId& host);
    Plan dropAll();

    Counts counts() const;

    static constexpr std::size_t mostEntries = 16;
    static constexpr std::size_t mostLeases = 32;

private:
    struct Entry {
        std::uint64_t id = 0; // 0: free
        SessionTarget target;
        std::uint64_t bytes = 0;
        std::uint64_t touched = 0; // grows with every use
    };

    Entry* findEntry(std::uint64_t id);
    Lease* findLease(const Lease& lease);
    std::size_t holders(const Entry& entry) const;
    Entry* longestUnused(const Entry* except);
    void evict(Entry& entry, Plan& plan);
    bool makeRoom(std::uint64_t bytes, const Entry* except, Plan& plan);
    void trimWarm(std::uint32_t most, Plan& plan);
    template <class Predicate>
    Plan dropIf(Predicate predicate);

    Limits limits_;
    std::uint64_t serial_ = 0;
    std::array<Entry, mostEntries> entries_{};
    std::array<Lease, mostLeases> leases_{};
};

} // namespace korvo::core
