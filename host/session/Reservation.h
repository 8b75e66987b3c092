#pragma once

#include "core/SessionTarget.h"
#include "host/session/ReservationWitness.h"
#include "host/session/StatementTranscript.h"

namespace korvo::host {

// What a command is about to do. The numbers are part of the chain: never change one.
enum class ReservationKind : std::uint8_t { Message = 0, QueuedTask = 1, Answer = 2, Control = 4, Notification = 10 };

// A command that is about to have an effect outside the store: bytes for an agent, say. It is folded into the chain in
// the transaction that records the command, and the effect follows only once that is committed. Begun by
// `Reservations`.
class Reservation {
public:
    // `InputLimit` unless the command has 1 to 64 bytes.
    static Result<Reservation> make(ReservationKind kind, std::string_view command, const core::SessionTarget& target,
                                    std::optional<ReservationWitness> expected);

    // What it vouches for besides the command and its session: see StatementTranscript.
    Outcome add(ReservationStatement statement, std::vector<ReservationArgument> arguments,
                const std::array<Byte, 32>& reference = {})
    {
        return transcript_.add(statement, std::move(arguments), reference);
    }

    // Puts it at the end of the chain. Only within the write transaction, last before its commit, and once.
    // `CorruptStorage` when the chain's end isn't the one that it was begun with: then nothing may be written or sent.
    Outcome witness(Store& store);

    std::string_view command() const { return command_; }
    const core::SessionTarget& target() const { return target_; }
    const std::optional<ReservationWitness>& expected() const { return expected_; } // the chain's end before it
    const std::optional<ReservationWitness>& result() const { return result_; }     // and with it, once witnessed

private:
    Reservation() = default;

    ReservationKind kind_ = ReservationKind::Message;
    std::string command_;
    core::SessionTarget target_;
    StatementTranscript transcript_;
    std::optional<ReservationWitness> expected_;
    std::optional<ReservationWitness> result_;
};

} // namespace korvo::host
