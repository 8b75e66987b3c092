#pragma once

#include "core/SessionTarget.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace korvo {
class Store;
}

// The owner's devices are told of what wants the person. Whatever raises an attention queues one row for each device
// that asked for news of its kind; the push sender takes them from there.
namespace korvo::host {

// Whose devices are told: none while the host has no way to send anything.
struct PushAudience {
    bool olderDevices = false;            // those of the older list of devices
    std::vector<std::string> generations; // of trust, which are in force

    bool isEmpty() const { return !olderDevices && generations.empty(); }
};

// The latest attention. Those raised after it are new.
Result<std::int64_t> latestAttention(Store& store);

// Queues what is to be sent for every attention raised after that one: the number of deliveries. At most 4,096 wait at
// a time in each of the two tables; more are dropped. Only within a write transaction, as is the next.
Result<std::int64_t> queueAttentionPushes(Store& store, const PushAudience& audience, std::int64_t after,
                                          std::int64_t seconds);

// Tells the person of a message from another agent that waits because its receiver doesn't run.
Outcome noticeHeldDelivery(Store& store, const core::SessionTarget& receiver, std::string_view task,
                           std::string_view message, std::int64_t seconds);

} // namespace korvo::host
