/*
 * Decides from a ComposerState alone what the composer's button does, whether it is on, and which
 * reason it gives.
 */
#include "app/composer/ComposerButton.h"

#include "localization/texts/composer.h"

namespace korvo {

ComposerButton ComposerButton::of(const ComposerState& state)
{
    // Comes before the obstacles, so the agent can be stopped even while an input method holds
    // letters.
    if (state.isWorking && !state.hasText)
        return {Does::Stop, state.isLive, ""};
    const Does does = state.isWorking ? Does::Queue : Does::Send;
    // The first that stands gives the words: with letters held and the computer away, it says to
    // finish typing.
    const struct {
        bool stands;
        std::string (*why)();
    } obstacles[] = {
        {state.isTyping, texts::finishTyping},
        {state.isSending, texts::composerSending},
        {state.isUnconfirmed, texts::checkLastFirst},
        {state.hasEnded, texts::sessionHasEnded},
        {!state.isLive, texts::computerIsAway},
    };
    if (state.isTooLong)
        return {does, false, ""}; // a notice of its own says so
    for (const auto& [stands, why] : obstacles)
        if (stands)
            return {does, false, why()};
    return {does, state.hasText, state.hasText && state.isWorking ? texts::sendsAfterTurn(state.agent) : ""};
}

} // namespace korvo
