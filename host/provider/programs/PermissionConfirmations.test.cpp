/*
 * Adds one confirmation for a person and one for an agent, then presents them in steps that build
 * on each other. The steps share one object, so their order matters.
 */
#include "host/provider/programs/PermissionConfirmations.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(PermissionConfirmations, AreGoodForOneCommandOfWhoeverAsked)
{
    PermissionConfirmations confirmations;
    const AgentIdentity agent{.session = {{1}}, .incarnation = {{2}}};
    const PermissionConfirmations::Id persons{1};
    const PermissionConfirmations::Id agents{2};
    confirmations.add(persons, {}, 100);
    confirmations.add(agents, agent, 100);

    // The person's confirmation is bound to a at 50. After that a still passes at 200, though it
    // expired at 100, while b fails even at 50.
    const struct {
        PermissionConfirmations::Id id;
        std::optional<AgentIdentity> requester;
        std::string_view command;
        std::int64_t now;
        std::optional<Error> error;
    } steps[] = {
        {persons, agent, "a", 50, Error::PermissionConfirmationRequired},
        {{3}, {}, "a", 50, Error::PermissionConfirmationRequired},
        {{}, {}, "a", 50, Error::PermissionConfirmationRequired},
        {persons, {}, "a", 50, {}},
        {persons, {}, "a", 200, {}}, // the same command, sent again
        {persons, {}, "b", 50, Error::PermissionConfirmationExpired},
        {agents, agent, "c", 100, Error::PermissionConfirmationExpired},
    };
    for (const auto& each : steps) {
        const Outcome presented = confirmations.present(each.id, each.requester, each.command, each.now);
        // The agent's step comes exactly at the expiry time, 100, and has to fail.
        EXPECT_EQ(presented ? std::nullopt : std::optional(presented.error()), each.error) << each.command << each.now;
    }
}

} // namespace
} // namespace korvo::host
