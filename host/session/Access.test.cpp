/*
 * Tests which calls Access::check lets through: first a table of methods against twelve kinds of
 * requester, then single tests for rules that hang on the target, the content of the request or
 * what happened before. The fixture gives one Access a store, the registered sessions, the
 * confirmations and the owner's rule by reference, so a test changes one of these and the next
 * check sees it. The calls are only judged, and a verdict is compared as text, "ok" or the error's
 * name. The order of checks within a test counts where a confirmation is opened or a session
 * removed.
 */
#include "host/session/Access.h"

#include "core/protocol/HostRequest.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/TrustedDevices.h"
#include "host/request/testing/TestCall.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionProcesses.h"
#include "host/session/testing/SessionTest.h"

#include <gmock/gmock.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using testing::TestCall;

// What each kind of requester gets, for all methods that are alike. One letter a requester, in the order of
// `requesters`.
constexpr struct {
    // Needs twelve letters, as the loop indexes it by requester without a bounds check. A plus
    // passes, and the other letters stand for an entry of `refusals`. For device.enroll the six
    // requesters that aren't remote get R, the four stored devices I, the invited device passes
    // and the preview browser gets N.
    std::string_view verdicts;
    // Split at whitespace, so a literal that continues on the next line has to end in a blank.
    // Without it two names would run together and methodNamed would not find them.
    std::string_view methods;
} table[] = {
    {"++++S+++WXUN",
     "hello model.plan session.status session.sync terminal.snapshot session.activity "
     "attention.subscribe attention.unsubscribe attention.ack session.subscribe session.unsubscribe "
     "api.list api.describe grant.explain policy.show"},
    {"++++SA++WXUN",
     "stats host.observation.read host.observation.subscribe host.observation.unsubscribe relay.status "
     "draft.recipients draft.list draft.read push.status asset.status asset.read fleet.next "
     "attention.list attention.cleared host.trust.status repo.status repo.forge host.ports host.status "
     "host.accounts.route host.search notification.settings terminal.watch terminal.unwatch "
     "terminal.history grant.list"},
    {"++++SALLLLLN",
     "host.identity"},
    {"+PPDSALLLLLN",
     "relay.enable_v2 relay.retire_legacy device.invite device.invite.revoke device.approve "
     "host.storage.reset contact.invite contact.accept contact.approve contact.reject contact.revoke "
     "contact.trust contact.ask gateway.issue gateway.revoke gateway.decide repo.approve_hooks"},
    {"++++S++NWXUN",
     "host.catalog host.provider host.models"},
    {"++++SA+NWXUN",
     "host.directories host.accounts.read device.list project.list project.read project.git "
     "preview.read host.worktree_name device.subscribe device.unsubscribe"},
    {"+PPDSA+NWXUN",
     "host.accounts.configure host.accounts.login host.accounts.disconnect device.revoke "
     "session.approve host.rename host.pause host.accounts.code session.permission "
     "permission.challenge notification.configure owner.confirmation.confirm grant.create grant.revoke "
     "policy.set"},
    {"++PDSA+NWXUN",
     "host.accounts.refresh host.accounts.cancel draft.offer draft.cancel asset.begin asset.chunk "
     "asset.finish asset.import asset.discard session.message.check session.answer session.deny session.resume "
     "attention.handled preview.create preview.revoke tunnel.open tunnel.send tunnel.close repo.ship "
     "preview.fetch terminal.geometry host.accounts.usage owner.confirmation.list "
     "owner.confirmation.wait owner.confirmation.decline contact.list contact.show gateway.list "
     "fleet.task"},
    {"RRRRRRIIII+N",
     "device.enroll"},
    {"RRRRRR+++++N",
     "device.status device.status.subscribe"},
    {"++PDSA++WXUN",
     "push.authorize push.register push.disable push.activity presence.report attention.opened"},
    {"++++S++++++N",
     "command.receipt"},
    {"++PDS+++WXUN",
     "session.list session.events home.show card.list"},
    {"++PDS++NWXUN",
     "session.start session.input session.message session.configure session.interrupt "
     "session.stop session.kill session.resize session.unqueue home.set card.set"},
    {"RRRRRRVVVVV+",
     "preview.status preview.open preview.send preview.close"},
    {"++PDSALLLLLN",
     "owner.app.prove"},
    {"+PPDS++NWXUN",
     "grant.narrow"},
    {"AAAAA+AAAAAA",
     "agent.a2a"},
};

