#pragma once

#include "base/Identifier.h"
#include "base/RecordNames.h"

#include <optional>

// The words of client timing. Their numbers and names stand in exported documents.
namespace korvo::timing {

enum class Operation : std::uint8_t {
    command,
    status,
    preflight,
    feed,
    reservation,
    receiptSave,
    replicaPersist,
    other,
};
inline constexpr std::size_t operationCount = 8;

constexpr auto names(Enumeration<Operation>)
{
    return enumeration<Operation>({{"command", Operation::command},
                                   {"status", Operation::status},
                                   {"preflight", Operation::preflight},
                                   {"feed", Operation::feed},
                                   {"reservation", Operation::reservation},
                                   {"receiptSave", Operation::receiptSave},
                                   {"replicaPersist", Operation::replicaPersist},
                                   {"other", Operation::other}});
}

enum class Outcome : std::uint8_t { success, failure, cancelled };
inline constexpr std::size_t outcomeCount = 3;

constexpr auto names(Enumeration<Outcome>)
{
    return enumeration<Outcome>(
        {{"success", Outcome::success}, {"failure", Outcome::failure}, {"cancelled", Outcome::cancelled}});
}

enum class Stage : std::uint8_t {
#define STAGE(name) name,
#include "client/log/timing/Stages.inc"
#undef STAGE
};
inline constexpr std::size_t stageCount = 64;

constexpr auto names(Enumeration<Stage>)
{
    return enumeration<Stage>({
#define STAGE(name) {#name, Stage::name},
#include "client/log/timing/Stages.inc"
#undef STAGE
    });
}

// Where work crosses to another thread: it waits to be let in, is done, and waits to be taken up again. Each boundary is
// the first of its three stages.
enum class Boundary : std::uint8_t {
    privacy = static_cast<std::uint8_t>(Stage::privacyAdmission),
    reserve = static_cast<std::uint8_t>(Stage::reserveAdmission),
    receipt = static_cast<std::uint8_t>(Stage::receiptAdmission),
    status = static_cast<std::uint8_t>(Stage::statusAdmission),
    message = static_cast<std::uint8_t>(Stage::messageAdmission),
    socket = static_cast<std::uint8_t>(Stage::socketAdmission),
    persist = static_cast<std::uint8_t>(Stage::persistAdmission),
    events = static_cast<std::uint8_t>(Stage::eventsAdmission),
    cursor = static_cast<std::uint8_t>(Stage::cursorAdmission),
};

constexpr Stage admission(Boundary boundary) { return static_cast<Stage>(boundary); }
constexpr Stage body(Boundary boundary) { return static_cast<Stage>(static_cast<int>(boundary) + 1); }
constexpr Stage resume(Boundary boundary) { return static_cast<Stage>(static_cast<int>(boundary) + 2); }

// Ties together what belongs to one piece of work.
using Correlation = Identifier<struct CorrelationTag, 16>;

// Nanoseconds of the monotonic clock, none where they couldn't be had.
using Instant = std::optional<std::uint64_t>;
Instant now();

struct Interval {
    Operation operation = Operation::other;
    Stage stage = Stage::preflight;
    Outcome outcome = Outcome::success;
    Instant start, end;
    std::optional<Correlation> correlation, parent;
};

// Adds to a number that stops at its largest value. False when it has.
constexpr bool add(std::uint64_t& number, std::uint64_t amount)
{
    const bool fits = !__builtin_add_overflow(number, amount, &number);
    if (!fits)
        number = static_cast<std::uint64_t>(-1);
    return fits;
}

} // namespace korvo::timing
