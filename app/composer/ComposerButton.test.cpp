/*
 * Runs ComposerButton::of() over a table of states and compares what the button does, whether it
 * is on and its reason, joined into one line of text.
 */
#include "app/composer/ComposerButton.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(ComposerButton, SaysWhatItDoesAndWhyNot)
{
    // Flags left out are false, so a case without isLive has its computer away. Where there is no
    // reason, the expected text still ends in the space that the format puts before it.
    const struct {
        ComposerState state;
        std::string_view button;
    } cases[] = {
        {{.isLive = true}, "send off "},
        {{.hasText = true, .isLive = true}, "send on "},
        {{.isLive = true, .isWorking = true}, "stop on "},
        {{.isTyping = true, .isLive = true, .isWorking = true}, "stop on "},
        {{.isWorking = true}, "stop off "},
        {{.agent = "Codex", .hasText = true, .isLive = true, .isWorking = true}, "queue on Sends when Codex finishes"},
        {{.hasText = true, .isTyping = true, .isLive = true}, "send off Finish typing in your input method first."},
        {{.hasText = true}, "send off The computer is away."},
        {{.hasText = true, .isLive = true, .isUnconfirmed = true},
         "send off Check your last message first: it may already have arrived."},
    };
    for (const auto& [state, expected] : cases) {
        const ComposerButton button = ComposerButton::of(state);
        EXPECT_EQ(fmt::format("{} {} {}", nameOf(button.does), button.isOn ? "on" : "off", button.why), expected);
    }
}

} // namespace
} // namespace korvo
