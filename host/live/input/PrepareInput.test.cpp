/*
 * Checks which line an agent gets for a command, or which refusal the command meets, by calling
 * deliverPendingCommand on a session built by hand and rows in a test store. say() only prepares
 * and returns the line or the error's name, while record() also has the result written down by
 * recordInput, so steps that depend on what the store then holds use record(). Within a test the
 * steps build on each other: fields of the session and rows are changed between calls to open or
 * close one gate at a time, so their order matters.
 */
#include "host/live/input/PrepareInput.h"

#include "host/live/LiveSession.h"
#include "host/live/input/ConfigureAgent.h"
#include "host/live/input/InputRecords.h"
#include "host/provider/acp/AgentState.h"
#include "host/request/testing/TestCall.h"
#include "host/session/AgentPermission.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

using testing::TestCall;

// A fresh fixture starts as a Claude session that is ready and has no turn open. The constructor's
// body can call run() because the members below, target and session among them, are initialised
// before it.
class PrepareInputTest : public testing::SessionTest {
protected:
    PrepareInputTest() { beClaude(); }

    void beClaude() { run(ProviderKind::Claude, AgentKind::Claude); }
    void beAcp() { run(ProviderKind::Acp, AgentKind::Acp); }

    // Makes the session look like one whose agent has started. emplace() puts a new agent in place
    // of an earlier one, so a switch to ACP in the middle of a test also forgets the old agent's
    // phase and failure.
    void run(ProviderKind provider, AgentKind kind)
    {
        // The slot has to carry the same target that request() writes into its JSON.
        session.slot.target = target;
        session.slot.provider = provider;
        session.slot.agent.emplace();
        session.runtime.kind = kind;
        session.runtime.conversation = "n";
        session.runtime.isReady = true;
    }

    // Stores a request as if the agent had asked it. `more` is its risk, which is "normal" when
    // left empty; the summary is the same for all of them, and `approvable` is 2 until a test
    // changes it.
    void ask(std::string_view id, std::string_view kind, std::string_view input, std::string_view more = "",
             std::string_view state = "pending")
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state,risk,approvable,summary,"
                       "command_id) VALUES(?,?,?,?,?,?,?,2,?,'earlier')",
                       target.session.text(), target.incarnation.text(), id, kind, input, state,
                       more.empty() ? "normal" : more, "ls -la")
            .value();
    }

    // `more` is pasted behind the target object, so it has to begin with a comma: `,"data":"hi"`
    // gives `…},"data":"hi"}`. The command is "c" in all of these requests, which is why later
    // checks look for "c" in the store.
    std::string request(std::string_view op, std::string_view more = "") const
    {
        return fmt::format(R"({{"id":"1","op":"session.{}","command_id":"c","target":{{"host":"{}","session":"{}",)"
                           R"("incarnation":"{}"}}{}}})",
                           op, target.host.text(), target.session.text(), target.incarnation.text(), more);
    }

    // The agent's line, or why it gets none.
    std::string say(std::string_view op, std::string_view more = "", std::string* detail = nullptr)
    {
        TestCall call(request(op, more));
        const auto delivery = deliverPendingCommand(call, session, services);
        // Read after the call, which is what fills it in. It is read on success as well, so a test
        // may ask for it either way.
        if (detail)
            *detail = json::toText(call.call.detail).value();
        return delivery ? delivery->line : std::string(errorName(delivery.error()));
    }

    // Has it written down, too.
    std::string record(std::string_view op, std::string_view more = "")
    {
        TestCall call(request(op, more));
        const auto delivery = deliverPendingCommand(call, session, services);
        if (!delivery)
            return std::string(errorName(delivery.error()));
        // The command's id has to be the one in the request, "c". An empty string means that it
        // was written down, so success is checked with `""`.
        const Outcome outcome = inTransaction([&] { return recordInput(*store, command("c", target), *delivery); });
        return std::string(outcome ? "" : errorName(outcome.error()));
    }

    // Offers a select that stands on "good" and a switch that is on, both under the revision "r1".
    // A change has to name that revision and fit these options to be accepted.
    void offerSettings()
    {
        const std::array<acp::ConfigChoice, 2> choices{{{"fast", "Fast"}, {"good", "Good"}}};
        const std::array<acp::ConfigOption, 2> options{
            {{.id = "model", .name = "Model", .kind = acp::OptionKind::Select, .value = "good", .choices = choices},
             {.id = "web", .name = "Web", .kind = acp::OptionKind::Boolean, .enabled = true}}};
        acp::writeAgentState(*store, target, {.snapshot = acp::Configuration{"r1", options}}).value();
    }

    // Goes to acknowledgeConfiguration and not through say(), because acknowledging writes to the
    // store and gives the agent no line. An empty string again means success.
    std::string acknowledge(std::string_view id)
    {
        const auto change = fmt::format(R"(,"configuration":{{"revision":"r1","acknowledge":"{}"}})", id);
        TestCall call(request("configure", change));
        const Outcome outcome = inTransaction([&] { return acknowledgeConfiguration(call, session, *store); });
        return std::string(outcome ? "" : errorName(outcome.error()));
    }

    // Fits what offerSettings() offers: the revision is the same, and "fast" is a choice other
    // than the present "good".
    static constexpr std::string_view faster =
        R"(,"configuration":{"revision":"r1","id":"model","kind":"select","value":"fast"})";

    // Has to stand before `services`, which keeps a reference to its host. Members are initialised
    // in the order in which they are declared.
    core::SessionTarget target = addSession(1);
    LiveSession session;
    // Binds to the store while the members are being initialised, so the base class must have made
    // the store by then.
    InputServices services{*store, target.host, "/state/"};
    Arena arena;
};

