#pragma once

#include "core/CallFrame.h"

// Calls on a state that calls its caller back, for memory or with results. While one runs, others are refused.
namespace korvo::core {

// Finds the `State` at this address, unless it is busy.
template <class State>
korvo_status enterState(void* memory, State*& state)
{
    if (memory == nullptr)
        return KORVO_INVALID_ARGUMENT;
    state = stateAt<State>(memory);
    if (state == nullptr)
        return KORVO_BAD_STATE;
    return state->busy ? korvo_status{KORVO_BUSY} : korvo_status{KORVO_SUCCESS};
}

// Does the work with the state marked busy. Memory that isn't lent is `OutOfMemory`.
template <class State, class Work>
Outcome whileBusy(State& state, Work work)
{
    state.busy = true;
    Outcome outcome = Error::OutOfMemory;
    try {
        outcome = work();
    } catch (const std::bad_alloc&) {
    }
    state.busy = false;
    return outcome;
}

} // namespace korvo::core
