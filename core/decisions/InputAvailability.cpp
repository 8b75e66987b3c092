/*
 * Answers whether a session takes typed input, from three names that come in as text. Names are
 * matched against fixed lists first, so an unknown provider or state is an error rather than a
 * plain no. After that a terminal needs the running state and no phase, an agent the running state
 * and a phase that ends its turn. The C function checks the ranges, wraps them as text and passes
 * the outcome to `tell`.
 */
#include "core/decisions/InputAvailability.h"

#include "core/CallFrame.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

constexpr std::array<std::string_view, 4> agents{"claude", "codex", "opencode", "acp"};
constexpr std::array<std::string_view, 4> states{"ended", "running", "starting", "stopping"};

struct Phase {
    std::string_view name;
    bool isTurnOver;
};
// A failed or interrupted turn is over just like a finished one; an uncertain phase counts as not
// over.
constexpr std::array<Phase, 7> phases{{
    {"working", false},
    {"waiting", false},
    {"finished", true},
    {"failed", true},
    {"interrupted", true},
    {"stopping", false},
    {"uncertain", false},
}};

bool isAmong(std::string_view name, const auto& names)
{
    return std::ranges::find(names, name) != names.end();
}

} // namespace

Result<bool> inputAvailable(std::string_view provider, std::string_view state, std::string_view phase)
{
    const bool isTerminal = provider == "terminal";
    if ((!isTerminal && !isAmong(provider, agents)) || !isAmong(state, states))
        return Error::InvalidArgument;
    const bool isRunning = state == "running";
    // Decided before the phase is looked up: an agent without a phase gets false, and so does a
    // terminal with one, even an unknown one.
    if (isTerminal || phase.empty())
        return isTerminal && isRunning && phase.empty();
    const auto known = std::ranges::find(phases, phase, &Phase::name);
    if (known == phases.end())
        return Error::InvalidArgument;
    return isRunning && known->isTurnOver;
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_native_input_available(const uint8_t* provider, size_t provider_length, const uint8_t* state,
                                          size_t state_length, const uint8_t* phase, size_t phase_length,
                                          uint32_t* available)
{
    if (!areSeparate({memoryOf(available)},
                     {{provider, provider_length}, {state, state_length}, {phase, phase_length}}))
        return KORVO_INVALID_ARGUMENT;
    return tell(inputAvailable(asText({provider, provider_length}), asText({state, state_length}),
                               asText({phase, phase_length})),
                available);
}
