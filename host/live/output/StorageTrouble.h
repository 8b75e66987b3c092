#pragma once

#include "base/Error.h"

namespace korvo::host {

// Not the fault of what was being written: while this lasts nothing can be.
constexpr bool isStoresFault(Error error)
{
    switch (error) {
    case Error::OutOfMemory:
    case Error::MemoryLimit:
    case Error::ClockFailed:
    case Error::StorageFull:
    case Error::StorageFailed:
    case Error::StorageBusy:
    case Error::StorageUnresolved:
    case Error::StorageFlushFailed: return true;
    default: return false;
    }
}

// Errors that say nothing about an agent: whatever met them is tried again later, just as it was.
constexpr bool isStorageTrouble(Error error)
{
    return isStoresFault(error) || error == Error::CorruptStorage;
}

} // namespace korvo::host
