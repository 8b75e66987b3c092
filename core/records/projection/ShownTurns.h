#pragma once

#include "core/records/projection/Projection.h"

namespace korvo::core {

struct ShownTurn {
    std::string_view id; // lives as long as the items don't change
    std::optional<TurnPhase> phase;
    std::optional<RecordOrigin> origin;
    std::optional<std::uint64_t> startedAt; // milliseconds since 1970
    std::optional<std::uint64_t> endedAt;
    bool active = false;
};

// The turns that a projection's items belong to, in the order in which they first come.
class ShownTurns {
public:
    explicit ShownTurns(const Projection& projection);

    static constexpr std::uint32_t none = 0xFFFFFFFF;

    std::uint32_t turnOf(std::size_t item) const { return turnOf_[item]; }
    std::span<const ShownTurn> all() const { return std::span(turns_).first(count_); }

private:
    std::uint32_t find(std::string_view id);

    std::array<std::uint32_t, 1024> slots_; // twice as many as there can be turns
    std::array<std::uint32_t, 512> turnOf_;
    std::array<ShownTurn, 512> turns_;
    std::uint32_t count_ = 0;
};

} // namespace korvo::core
