/*
 * Runs a table of settings through checkProviderModelSettings and compares the name of the error
 * with the expected one. The cases cover both stages: texts that are no names, and good names in a
 * combination that the kind of agent doesn't know.
 */
#include "host/provider/programs/ModelSettings.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(ModelSettings, MustBeWhatTheAgentKnows)
{
    using enum ProviderKind;
    // The two lengths lie on either side of the limit: 256 characters pass, 257 don't.
    const std::string longest(256, 'm');
    const std::string tooLong(257, 'm');
    const struct {
        ProviderKind provider;
        ProviderSettings settings;
        // A case that leaves this out expects the settings to be accepted.
        std::string_view error = "";
    } cases[] = {
        {Claude, {.model = longest, .effort = "xhigh", .permission = "plan"}},
        {Claude, {.effort = "minimal"}, "UnsupportedProviderSettings"},
        {Claude, {.model = "m", .providerId = "p"}, "UnsupportedProviderSettings"},
        {Claude, {.permission = "ask"}, "UnsupportedProviderSettings"},
        {Claude, {.model = tooLong}, "InvalidProviderSettings"},
        {Claude, {.model = ""}, "InvalidProviderSettings"},
        {Claude, {.model = "a\tb"}, "InvalidProviderSettings"},
        {Claude, {.model = "\xff"}, "InvalidProviderSettings"},
        {Codex, {.model = "m", .effort = "any", .permission = "never:read-only"}},
        {Codex, {.variant = "v"}, "UnsupportedProviderSettings"},
        {Opencode, {.model = "m", .providerId = "p", .variant = "v"}},
        {Opencode, {.model = "m"}, "UnsupportedProviderSettings"},
        {Opencode, {.variant = "v"}, "UnsupportedProviderSettings"},
        {Opencode, {.effort = "low"}, "UnsupportedProviderSettings"},
        {Acp, {}},
        {Acp, {.model = "m"}, "UnsupportedProviderSettings"},
    };
    // The kind and the model are printed on failure, as the cases have no names of their own.
    for (const auto& [provider, settings, error] : cases) {
        const Outcome checked = checkProviderModelSettings(settings, provider);
        EXPECT_EQ(checked ? "" : errorName(checked.error()), error) << nameOf(provider) << " " << settings.model.value_or("-");
    }
}

} // namespace
} // namespace korvo::host
