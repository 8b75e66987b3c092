/*
 * Checks the sentence shown to the owner before a request is confirmed, word for word. Operation
 * and members go in as JSON, become a call, and come out as a phrase or as the name of an error,
 * so one string comparison covers both. The phrase also draws on the store, for the computer's
 * name and the waiting request, so the tests fill that first. The second test changes the stored
 * request between its checks, which makes their order matter.
 */
#include "host/session/OwnerPhrase.h"

#include "host/request/HostSettings.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class OwnerPhrase : public testing::SessionTest {
protected:
    // `members` is raw JSON without a leading comma, which is added here: `"paused":true` gives
    // `{"id":"a","op":"host.pause","paused":true}`.
    std::string describe(std::string_view operation, std::string_view members = "")
    {
        testing::TestCall call(
            fmt::format(R"({{"id":"a","op":"{}"{}{}}})", operation, members.empty() ? "" : ",", members));
        const auto phrase = describeForOwner(call, *store, session.host);
        return phrase ? *phrase : std::string(errorName(phrase.error()));
    }

    // Has to stay first: members are initialized in the order of declaration, and the three
    // strings below are made from it.
    const core::SessionTarget session = addSession(1);
    const std::string id = session.session.text();
    // Begins without a comma, so members that follow it bring their own, as in `,"mode":"plan"`.
    const std::string target = fmt::format(R"("target":{{"host":"{}","session":"{}","incarnation":"{}"}})",
                                           session.host.text(), id, session.incarnation.text());
    // Some phrases identify the session in this full form; others, such as the one for the
    // permission mode, say just `project`.
    const std::string name = fmt::format("{}/{}/{}", session.host.text(), id, session.incarnation.text());
};

