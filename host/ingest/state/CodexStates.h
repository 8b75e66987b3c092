/*
 * Lays out the Codex translator's state as plain records and gives each field its JSON key through
 * `members`. StoredCodex holds the three parts; storedForm fills it and codexState turns it back
 * into a state. Each key is optional, so a missing one leaves the field's default, and an empty
 * object gives a fresh state. The keys are written out apart from the field names: a field can be
 * renamed freely, but a renamed key no longer matches states stored before.
 */
#pragma once

#include "host/ingest/state/StoredText.h"
#include "host/provider/codex/State.h"

// The memory of Codex's translator in its stored form: lists of fixed length, in which the next entry takes the place of
// the oldest one.
namespace korvo::host {

struct StoredEndedTurn {
    StoredText<64> turn;
    StoredBytes<32> started;
    StoredBytes<32> completed;
};

constexpr auto members(Record<StoredEndedTurn>)
{
    using T = StoredEndedTurn;
    return record(optional("turn", &T::turn), optional("started", &T::started), optional("completed", &T::completed));
}

struct StoredOwnTurn {
    codex::TurnStage phase = codex::TurnStage::Idle;
    StoredText<64> command;
    StoredText<64> turn;
    StoredBytes<32> started;
    std::vector<StoredEndedTurn> retired;
    // The place in `retired` for the next entry, which is also the oldest one's once the ring is
    // full. codexState refuses a value that isn't below OwnTurn::mostEnded.
    std::uint8_t retiredNext = 0;
};

constexpr auto members(Record<StoredOwnTurn>)
{
    using T = StoredOwnTurn;
    return record(optional("phase", &T::phase), optional("command", &T::command), optional("turn", &T::turn),
                  optional("started", &T::started), optional("retired", &T::retired),
                  optional("retired_next", &T::retiredNext));
}

struct StoredSubAgent {
    // An empty thread marks an unused place among the children.
    StoredText<64> thread;
    StoredText<64> label;
    StoredText<64> turn;
    std::uint64_t root = 0;
    std::optional<std::uint32_t> prompt;
    // Either empty or as long as SubAgent's own `ended`; codexState refuses other lengths, even in
    // unused places.
    std::vector<std::uint64_t> ended;
    std::uint32_t seen = 0;
    bool limited = false;
    bool noted = false;
};

constexpr auto members(Record<StoredSubAgent>)
{
    using A = StoredSubAgent;
    return record(optional("thread", &A::thread), optional("label", &A::label), optional("turn", &A::turn),
                  optional("root", &A::root), optional("prompt", &A::prompt), optional("ended", &A::ended),
                  optional("seen", &A::seen), optional("limited", &A::limited), optional("noted", &A::noted));
}

struct StoredSubAgents {
    std::vector<StoredSubAgent> children;
    // Passed through unchanged. It doesn't turn the order in which `children` are read, as
    // ignoredNext does for `ignored`.
    std::uint8_t cursor = 0;
    std::uint32_t prompt = 0;
    std::uint32_t tick = 0;
    std::vector<StoredText<64>> ignored;
    std::uint8_t ignoredNext = 0;
};

constexpr auto members(Record<StoredSubAgents>)
{
    using A = StoredSubAgents;
    return record(optional("children", &A::children), optional("cursor", &A::cursor), optional("prompt", &A::prompt),
                  optional("tick", &A::tick), optional("ignored", &A::ignored),
                  optional("ignored_next", &A::ignoredNext));
}

struct StoredLabels {
    // A 0 stands for an unused place.
    std::vector<std::uint64_t> known;
    std::uint8_t next = 0;
};

constexpr auto members(Record<StoredLabels>)
{
    return record(optional("known", &StoredLabels::known), optional("next", &StoredLabels::next));
}

struct StoredCodex {
    StoredOwnTurn owned;
    StoredSubAgents agents;
    StoredLabels labels;
};

constexpr auto members(Record<StoredCodex>)
{
    return record(optional("owned", &StoredCodex::owned), optional("agents", &StoredCodex::agents),
                  optional("labels", &StoredCodex::labels));
}

StoredCodex storedForm(const codex::State& state);
Result<codex::State> codexState(const StoredCodex& stored); // `CorruptStorage` for lists of another length

} // namespace korvo::host