// Searched by letter, so the order is free. A letter without an entry counts as a pass, which is
// how the plus works; a new letter in the table therefore needs its entry here, or the test would
// expect "ok" for it.
constexpr std::pair<char, Error> refusals[] = {
    {'A', Error::AgentPermissionDenied}, {'D', Error::DetachedPeerOrigin}, {'I', Error::InvitationRequired},
    {'L', Error::LocalAdminRequired},    {'N', Error::PermissionDenied},   {'P', Error::OwnerProofRequired},
    {'R', Error::RemoteConnectionRequired}, {'S', Error::AgentSocket},     {'U', Error::UnknownDevice},
    {'V', Error::PreviewRequired},       {'W', Error::DeviceNotApproved},  {'X', Error::DeviceRevoked},
};

// The members build on one another in the order of their declaration: `agent` and `host` are taken
// from `own`, and `access` refers to the members before it, so it has to come after them.
class AccessRules : public testing::SessionTest {
protected:
    // Registers this process for the agent's session. Once a session is gone from `sessions`, its
    // agent gets AgentEnded, so the agent's passing verdicts depend on this.
    AccessRules() { sessions.add({.id = ::getpid(), .started = 1}, agent); }

    // Makes an authenticated remote device, with a row in the store unless `state` is empty. The
    // invitation and the preview browser leave it empty, so the store knows no device for them.
    RemoteDevice device(std::string_view state, std::string_view permission = "control",
                        RemoteDevice::Credential credential = RemoteDevice::Credential::device)
    {
        RemoteDevice device{.credential = credential, .isAuthenticated = true};
        // Fills the whole key with the counter, 1 for a test's first device and 2 for its second,
        // so that the devices of a test differ. Being a single byte, it has 256 values before keys
        // repeat.
        device.key.fill(++devices);
        if (!state.empty())
            store
                ->execute("INSERT INTO remote_devices VALUES(?1,'Phone',?2,?3,'control',?1,1)", hexText(device.key),
                          state, permission)
                .value();
        return device;
    }

    static Requester remote(const RemoteDevice& device)
    {
        return {.road = Requester::Road::remote, .device = device};
    }

    // "ok", or the refusal and what the client could learn from it.
    std::string check(TestCall& call)
    {
        // The call comes by reference, so a test can look at it afterwards, as with `dispatched`,
        // or have the same one judged again.
        const Outcome verdict = access.check(call);
        return verdict ? "ok" : std::string(errorName(verdict.error()));
    }

    std::string check(const std::string& json, const Requester& by)
    {
        TestCall call(json, by);
        return check(call);
    }

    const core::SessionTarget own = addSession(1);
    const AgentIdentity agent{own.session, own.incarnation};
    const HostId host = own.host;
    SessionProcesses sessions;
    OwnerConfirmations confirmations;
    // `isOwnerApp` says no to everyone, so nobody counts as the owner's app once `isEnforced` is
    // set. That gives the second requester its P where the first has a plus, as for host.rename.
    OwnerAppRule ownerApp{.isEnforced = false, .isOwnerApp = [](const Requester&) { return false; }};
    Access access{{*store, host, sessions, confirmations, ownerApp}};
    Byte devices = 0;
};

