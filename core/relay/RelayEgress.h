#pragma once

#include "core/CallFrame.h"
#include "core/channel/ChannelFrame.h"

#include <array>

namespace korvo::core {

// Decides which records go to the relay together, and when: at most one record a session, a batch every 50 ms, and one
// batch at a time over a WebSocket or one request every 250 ms over HTTP. It holds no records, only their bookkeeping.
//
// Times are nanoseconds of one clock; a time before the last one is `Malformed`. A refusal changes nothing.
class RelayEgress {
public:
    enum class Mode : std::uint32_t { WebSocket = KORVO_EGRESS_WEBSOCKET, Http = KORVO_EGRESS_HTTP };
    using Ticket = korvo_plan_token;
    using Plan = korvo_relay_egress_plan_record;

    // A planner with a number that no other one of this process has. `RevisionExhausted` when numbers or
    // time run out.
    static Result<RelayEgress> begin(std::uint64_t now, Mode mode);

    // Queues a frame of this session: `Malformed`, `WrongSession`, `OutOfOrder` when the session has one already, or
    // `SessionLimit` when 32 others wait.
    Result<Ticket> offer(const ChannelSessionId& session, Bytes frame);

    // What to do now. Only with `dispatch` are records taken for sending.
    Result<Plan> plan(std::uint64_t now, bool dispatch);

    // The batch is delivered. `StalePlan` when it isn't under way.
    Outcome complete(const Ticket& batch);

    // True when the record was still queued and is now forgotten, false when it is under way. `StalePlan` if unknown.
    Result<bool> cancel(const Ticket& ticket);

    // When the next HTTP request may start. That time is taken.
    Result<std::uint64_t> reserveHttp(std::uint64_t now);

private:
    enum class SlotState : std::uint8_t { Free, Queued, InFlight };
    struct Slot {
        std::uint64_t id;    // grows from record to record
        std::uint64_t batch; // the id of the first record sent with it
        std::uint32_t bytes; // in a batch, its length in front
        ChannelSessionId session;
        SlotState state;
    };

    RelayEgress() = default;
    void take(Plan& plan);

    std::uint64_t owner_ = 0;
    std::uint64_t nextId_ = 1;
    std::uint64_t lastTime_ = 0;
    std::uint64_t nextBatch_ = 0;
    std::uint64_t nextHttp_ = 0;
    std::array<Slot, 32> slots_{};
    Mode mode_{};
};

} // namespace korvo::core