TEST_F(OwnerPhrase, SaysWhatWillHappen)
{
    writeComputerName(*store, "desk").value();
    // A contact appears with all 64 characters, whereas the invitation id `0123456789` is cut to
    // `01234567…`.
    const std::string contact(64, 'a');
    // 130 hexadecimal digits are 65 bytes. The phrase shows eight groups of four digits in their
    // place, and a key of just two digits gives `InvalidRequest`.
    const std::string appKey(130, '0');
    const struct {
        std::string operation;
        std::string members;
        std::string phrase;
    } cases[] = {
        {"relay.enable_v2", "", "Change this computer's relay route · desk"},
        {"relay.retire_legacy", "", "Retire this computer's old relay route · desk"},
        {"host.pause", R"("paused":true)", "Pause new sessions · desk"},
        {"host.pause", R"("paused":false)", "Let new sessions start again · desk"},
        {"host.pause", "", "InvalidRequest"},
        {"host.storage.reset", "", "Erase Korvo data on this computer · desk"},
        {"host.rename", R"("name":" tower ")", "Rename this computer to “tower” · desk"},
        {"host.rename", R"("name":"  ")", "InvalidComputerName"},
        {"device.invite", "", "Invite a device to control sessions · desk"},
        {"device.invite", R"("permission":"view")", "Invite a device to view sessions · desk"},
        {"device.invite.revoke", R"("invite_id":"0123456789")", "Cancel the device invitation 01234567… · desk"},
        {"device.approve", R"("device":"x")", "Approve the device an unknown device to control sessions · desk"},
        {"device.revoke", "", "Remove the device an unknown device · desk"},
        {"host.accounts.configure", R"("auto_failover_queued":false)",
         "Disable automatic account failover for queued work · desk"},
        {"host.accounts.configure", R"("account_configuration":{"expected_revision":1,"accounts":[],"pools":[]})",
         R"(Replace all agent accounts and pools with {"expected_revision":1,"accounts":[],"pools":[]} · desk)"},
        {"host.accounts.login", R"("account_id":"work")", "Sign in to the agent account work · desk"},
        {"host.accounts.login", R"("adopt_from":"/a\u202eb")",
         R"(Adopt the Claude login from "/a\u202eb" for an agent account · desk)"},
        {"host.accounts.disconnect", "", "Sign out of an agent account · desk"},
        {"host.accounts.code", "", "Enter a sign-in code for an agent account · desk"},
        {"notification.configure", R"("notification_settings":{"alert_on":"every","escalation_s":300})",
         R"(Set notification routing to {"alert_on":"every","escalation_s":300} · desk)"},
        {"notification.configure", R"("notification_settings":{"escalation_s":60})", "InvalidRequest"},
        {"repo.approve_hooks", R"("project":"/p","data":"{}")",
         R"(Set worktree hook approvals for "/p" to "{}" · desk)"},
        {"session.configure", target + R"(,"configuration":{"revision":"1"})",
         "Configure ACP on " + name + R"( {"revision":"1"} · desk)"},
        {"session.permission", target + R"(,"mode":"plan")", "Change the permission mode in project to plan · desk"},
        {"permission.challenge", R"("project":"/home/me/src/app/")",
         "Prepare a change of the permission mode in app to an unnamed mode · desk"},
        {"grant.create", target + R"(,"command_id":"g","data":"{\"turns\": 1}")",
         "grant.create g on " + name + R"( {"turns":1} · desk)"},
        {"grant.revoke", target + R"(,"name":"g")", "UnknownGrant"},
        {"grant.create", target + R"(,"command_id":"g","data":"turns")", "InvalidGrant"},
        {"policy.set", target + R"(,"command_id":"p","data":"{\"mode\":\"ask\"}")",
         "policy.set p on " + name + R"( {"mode":"ask"} · desk)"},
        {"owner.app.prove", R"("app_key":")" + appKey + '"',
         "Trust a new Korvo app key 98ce 42de ef51 d402 69d5 42f5 314b ef2c for owner actions · desk"},
        {"owner.app.prove", R"("app_key":"00")", "InvalidRequest"},
        {"contact.invite", "", "Create a contact invitation · desk"},
        {"contact.reject", R"("exchange":"x1")", "Reject contact exchange x1 · desk"},
        {"contact.revoke", R"("contact":")" + contact + '"', "Revoke contact " + contact + " · desk"},
        {"contact.revoke", "", "InvalidContact"},
        {"contact.trust", R"("trust_level":1,"contact":")" + contact + '"',
         "Hold every message with contact " + contact + " for review · desk"},
        {"contact.trust",
         R"("trust_level":2,"limit":5,"expires_at":1800000000,"session":")" + id + R"(","contact":")" + contact + '"',
         "Let home " + id + " take up to 5 questions from contact " + contact + " until 2027-01-15 08:00 UTC · desk"},
        {"contact.accept", R"("link":"x")", "OwnerProofRequired"},
        {"session.list", "", "OwnerProofRequired"},
    };
    // A mismatch doesn't stop the remaining cases. Several share an operation, so the printed
    // phrases tell which one failed.
    for (const auto& [operation, members, phrase] : cases)
        EXPECT_EQ(describe(operation, members), phrase) << operation;
}

TEST_F(OwnerPhrase, ShowsWhatAnAgentAsksToBeAllowed)
{
    // 63 ASCII letters and a two-byte `é` make 65 bytes. The expected name ends after the 63, so
    // the last letter goes as a whole and no half of it is left as invalid UTF-8.
    writeComputerName(*store, std::string(63, 'x') + "é").value();
    const std::string computer = " · " + std::string(63, 'x');
    const auto approve = [&](std::string_view more = "") {
        return describe("session.approve", fmt::format(R"({},"provider_request_id":"r"{})", target, more));
    };
    EXPECT_EQ(approve(), "UnknownApproval");
    store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,tool,approvable,action_name) "
                   "VALUES(?,?,'r','approval',?,'Bash',1,'run')",
                   id, session.incarnation.text(), R"({"command":"ls","cwd":"/","why":"x"})")
        .value();
    // Approving once shows the input whole, `why` included.
    EXPECT_EQ(approve(), R"(Approve "run" {"command":"ls","cwd":"/","why":"x"} in project)" + computer);
    // For the whole session the phrase names the tool and the full target, and keeps `command` and
    // `cwd` but not `why`.
    EXPECT_EQ(approve(R"(,"for_session":true)"),
              "Approve claude Bash for this session on " + name + R"( {"command":"ls","cwd":"/"})" + computer);
    // The row stays in the table, so the next error comes from its state and differs from the
    // `UnknownApproval` of a missing row.
    store->execute("UPDATE provider_requests SET state='answered'").value();
    EXPECT_EQ(approve(), "ApprovalAlreadyHandled");
}

} // namespace
} // namespace korvo::host
