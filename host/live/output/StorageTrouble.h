#pragma once

#include "base/Error.h"

namespace korvo::host {

// Errors that say nothing about an agent: whatever met them is tried again later, just as it was.
constexpr bool isStorageTrouble(Error error)
{
    switch (error) {
    case Error::OutOfMemory:
    case Error::ClockFailed:
    case Error::StorageFull:
    case Error::StorageFailed:
    case Error::StorageBusy:
    case Error::StorageFlushFailed:
    case Error::CorruptStorage: return true;
    default: return false;
    }
}

} // namespace korvo::host
