/*
 * Puts policies through parseGrantJson and compares the names of the errors, then stores one and
 * reads it back. The table sets refused policies beside accepted ones that differ in one point, so
 * that a wrong verdict shows which rule has changed.
 */
#include "host/session/GrantPolicy.h"

#include "base/Arena.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

// Gives only the error's name, empty for an accepted policy. The policy itself can't leave, since
// its texts may lie in the arena, which ends here.
std::string check(std::string_view policy)
{
    Arena arena;
    const auto parsed = parseGrantJson(policy, arena);
    return parsed ? "" : std::string(errorName(parsed.error()));
}

TEST(GrantPolicy, OneThatIsWiderThanItSaysIsRefused)
{
    const std::string id(32, 'a');
    const std::string key(64, 'b');
    // What is in `more` follows the home inside the fleet object, so it has to begin with a comma.
    const auto fleet = [&](std::string_view more, std::string_view host) {
        return fmt::format(R"({{"text_only":true,"fleet":{{"host":"{}","home":"{}"{}}}}})", host, id, more);
    };
    // `rest` lands in the policy and `more` in the crossing. Without them the result is accepted:
    // it has the scope, the expiry and the level that a crossing demands.
    const auto crossing = [&](std::string_view more, std::string_view rest = "", int messages = 1) {
        return fmt::format(R"({{"scope":"session","expires_at":1,"level":2{},"crossing":{{"account":"{}",)"
                           R"("messages":{},"verb":"ask","direction":"outbound"{}}}}})",
                           rest, key, messages, more);
    };
    const std::string reviewed = fmt::format(R"(,"review":"{}")", id);
    // "Overflow" and "UnknownField" come from reading the JSON, before the parts are compared;
    // "InvalidGrant" comes from that comparison.
    const struct {
        std::string policy;
        std::string_view error;
    } cases[] = {
        {"{}", ""},
        {R"({"level":0})", ""},
        {R"({"level":5})", "InvalidGrant"},
        {R"({"budgets":{"turns":-1}})", "Overflow"},
        {R"({"budgets":{"steps":1}})", "UnknownField"},
        {R"({"drive":""})", "InvalidGrant"},
        {R"({"drive":"desk-1"})", ""},
        {fleet("", id), ""},
        {fleet("", std::string(32, 'A')), "InvalidGrant"},
        {fleet(R"(,"profile":"/p")", id), ""},
        {fleet(R"(,"profile":"p")", id), "InvalidGrant"},
        {fleet(fmt::format(R"(,"profile":"/p","device":"{}")", key), id), "InvalidGrant"},
        {crossing(""), ""},
        {crossing("", "", 5), ""},
        {crossing("", "", 0), "InvalidGrant"},
        {crossing(reviewed), ""},
        {crossing(reviewed, "", 2), "InvalidGrant"},
        {crossing(fmt::format(R"(,"envelope":"{}")", key)), "InvalidGrant"},
        {crossing("", R"(,"allow_read_only":true)"), "InvalidGrant"},
        {crossing("", R"(,"budgets":{"turns":1})"), "InvalidGrant"},
    };
    for (const auto& [policy, error] : cases)
        EXPECT_EQ(check(policy), error) << policy;
}

using GrantPolicyTest = testing::SessionTest;

TEST_F(GrantPolicyTest, WhatIsStoredIsReadBack)
{
    const core::SessionTarget session = addSession(1);
    const std::array<std::string_view, 1> tools{"Bash"};
    // What isn't named here keeps its default, so `wake` is true and has to come back as true.
    const GrantPolicy policy{.tools = tools, .budgets = {.turns = 3}, .scope = GrantScope::Session};
    insertAgentGrant(*store, {"g", session.session, "me"}, policy).value();
    // `revoked` isn't among the inserted columns, so its 0 comes from the table.
    EXPECT_EQ(rows("SELECT id,scope,created_by,revoked FROM agent_grants"), "g|session|me|0");

    Arena arena;
    // Has to live as long as `read`, whose texts may point into it.
    const std::string stored = rows("SELECT policy FROM agent_grants");
    const GrantPolicy read = parseGrantJson(stored, arena).value();
    EXPECT_EQ(read.tools->front(), "Bash");
    EXPECT_EQ(read.budgets.turns, 3);
    EXPECT_TRUE(read.wake);
    // Writing again what was read gives the same text, so nothing is lost or reordered on the way.
    EXPECT_EQ(grantPolicyJson(read).value(), stored);
}

} // namespace
} // namespace korvo::host