TEST_F(AccessRules, GiveEachRequesterItsMethodsAndNoOthers)
{
    // The position here is the index into the verdicts: a requester inserted in the middle shifts
    // those after it, and all rows have to follow. The agent's socket has only the road set and no
    // agent identity, so it is judged apart from the agent itself.
    const struct {
        std::string_view name;
        Requester requester;
        bool isEnforced = false;
    } requesters[] = {
        {"owner", {}},
        {"owner, whose app alone counts", {}, true},
        {"stray process", {.process = ::getpid(), .limited = true}},
        {"stray process of the host's group", {.limited = true, .originDetached = true}},
        {"agent's socket", {.road = Requester::Road::agent}},
        {"agent", {.agent = agent, .limited = true}},
        {"device that controls", remote(device("approved"))},
        {"device that views", remote(device("approved", "view"))},
        {"device not approved yet", remote(device("pending"))},
        {"revoked device", remote(device("revoked"))},
        {"invited device", remote(device("", "", RemoteDevice::Credential::invitation))},
        {"browser with a preview", remote(device("", "", RemoteDevice::Credential::previewGrant))},
    };
    const std::string hostText = own.host.text();
    const std::string session = own.session.text();
    const std::string incarnation = own.incarnation.text();
    std::size_t methods = 0;
    for (const auto& [verdicts, names] : table) {
        std::istringstream words{std::string(names)};
        for (std::string name; words >> name; ++methods) {
            for (std::size_t index = 0; index < std::size(requesters); ++index) {
                const auto& [who, requester, isEnforced] = requesters[index];
                // A device names itself here, so the plus for device.revoke covers only a device
                // that removes itself. Removing another has its own test below.
                const std::string key = requester.device ? hexText(requester.device->key) : "";
                HostRequest request{.id = "a", .op = methodNamed(name).value(), .commandId = "c", .device = key};
                // The home methods name their session by `session` instead of a full target.
                // Memory of its own session is something an agent may change, so its column can
                // expect a pass; instructions would be refused.
                if (request.op == Method::HomeShow || request.op == Method::HomeSet) {
                    request.session = session;
                    request.memory = "x";
                } else
                    request.target = SessionReference{hostText, session, incarnation};
                // Set anew for each requester and before the check, as `access` reads the rule by
                // reference. Otherwise the enforcement meant for the second requester would carry
                // over to those after it.
                ownerApp.isEnforced = isEnforced;
                Arena arena;
                Call call{.request = request, .requester = requester, .correlation = {}, .now = {}, .arena = arena};
                const Outcome verdict = access.check(call);
                // For host.rename and the revoked device, index 9 picks X, which becomes
                // DeviceRevoked. For the owner, index 0 picks the plus, which isn't found and
                // becomes "ok".
                const auto refusal =
                    std::ranges::find(refusals, verdicts[index], [](const auto& each) { return each.first; });
                EXPECT_EQ(verdict ? "ok" : errorName(verdict.error()),
                          refusal == std::end(refusals) ? "ok" : errorName(refusal->second))
                    << name << ", " << who;
            }
        }
    }
    // Ties the table to the list of methods: a method added without a row, or a name listed twice,
    // makes the counts differ.
    EXPECT_EQ(methods, methodCount);
}

TEST_F(AccessRules, KeepAgentsToTheirOwnTree)
{
    const core::SessionTarget child = addChild(2, own, "child");
    const core::SessionTarget grandchild = addChild(3, child, "grandchild");
    const core::SessionTarget stranger = addSession(4);
    const Requester by{.agent = agent, .limited = true};
    const auto stop = [&](const core::SessionTarget& target) {
        return check(
            fmt::format(R"({{"id":"a","op":"session.stop","command_id":"c","target":{{"host":"{}","session":"{}",)"
                        R"("incarnation":"{}"}}}})",
                        target.host.text(), target.session.text(), target.incarnation.text()),
            by);
    };
    // Two steps below the agent's session, so this shows that the whole descent counts and not
    // just direct children.
    EXPECT_EQ(stop(grandchild), "ok");
    EXPECT_EQ(stop(stranger), "AgentOutOfTree");
    // A missing target is refused, not taken to mean the agent's own session.
    EXPECT_EQ(check(R"({"id":"a","op":"session.stop","command_id":"c"})", by), "InvalidTarget");
    // The table lets agents use session.list, so it is the token in the request that gets this one
    // refused.
    EXPECT_EQ(check(R"({"id":"a","op":"session.list","agent_token":"t"})", by), "AgentRefused");

    const auto home = [&](const core::SessionTarget& target, std::string_view change) {
        return check(fmt::format(R"({{"id":"a","op":"home.set","command_id":"c","session":"{}",{}}})",
                                 target.session.text(), change),
                     by);
    };
    EXPECT_EQ(home(own, R"("append_memory":"x")"), "ok");
    EXPECT_EQ(home(own, R"("instructions":"x")"), "AgentPermissionDenied");
    // Both members together make the request invalid in itself, and that is told before the
    // question whether an agent may set instructions.
    EXPECT_EQ(home(own, R"("instructions":"x","memory":"y")"), "InvalidRequest");
    // Being above a session in the tree is enough to stop it, but not to write its memory.
    EXPECT_EQ(home(child, R"("memory":"y")"), "AgentPermissionDenied");

    // `by` still carries the same identity, so the refusal comes from looking the agent up again
    // at each check, and it holds even for its own session.
    sessions.remove(agent);
    EXPECT_EQ(stop(own), "AgentEnded");
}

