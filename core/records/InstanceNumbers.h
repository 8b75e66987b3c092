#pragma once

#include "base/Result.h"

#include <atomic>
#include <cstdint>
#include <limits>

namespace korvo::core {

// Numbers the instances of one kind of state, from 1 on, so that a token or revision of one is refused by another.
class InstanceNumbers {
public:
    Result<std::uint64_t> take()
    {
        std::uint64_t next = next_.load(std::memory_order_relaxed);
        do {
            if (next == std::numeric_limits<std::uint64_t>::max())
                return Error::RevisionExhausted;
        } while (!next_.compare_exchange_weak(next, next + 1, std::memory_order_relaxed));
        return next;
    }

private:
    std::atomic<std::uint64_t> next_ = 1;
};

} // namespace korvo::core
