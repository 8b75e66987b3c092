/*
 * Sends requests as raw JSON text to a real daemon over its local socket and compares the replies.
 * The first test puts each bad greeting before a good one, so a refusal must leave the connection
 * usable. The second repeats a rename under one command id, to show that the meaning of the
 * members decides what counts as the same command.
 */
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <gmock/gmock.h>

// What a real daemon makes of requests however they are spelled, all over one connection.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

class Spelling : public ::testing::Test {
protected:
    testing::TemporaryFolder place;
    const std::string state = place / "state";
    testing::Program daemon{{testing::builtProgram("korvo-host"), "--state-dir", state},
                            {.environment = {"LC_ALL=C"}}};
    // Members are made in the order they stand in, so this wait falls between starting the daemon
    // and connecting to its socket.
    const std::string ready = daemon.waitForLine("listening on " + state);
    testing::LocalClient client{state + "/host.sock"};
};

TEST_F(Spelling, WhatIsNoRequestIsRefusedAndTheNextOneServed)
{
    const auto greet = [&](std::string_view member) {
        return client.call(fmt::format(R"({{"id":"a","op":"hello",{}}})", member));
    };
    for (const std::string_view member : {
             R"("rows":-1)", R"("rows":1.5)", R"("rows":70000)", R"("rows":"x")", R"("rows":null)",
             R"("rows":1,"rows":1)", R"("rows":1,"\u0072ows":1)", R"("Rows":1)", R"("id":"b")", R"("name":"\ud83d")",
             // These belong to other methods.
             R"("adopt_from":"/a")", R"("veto_only":true)", R"("fleet_host":"h")",
             R"("fleet_origin":{"host":"","session":"","incarnation":""})", R"("provider":"grok")",
             R"("gateway_days":1)", R"("gateway_address":"")", R"("gateway_item":"")",
             R"("gateway_decision":"approve")", R"("session":"")", R"("role_name":"")", R"("description":"")",
             R"("instructions":"")", R"("memory":"")", R"("append_memory":"")", R"("resume_provider":"codex")",
             R"("login_attempt":"a")", R"("watch_priority":"active")", R"("binary":true)", R"("shown":"")",
             R"("surface":"outside")"}) {
        EXPECT_EQ(greet(member), R"({"id":null,"ok":false,"error":"InvalidRequest"})") << member;
        // Here 8e1 is a whole number, 80, and may stand for columns, while 1.5 above may not stand
        // for rows.
        EXPECT_THAT(greet(R"("rows":"2_4","columns":8e1,"binary":false)"), StartsWith(R"({"id":"a","ok":true)"));
    }
}

TEST_F(Spelling, ACommandIsTheSameHoweverItIsSpelled)
{
    constexpr std::string_view done = R"("ok":true,"command_id":"one","state":"dispatched")";
    EXPECT_THAT(client.call(R"({"id":"a","op":"host.rename","command_id":"one","name":"desk"})"), HasSubstr(done));
    EXPECT_THAT(client.call(R"({"name":[100,101,115,107],"rows":"24","outlive":false,"command_id":"on\u0065",)"
                            R"("op":92,"id":"b"})"),
                HasSubstr(done));
    // 24 rows passed above as no change to the command, but 25 under the same command id is a
    // conflict.
    EXPECT_THAT(client.call(R"({"id":"a","op":"host.rename","command_id":"one","name":"desk","rows":25})"),
                HasSubstr(R"("error":"CommandConflict")"));
}

} // namespace
} // namespace korvo