TEST_F(AccessRules, LetNoAgentAnswerItselfOrTakeBackWhatOthersSaid)
{
    const core::SessionTarget child = addChild(2, own, "child");
    // `more` follows a comma in the text, so it has to hold at least one member.
    const auto ask = [&](std::string_view op, const core::SessionTarget& target, std::string_view more) {
        return check(fmt::format(R"({{"id":"a","op":"session.{}","command_id":"c","target":{{"host":"{}","session":"{}",)"
                                 R"("incarnation":"{}"}},{}}})",
                                 op, target.host.text(), target.session.text(), target.incarnation.text(), more),
                     {.agent = agent, .limited = true});
    };
    constexpr std::string_view answer = R"("provider_request_id":"r","data":"Yes")";
    EXPECT_EQ(ask("answer", own, answer), "AgentPermissionDenied");
    EXPECT_EQ(ask("answer", child, answer), "ok");

    // Queues a task for the child whose text always claims the agent's session as its sender. Only
    // a nonempty `sender` puts a grant on the command, and the verdict goes by that: "own" has
    // one, "persons" and "note-1" have none.
    const auto enqueue = [&](std::string_view id, std::string_view sender) {
        NewCommand message = command(id, child);
        if (!sender.empty())
            message.grant = GrantCover{sender, "own-agents", "own tree"};
        const std::string text = fmt::format(R"({{"sender":"{}","id":"{}"}})", own.session.text(), id);
        inTransaction([&] { return enqueueTask(*store, message, text, false); }).value();
    };
    enqueue("persons", "");
    enqueue("note-1", "");
    enqueue("own", own.session.text());
    // Either member can name the task to take back, and both have to lead to the same look at who
    // sent it. Judging removes no task, so the second round finds the same three.
    for (const std::string_view member : {"queued", "data"}) {
        const auto takeBack = [&](std::string_view id) {
            return ask("unqueue", child, fmt::format(R"("{}":"{}")", member, id));
        };
        EXPECT_EQ(takeBack("persons"), "AgentPermissionDenied") << "whatever its text pretends";
        EXPECT_EQ(takeBack("note-1"), "AgentPermissionDenied");
        EXPECT_EQ(takeBack("own"), "ok");
    }
}

TEST_F(AccessRules, AskTheOwnerForWhatTheyAloneDecide)
{
    const auto self = korvo_host_process_snapshot(::getpid()).value().identity;
    // The start time goes with the process number because numbers are reused; together they name
    // this very process.
    const Requester by{.process = self.id, .processStart = self.started, .limited = true};
    const std::string id(32, 'a');
    const auto request = [&](std::string_view more) {
        return fmt::format(R"({{"id":"a","op":"contact.revoke","command_id":"c","owner_confirmation":"{}"{}}})", id,
                           more);
    };
    // Leaves out the contact. What the request needs is checked before the owner is asked, so they
    // get no question about an incomplete one.
    EXPECT_EQ(check(request(""), by), "InvalidContact") << "and nothing is opened";
    EXPECT_EQ(confirmations.find(id), nullptr);

    const std::string whole = request(fmt::format(R"(,"contact":"{}")", std::string(64, 'b')));
    TestCall judged(whole, by);
    judged.call.onlyJudged = true;
    EXPECT_EQ(check(judged), "OwnerProofRequired");
    EXPECT_EQ(confirmations.find(id), nullptr) << "a request that isn't run asks nobody";

    // A new call with the same text, this time not marked as only judged, opens the confirmation
    // that the next line looks up.
    EXPECT_EQ(check(whole, by), "OwnerConfirmationRequired");
    ASSERT_TRUE(confirmations.confirm(id, confirmations.find(id)->phrase, judged.call.now.monotonic));
    // Judging doesn't use up the owner's word; if it did, the run that follows would be refused.
    EXPECT_EQ(check(judged), "ok");
    TestCall run(whole, by);
    EXPECT_EQ(check(run), "ok");
    EXPECT_EQ(check(run), "ok") << "the same request, served again";
    // A new call with the same text is another request, and the owner's word was spent on `run`.
    EXPECT_EQ(check(whole, by), "OwnerConfirmationUsed");
}