// All gates are closed at once and then opened one by one. Each refusal thereby shows that its
// gate is looked at before those that are still closed, so moving a step changes what the test
// proves.
TEST_F(PrepareInputTest, TheFirstGateThatIsClosedSaysWhy)
{
    // Already handled, so that an approval still has something against it once the agent is ready.
    ask("done", "approval", "{}", "", "handled");
    session.slot.stopRequested = true;
    session.runtime.isReady = false;
    session.runtime.hasUncertainInput = true;
    session.slot.agent->failure.emplace();
    // Stands for input that was prepared but hasn't been written to the agent yet.
    session.delivery = std::make_unique<InputDelivery>();

    const std::string about = R"(,"provider_request_id":"done")";
    const std::string text = R"(,"data":"hi")";
    EXPECT_EQ(say("approve", about), "SessionStopping");
    EXPECT_EQ(say("interrupt"), "ProviderInitializing") << "a stopping agent can still be interrupted";
    session.slot.stopRequested = false;
    EXPECT_EQ(say("approve", about), "ProviderInitializing");
    session.runtime.isReady = true;
    std::string detail;
    // The state of the request is what an approval hears about, although input is uncertain and
    // the agent has failed. A message, right after, is stopped by those two instead.
    EXPECT_EQ(say("approve", about, &detail), "ApprovalAlreadyHandled");
    EXPECT_EQ(detail, R"({"request":"done","kind":"approval","state":"handled"})");
    EXPECT_EQ(say("message", text), "ProviderInputUncertain");
    session.runtime.hasUncertainInput = false;
    EXPECT_EQ(say("message", text), "ProviderFailed");
    session.slot.agent->failure.reset();
    EXPECT_EQ(say("message", text), "InputBusy");

    TestCall interrupt(request("interrupt"));
    // While input is still waiting, an interrupt has nothing to tell the agent: it takes that
    // input back, and its line is empty. say() would show just the empty line, so the delivery is
    // looked at directly.
    const InputDelivery takesBack = deliverPendingCommand(interrupt, session, services).value();
    EXPECT_TRUE(takesBack.cancelsWaitingInput && takesBack.line.empty());
    session.delivery.reset();
    EXPECT_TRUE(say("message", text).contains("hi"));
    // Busy for the other reason: nothing waits any more, but a turn is open. The interrupt now
    // does have a line for the agent.
    session.slot.agent->tracker.phase = TurnPhase::Working;
    EXPECT_EQ(say("message", text), "InputBusy");
    EXPECT_TRUE(say("interrupt").contains("interrupt"));
    session.slot.agent.reset();
    EXPECT_EQ(say("message", text), "StructuredProviderRequired");
}

