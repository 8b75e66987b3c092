/*
 * Judges real installations of Claude Code and Codex, which the other tests replace with scripts
 * or stored records. For both a reviewed and a newer release it searches that release's folder,
 * then hands the program it found to `qualifyExecutable`. It is skipped unless the environment
 * names the folder with the programs.
 */
#include "host/provider/programs/ProgramSearch.h"

#include "base/Random.h"
#include "base/testing/TemporaryFolder.h"
#include "host/provider/programs/Qualification.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// With the agent programs themselves, as tools/agent-programs installs them.
TEST(RealPrograms, AreFoundAndJudgedByTheirVersions)
{
    const char* const programs = std::getenv("KORVO_AGENT_PROGRAMS");
    if (!programs)
        GTEST_SKIP() << "no agent programs here";
    const korvo::testing::TemporaryFolder state;
    const std::pair<std::string_view, Qualification> releases[] = {{"reviewed", Qualification::Qualified},
                                                                   {"newer", Qualification::Unqualified}};
    for (const auto& [release, expected] : releases) {
        // The search path holds one release only, so the reviewed program can't be found in place
        // of the newer one.
        const auto found =
            findInstallations({}, {.home = "/", .path = fmt::format("{}/{}/bin", programs, release)}).value();
        for (const ProviderKind kind : {ProviderKind::Claude, ProviderKind::Codex}) {
            // Relies on the search listing both kinds even if a program is absent; `executable`
            // then tells whether it was found, and `action` explains a failure.
            const Installation& installation = *std::ranges::find(found, nameOf(kind), &Installation::id);
            ASSERT_TRUE(installation.executable) << installation.action;
            const auto verdict = qualifyExecutable(kind, *installation.executable, state.path(), systemRandom());
            ASSERT_TRUE(verdict) << nameOf(kind) << ": " << errorName(verdict.error());
            EXPECT_EQ(verdict->state, expected) << nameOf(kind) << ' ' << verdict->version;
        }
    }
}

} // namespace
} // namespace korvo::host