TEST_F(AccessRules, LetWhoEntersAContainerPairADevice)
{
    const auto self = korvo_host_process_snapshot(::getpid()).value().identity;
    const Requester by{.process = self.id, .processStart = self.started, .limited = true};
    const auto ask = [&](std::string_view op) {
        return check(fmt::format(R"({{"id":"a","op":"{}","command_id":"c"}})", op), by);
    };
    // Captured by reference, so flipping it changes the answer of the rule that is already in
    // place.
    bool hasEntered = false;
    ownerApp.isFromOutside = [&](const Requester&) { return hasEntered; };
    EXPECT_EQ(ask("device.invite"), "OwnerProofRequired");
    hasEntered = true;
    EXPECT_EQ(ask("device.invite"), "ok");
    // Coming from outside helps with pairing a device, while renaming the host still takes the
    // owner's proof.
    EXPECT_EQ(ask("host.rename"), "OwnerProofRequired");
    // `hasEntered` stays true, so the refusal that follows comes from the key alone: once there is
    // one, coming from outside is no longer enough.
    ownerApp.hasKey = true;
    EXPECT_EQ(ask("device.invite"), "OwnerProofRequired");
}

TEST_F(AccessRules, LetADeviceRemoveAnotherOnlyWithTheOwnersWord)
{
    const RemoteDevice first = device("approved");
    const std::string second = hexText(device("approved").key);
    const auto revoke = [&](std::string_view key, std::string_view more = "") {
        return check(fmt::format(R"({{"id":"a","op":"device.revoke","command_id":"c","device":"{}"{}}})", key, more),
                     remote(first));
    };
    EXPECT_EQ(revoke(hexText(first.key)), "ok") << "itself";
    EXPECT_EQ(revoke(second), "OwnerProofRequired");
    // 64 digits have the form of a key, but no stored device has this one. The single digit in the
    // next check already fails on its form.
    EXPECT_EQ(revoke(std::string(64, 'f')), "UnknownDevice");
    EXPECT_EQ(revoke("f"), "InvalidDevice");
    const std::string id(32, 'a');
    EXPECT_EQ(revoke(second, fmt::format(R"(,"owner_confirmation":"{}")", id)), "OwnerConfirmationRequired");
    // Phone appears twice because the fixture stores its devices under that one name. The match
    // ends at the separator and leaves open what comes after it.
    EXPECT_THAT(confirmations.find(id)->phrase, HasSubstr("Remove the device Phone, asked by Phone · "));
}

TEST_F(AccessRules, TellWhetherARefusedCommandHadRunBefore)
{
    // Leaves the trace of an earlier try that failed, under the id that the first call uses.
    store
        ->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) "
                  "VALUES('old',x'','','','host.rename','failed')")
        .value();
    // The two calls differ only in their command id and get the same refusal, so a difference in
    // `dispatched` can only come from the stored row.
    TestCall old(R"({"id":"a","op":"host.rename","command_id":"old"})", {.limited = true});
    TestCall fresh(R"({"id":"a","op":"host.rename","command_id":"new"})", {.limited = true});
    EXPECT_EQ(check(old), "OwnerProofRequired");
    // Tells the client not to take the refusal as a sign that the command never did anything.
    EXPECT_TRUE(old.call.dispatched);
    EXPECT_EQ(check(fresh), "OwnerProofRequired");
    EXPECT_FALSE(fresh.call.dispatched);
}

} // namespace
} // namespace korvo::host
