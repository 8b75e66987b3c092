#include "host/provider/programs/ProgramSearch.h"

#include "base/Random.h"
#include "base/testing/TemporaryFolder.h"
#include "host/provider/programs/Qualification.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// With the agent programs themselves: KORVO_AGENT_PROGRAMS names the folder where npm has put their commands.
TEST(RealPrograms, AreFoundAndJudgedByTheirVersions)
{
    const char* const folder = std::getenv("KORVO_AGENT_PROGRAMS");
    if (!folder)
        GTEST_SKIP() << "no agent programs here";
    const auto found = findInstallations({}, {.home = "/", .path = folder}).value();
    const korvo::testing::TemporaryFolder state;
    for (const ProviderKind kind : {ProviderKind::Claude, ProviderKind::Codex}) {
        const Installation& installation = *std::ranges::find(found, nameOf(kind), &Installation::id);
        ASSERT_TRUE(installation.executable) << installation.action;
        const auto verdict = qualifyExecutable(kind, *installation.executable, state.path(), systemRandom());
        ASSERT_TRUE(verdict) << nameOf(kind) << ": " << errorName(verdict.error());
        const bool isReviewed = verdict->version == verdict->reviewed;
        EXPECT_EQ(verdict->state, isReviewed ? Qualification::Qualified : Qualification::Unqualified)
            << nameOf(kind) << ' ' << verdict->version;
    }
}

} // namespace
} // namespace korvo::host
