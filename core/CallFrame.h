#pragma once

#include "base/Bytes.h"
#include "core/korvo_core.h"

#include <initializer_list>
#include <new>
#include <span>

// What every exported function does alike: checking the memory that it is handed, finding its state again, and telling
// a named refusal as a status. A typical export:
//
//     korvo_status korvo_thing_write(const uint8_t* name, size_t length, uint8_t* output, size_t capacity,
//                                    size_t* written)
//     {
//         if (!areSeparate({{output, capacity}, memoryOf(written)}, {{name, length}}))
//             return KORVO_INVALID_ARGUMENT;
//         return answer(thingStatuses, [&]() -> Outcome {
//             return copyOut(TRY(thing(...)), {output, capacity}, *written);
//         });
//     }
namespace korvo::core {

// A range of the caller's memory that nobody has judged yet.
struct Memory {
    const void* start;
    std::size_t length;
};

template <class T>
Memory memoryOf(const T* value)
{
    return {value, sizeof(T)};
}

// A value of a fixed size, such as an identifier or a key, that the caller points at.
template <class Value>
Value valueAt(const std::uint8_t* bytes)
{
    static_assert(std::is_trivially_copyable_v<Value> && alignof(Value) == 1);
    Value value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// Null only when empty, and inside the address space.
bool isSound(Memory memory);

// All ranges are sound, and no output overlaps another output or an input. Empty ranges overlap nothing.
bool areSeparate(std::initializer_list<Memory> outputs, std::initializer_list<Memory> inputs = {});

// The first member of a state that its family finds again by tag and address, so that copies are refused.
struct StateHeader {
    std::uint64_t tag = 0;
    const void* self = nullptr;
};

consteval std::uint64_t stateTag(const char (&name)[9])
{
    std::uint64_t tag = 0;
    for (int i = 0; i < 8; ++i)
        tag = tag << 8 | static_cast<unsigned char>(name[i]);
    return tag;
}

// The `State` that an init left at this address, or null. `State` has a constant `tag` and begins with a StateHeader.
template <class State>
State* stateAt(void* memory)
{
    if (memory == nullptr || reinterpret_cast<std::uintptr_t>(memory) % alignof(State) != 0)
        return nullptr;
    StateHeader header;
    std::memcpy(&header, memory, sizeof header);
    if (header.tag != State::tag || header.self != memory)
        return nullptr;
    return std::launder(static_cast<State*>(memory));
}

// How a family of exports tells its refusals.
struct StatusRule {
    Error error;
    korvo_status status;
};

struct StatusMap {
    std::span<const StatusRule> rules;
    korvo_status otherwise = KORVO_INVALID_ARGUMENT;

    korvo_status operator()(Error error) const;
};

// The map of everything on and around the secure channel.
extern const StatusMap channelStatuses;

inline korvo_status statusOf(const Outcome& outcome, const StatusMap& statuses = channelStatuses)
{
    return outcome ? korvo_status{KORVO_SUCCESS} : statuses(outcome.error());
}

// Tells a result and, when it is a good one, hands over its value: what was asked for, or how much was written.
template <class Value, class Output>
korvo_status tell(const Result<Value>& result, Output* output, const StatusMap& statuses = channelStatuses)
{
    if (!result)
        return statuses(result.error());
    if constexpr (std::same_as<Value, MutableBytes>)
        *output = result->size();
    else
        *output = *result;
    return KORVO_SUCCESS;
}

// Does an export's work and tells how it went. For work that fills containers in the caller's scratch memory: when
// that is full they throw, which is `OutOfMemory` here and gets no further.
template <class Work>
korvo_status answer(const StatusMap& statuses, Work&& work) noexcept
{
    try {
        return statusOf(work(), statuses);
    } catch (...) {
        return statuses(Error::OutOfMemory);
    }
}

// The whole result or `BufferTooSmall` and nothing.
Outcome copyOut(Bytes result, MutableBytes output, std::size_t& written);

} // namespace korvo::core