TEST_F(PrepareInputTest, AMessageBeginsATurn)
{
    TestCall call(request("message", R"(,"data":"hi")"));
    const InputDelivery delivery = deliverPendingCommand(call, session, services).value();
    EXPECT_TRUE(delivery.beginsTurn);
    EXPECT_EQ(delivery.text, "hi");
    // 30 seconds in nanoseconds, counted from the call's own time, so the comparison is exact
    // however slowly the test runs.
    EXPECT_EQ(delivery.deliverBy, call.call.now.monotonic + 30'000'000'000);

    EXPECT_EQ(say("message"), "EmptyInput");
    // Well formed, but no asset with this id was stored.
    EXPECT_EQ(say("message", R"(,"data":"hi","assets":["00000000000000000000000000000001"])"), "AssetNotFound");

    // What the line has besides the text: its whole length less the two letters of "hi". With 100
    // bytes around it, a line of 65'536 would need 65'436 letters. An "x" needs no escaping in
    // JSON, so each letter adds exactly one byte.
    const std::size_t around = delivery.line.size() - 2;
    const auto ofLength = [&](std::size_t length) {
        return fmt::format(R"(,"data":"{}")", std::string(length - around, 'x'));
    };
    // The limit applies to the whole line, not to the text alone, and a line of exactly that
    // length still passes. One letter more is refused, and the detail gives both numbers.
    EXPECT_EQ(say("message", ofLength(65'536)).size(), 65'536);
    std::string detail;
    EXPECT_EQ(say("message", ofLength(65'537), &detail), "InputLimit");
    EXPECT_EQ(detail, R"({"limit":65536,"size":65537})");
}

TEST_F(PrepareInputTest, FilesGoAlongInTheWayThatTheAgentTakes)
{
    const std::string id(32, 'a');
    // Names the same session and incarnation as the target. It is kept as text because the record
    // of the message is compared with it character by character further down.
    const std::string descriptor =
        fmt::format(R"({{"version":1,"target":{{"host":"{}","session":"{}","incarnation":"{}"}},"asset_id":"{}",)"
                    R"("sha256":"{}","size":3,"name":"a b.png","mime":"image/png"}})",
                    target.host.text(), target.session.text(), target.incarnation.text(), id, std::string(64, 'b'));
    store->execute("INSERT INTO assets(id,session,incarnation,descriptor,size,state,offset) VALUES(?,?,?,?,3,?,3)", id,
                   target.session.text(), target.incarnation.text(), descriptor, "ready")
        .value();
    const std::string message = fmt::format(R"(,"data":"see","assets":["{}"])", id);
    // Claude is told in the text where the files lie, under the state folder of `services`. No
    // such file is made here, so preparing the line can't depend on its content.
    EXPECT_TRUE(say("message", message)
                    .contains(fmt::format(R"("content":"see\n\nAttached files (readable): /state/assets/{}/{}/a b.png )"
                                          R"((image/png, 3 bytes)\n")",
                                          target.session.text(), id)));
    EXPECT_EQ(record("message", message), "");
    // The text is recorded as the person wrote it, "see", without the list of files that was added
    // for the agent.
    EXPECT_EQ(rows("SELECT command,text,descriptors FROM message_assets"), "c|see|[" + descriptor + "]");
    // Recording the message also marks the asset as referenced.
    EXPECT_EQ(rows("SELECT referenced FROM assets"), "1");

    beAcp();
    // Capabilities with nothing switched on, so a picture is refused before anything is built.
    acp::writeAgentState(*store, target, {.capabilities = acp::Capabilities{}}).value();
    EXPECT_EQ(say("message", message), "ACPMediaUnsupported");
    acp::writeAgentState(*store, target, {.capabilities = acp::Capabilities{.image = true}}).value();
    TestCall call(request("message", message));
    // With pictures allowed, the files go into the prompt itself, so the delivery has yet to be
    // built and say() would have no finished line to show.
    EXPECT_TRUE(deliverPendingCommand(call, session, services).value().needsBuilding());
}

// Each kind of decision turns into a control response that carries the id of the request, so the
// agent can tell which of its questions is meant.
TEST_F(PrepareInputTest, ThePersonsWordReachesTheAgentThatAsked)
{
    ask("a", "approval", R"({"command":"ls -la"})");
    ask("q", "question", R"({"questions":[{"question":"Why?"}]})");
    const std::string toA = R"(,"provider_request_id":"a")";
    const std::string toQ = R"(,"provider_request_id":"q")";
    // An approval hands the agent's own input back unchanged as `updatedInput`.
    EXPECT_EQ(say("approve", toA), R"({"type":"control_response","response":{"subtype":"success","request_id":"a",)"
                                   R"("response":{"behavior":"allow","updatedInput":{"command":"ls -la"}}}})"
                                   "\n");
    EXPECT_TRUE(say("deny", toA + R"(,"data":"not \"now\"")").contains(R"("behavior":"deny","message":"not \"now\"")"));
    // The answer is filed under the text of the question, and the questions go back along with it.
    EXPECT_TRUE(say("answer", toQ + R"(,"data":"because")")
                    .contains(R"("updatedInput":{"questions":[{"question":"Why?"}],"answers":{"Why?":"because"}})"));

    // First no request is named, then one that isn't in the store. After that the request exists,
    // but the operation doesn't fit its kind: a question can't be approved, nor an approval
    // answered.
    EXPECT_EQ(say("approve"), "InvalidRequest");
    EXPECT_EQ(say("approve", R"(,"provider_request_id":"b")"), "UnknownApproval");
    EXPECT_EQ(say("approve", toQ), "QuestionNeedsAnswer");
    EXPECT_EQ(say("answer", toA + R"(,"data":"yes")"), "ApprovalNeedsDecision");
    EXPECT_EQ(say("approve", toA + R"(,"for_session":true)"), "GrantsNotInThisBuild");
    EXPECT_EQ(say("deny", toA + R"(,"veto_only":true)"), "NoVetoWindow");

    // Written down, it can't be decided once more.
    EXPECT_EQ(record("approve", toA), "");
    // Writing it down moves the request out of "pending" and ties it to the command that decided
    // it. A person at this host shows as no device, local and not automatic.
    EXPECT_EQ(rows("SELECT state,command_id,decision FROM provider_requests WHERE id='a'"),
              R"(uncertain|c|{"device":null,"local":true,"answer":null,"decision":{"grant":"owner",)"
              R"("outcome":"approved","rule":"person approved once"},"shape":null,"automatic":false})");
    EXPECT_EQ(say("deny", toA), "ApprovalAlreadyHandled") << "it is on its way";
    // The refusal depends on the command that carried the first decision: once that is uncertain,
    // nobody can say whether the agent got it, and the error says so.
    store->execute("UPDATE commands SET state='uncertain'").value();
    EXPECT_EQ(say("deny", toA), "DecisionMayHaveBeenSent");
}

// The counterpart to a person's decision: the same record, but with the asking agent's session as
// the device, not local, and automatic. An answer fills `answer` and leaves `decision` null.
TEST_F(PrepareInputTest, AnAgentsAnswerNamesIt)
{
    ask("q", "question", R"({"questions":[{"question":"Why?"}]})");
    const core::SessionTarget parent = addSession(2);
    // The identity in the call is all that makes this an agent's answer. No row links the two
    // sessions as parent and child.
    TestCall call(request("answer", R"(,"provider_request_id":"q","data":"because")"),
                  {.agent = AgentIdentity{parent.session, parent.incarnation}});
    const InputDelivery delivery = deliverPendingCommand(call, session, services).value();
    EXPECT_EQ(delivery.request->decision,
              fmt::format(R"({{"device":"agent {}","local":false,"answer":"because","decision":null,"shape":null,)"
                          R"("automatic":true}})",
                          parent.session.text()));
}

// Preparing reserves nothing, so two decisions can both be prepared while the request is pending.
// recordInput has to look at the request again, or the later one would overwrite the first.
TEST_F(PrepareInputTest, OfTwoAnswersTheFirstThatIsWrittenCounts)
{
    ask("a", "approval", "{\"command\":\"ls\"}");
    TestCall call(request("deny", R"(,"provider_request_id":"a")"));
    // Prepared before the approval is recorded, written after it.
    const InputDelivery late = deliverPendingCommand(call, session, services).value();
    EXPECT_EQ(record("approve", R"(,"provider_request_id":"a")"), "");
    const Outcome second = inTransaction([&] { return recordInput(*store, command("d", target), late); });
    EXPECT_EQ(second.error(), Error::ApprovalAlreadyHandled);
    // The refused command "d" leaves no row behind.
    EXPECT_EQ(rows("SELECT id FROM commands"), "c");
}

// `surface` says where the person decided and `shown` what they saw there. From outside, an
// approval passes only if that matches the request, while a denial asks for less.
TEST_F(PrepareInputTest, WhatCantBeSeenOrUndoneIsntApprovedLightly)
{
    ask("safe", "approval", R"({"command":"ls -la","description":"list"})");
    // A folder beside the command is enough to make it unreviewed from outside, whereas the
    // description in "safe" isn't.
    ask("more", "approval", R"({"command":"ls -la","cwd":"/"})");
    ask("harm", "approval", R"({"command":"ls -la"})", "destructive");
    // With the 14 characters around it, the input is 786'446 bytes long. That is too much to
    // approve even without a surface named, but it can still be denied.
    ask("huge", "approval", fmt::format(R"({{"command":"{}"}})", std::string(786'432, 'x')));
    ask("q", "question", R"({"questions":[{"question":"Why?"}]})");
    const struct {
        std::string_view op;
        std::string_view id;
        std::string_view more;
        // Empty where the agent is to get a line.
        std::string_view error;
    } cases[] = {
        {"approve", "safe", R"(,"surface":"outside","shown":"ls -la")", ""},
        {"approve", "safe", R"(,"surface":"outside_complete","shown":"ls")", "OutsideDecisionChanged"},
        {"approve", "safe", R"(,"surface":"outside")", "OutsideDecisionChanged"},
        {"approve", "more", R"(,"surface":"outside","shown":"ls -la")", "OutsideDecisionUnreviewed"},
        {"approve", "harm", R"(,"surface":"outside","shown":"ls -la")", "OutsideDecisionDestructive"},
        {"deny", "harm", R"(,"surface":"outside")", ""},
        {"answer", "q", R"(,"surface":"outside","data":"x")", "OutsideDecisionQuestion"},
        {"deny", "q", R"(,"surface":"outside")", "OutsideDecisionQuestion"},
        {"approve", "harm", R"(,"surface":"conversation")", "ConfirmationRequired"},
        {"approve", "harm", R"(,"confirm":"approve")", ""},
        {"approve", "huge", "", "ApprovalDetailsUnavailable"},
        {"deny", "huge", "", ""},
    };
    for (const auto& [op, id, more, error] : cases) {
        const std::string said = say(op, fmt::format(R"(,"provider_request_id":"{}"{})", id, more));
        // A line for the agent is a JSON object and so begins with a brace, which no error's name
        // does. Lines are reduced to an empty string, so one comparison serves both outcomes.
        EXPECT_EQ(said.starts_with('{') ? "" : said, error) << op << ' ' << id << more;
    }
    // Takes back what ask() set, and now even "safe", which passed from outside above, can't be
    // approved.
    store->execute("UPDATE provider_requests SET approvable=0").value();
    EXPECT_EQ(say("approve", R"(,"provider_request_id":"safe")"), "ApprovalDetailsUnavailable");
}

// Starts from "manual", against which "unchanged" is measured. The refusals come before any switch
// is recorded, because a recorded one stands in the way of the next.
TEST_F(PrepareInputTest, AModeIsSwitchedWhileTheAgentRests)
{
    session.runtime.permission = "manual";
    EXPECT_EQ(say("permission"), "InvalidRequest");
    EXPECT_EQ(say("permission", R"(,"mode":"ask")"), "UnsupportedPermissionMode");
    EXPECT_EQ(say("permission", R"(,"mode":"bypassPermissions")"), "PermissionModeStartOnly");
    EXPECT_EQ(say("permission", R"(,"mode":"acceptEdits")"), "PermissionConfirmationRequired");
    EXPECT_EQ(say("permission", R"(,"mode":"manual")"), "PermissionModeUnchanged");
    // An agent that waits is still within its turn, so the mode can't be switched. Only the
    // finished phase below lets it through.
    session.slot.agent->tracker.phase = TurnPhase::Waiting;
    EXPECT_EQ(say("permission", R"(,"mode":"plan")"), "PermissionSwitchTurnRunning");
    session.slot.agent->tracker.phase = TurnPhase::Finished;

    EXPECT_EQ(record("permission", R"(,"mode":"plan")"), "");
    const auto permission = readAgentPermission(*store, target.session, arena).value().value();
    // Recording the switch doesn't complete it: it stays open under the command "c", and another
    // mode is refused as long as it does.
    EXPECT_EQ(permission.phase, PermissionPhase::Awaiting);
    EXPECT_EQ(permission.requested, "plan");
    EXPECT_EQ(permission.command, "c");
    EXPECT_EQ(say("permission", R"(,"mode":"dontAsk")"), "PermissionSwitchPending");
}

TEST_F(PrepareInputTest, ASettingIsChangedOnceItsLastChangeIsClear)
{
    // The agent is still Claude here, which takes no such settings. As an ACP agent it is refused
    // for another reason, that it hasn't offered any yet.
    EXPECT_EQ(say("configure", faster), "UnsupportedACPConfiguration");
    beAcp();
    EXPECT_EQ(say("configure", faster), "ACPConfigurationUnavailable");
    offerSettings();

    // The first three are well formed but don't fit the offer: an old revision, an unknown value,
    // another kind. The last three are wrong in themselves: no kind, a switch that also has a
    // value, an acknowledgement that also names a setting.
    const std::pair<std::string_view, std::string_view> refused[] = {
        {R"("revision":"r0","id":"model","kind":"select","value":"fast")", "ACPConfigurationChanged"},
        {R"("revision":"r1","id":"model","kind":"select","value":"slow")", "ACPConfigurationChanged"},
        {R"("revision":"r1","id":"model","kind":"mode","value":"fast")", "ACPConfigurationChanged"},
        {R"("revision":"r1","id":"model","value":"fast")", "InvalidACPConfiguration"},
        {R"("revision":"r1","id":"web","kind":"boolean","enabled":true,"value":"on")", "InvalidACPConfiguration"},
        {R"("revision":"r1","acknowledge":"c","id":"web")", "InvalidACPConfiguration"},
    };
    for (const auto& [members, error] : refused)
        EXPECT_EQ(say("configure", fmt::format(R"(,"configuration":{{{}}})", members)), error) << members;

    EXPECT_EQ(record("configure", faster), "");
    // An open change blocks both another change and a message, since it would decide under which
    // setting the prompt is worked on.
    EXPECT_EQ(say("configure", faster), "ACPConfigurationUncertain");
    EXPECT_EQ(say("message", R"(,"data":"hi")"), "ACPConfigurationUncertain");

    // Only the open change itself can be acknowledged, and not while its answer is awaited.
    EXPECT_EQ(acknowledge("other"), "ACPConfigurationUncertain");
    EXPECT_EQ(acknowledge("c"), "ACPConfigurationAwaiting");
    auto answered = acp::readSettingChange(*store, "c", arena).value().value();
    // The change keeps the options as they were when it was made, both of them and not just the
    // one that is changed.
    EXPECT_EQ(answered.reviewed.options.size(), 2);
    // Set by hand in place of an agent's answer. From this phase on the change can be
    // acknowledged, which clears the way for messages.
    answered.phase = acp::SettingPhase::Different;
    acp::writeSettingChange(*store, answered).value();
    EXPECT_EQ(acknowledge("c"), "");
    EXPECT_EQ(acknowledge("c"), "ACPConfigurationChanged") << "there is none left";
    EXPECT_TRUE(say("message", R"(,"data":"hi")").contains("session/prompt"));
}

// After a crash no answer will come, so a change could stay awaited for good. What frees it is the
// state of its command: "c" is refused while that is undecided and accepted once it is uncertain.
TEST_F(PrepareInputTest, AChangeThatACrashCutShortDoesntStandInTheWayForever)
{
    beAcp();
    offerSettings();
    EXPECT_EQ(record("configure", faster), "");
    EXPECT_EQ(acknowledge("c"), "ACPConfigurationAwaiting");
    store->execute("UPDATE commands SET state='uncertain'").value(); // as the next start does
    EXPECT_EQ(acknowledge("c"), "");
    // The offer was never rewritten, so the same change still fits revision "r1".
    EXPECT_TRUE(say("configure", faster).contains("fast"));
}

// The grants belong to the parent and the messages go to the child, so a grant has to reach down
// the tree to count here.
TEST_F(PrepareInputTest, AUsedUpBudgetHoldsWhatWouldMakeTheAgentWork)
{
    const core::SessionTarget parent = addSession(2);
    store->execute("INSERT INTO session_parents VALUES(?,?,?,'child',0)", target.session.text(), parent.session.text(),
                   parent.incarnation.text())
        .value();
    const auto grant = [&](std::string_view id, std::string_view scope, std::string_view policy) {
        store->execute("INSERT INTO agent_grants(id,session,scope,policy,created_by) VALUES(?,?,?,?,'')", id,
                       parent.session.text(), scope, policy)
            .value();
    };
    const std::string text = R"(,"data":"hi")";
    // Covers the parent's own session but not its tree. "free" does reach the child, but puts no
    // number on the turns.
    grant("own", "session", R"({"budgets":{"turns":1}})");
    grant("crossing", "tree", R"({"scope":"session","expires_at":1,"level":2,"crossing":{}})");
    grant("free", "tree", R"({"budgets":{"turns":null}})");
    EXPECT_TRUE(say("message", text).contains("hi")) << "none of them holds for this session";

    grant("tree", "tree", R"({"budgets":{"turns":1}})");
    std::string detail;
    // Asked twice on purpose: the same command is held again, yet the store below has a single
    // decision for it.
    EXPECT_EQ(say("message", text, &detail), "GrantInputRequired");
    EXPECT_EQ(say("message", text), "GrantInputRequired");
    EXPECT_EQ(detail, R"({"grant":"tree","rule":"budget"})");
    EXPECT_EQ(rows("SELECT request,grant_id,rule,outcome FROM grant_decisions"), "c|tree|budget|held");
    // An interrupt doesn't make the agent work, so the budget doesn't hold it.
    EXPECT_TRUE(say("interrupt").contains("interrupt"));
    // Grants are looked up anew for each call. The same command "c" now passes, although a
    // decision to hold it was written earlier.
    store->execute("UPDATE agent_grants SET revoked=1").value();
    EXPECT_TRUE(say("message", text).contains("hi"));
}

} // namespace
} // namespace korvo::host
