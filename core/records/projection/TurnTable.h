#pragma once

#include "core/records/provider/ItemIdentity.h"

namespace korvo::core {

// What is known of the phases of a session's last turns. Turns are found by the digest of their id.
class TurnTable {
public:
    struct Turn {
        Digest key{};
        std::optional<TurnPhase> phase; // none: the place is free
        std::optional<std::uint64_t> startedAt; // milliseconds since 1970
        std::optional<std::uint64_t> endedAt;
    };

    // A record's word on its turn.
    struct Step {
        Digest key;
        TurnPhase phase;
        std::optional<std::int64_t> at;
    };

    static constexpr std::size_t maximumTurns = 512;
    using Turns = std::array<Turn, maximumTurns>;

    static Digest keyOf(std::string_view turnId) { return digest<Sha256>(turnId); }

    const Turn* find(const Digest& key) const;

    // A turn that has ended stays so. False when there is no place for a new turn: forget some, then try again.
    bool apply(const Step& step);

    // Frees the places of all turns but those that are needed.
    template <class Predicate>
    void keepOnly(Predicate isNeeded)
    {
        for (Turn& turn : turns_)
            if (turn.phase && !isNeeded(turn.key))
                turn = {};
    }

    const Turns& turns() const { return turns_; }
    Turns& turns() { return turns_; }

private:
    Turns turns_{};
};

} // namespace korvo::core
