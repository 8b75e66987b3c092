/*
 * Tests what a client is told about one session. Each test writes rows and meta texts straight
 * into the store, builds a `session.status` request as JSON and compares the reply as text, down
 * to the order of its members. A refusal comes back from `ask` as the bare name of the error, so
 * that the same helper serves both outcomes. `testing::faultOfStatus` then checks the reply from
 * the side of a reader and gives an empty string when it finds nothing wrong.
 */
#include "host/view/SessionStatusReply.h"

#include "host/session/SessionTransitions.h"
#include "host/store/Meta.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/SessionViewTest.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// Adds to the common fixture what a status needs: a request for one run, and short ways to store
// what the reply is made of.
class SessionStatuses : public testing::SessionViewTest {
protected:
    // `members` is pasted right before the closing brace, so it has to start with a comma, as in
    // `,"state_log":true`. The doubled braces are how fmt writes single ones.
    std::string requestFor(const core::SessionTarget& session, std::string_view members = "")
    {
        return fmt::format(R"({{"id":"a","op":"session.status","target":{{"host":"{}","session":"{}","incarnation":"{}"}}{}}})",
                           session.host.text(), session.session.text(), session.incarnation.text(), members);
    }

    // Gives the JSON of the reply, or the name of the error if there is none.
    std::string status(const core::SessionTarget& session, std::string_view members = "")
    {
        return ask(requestFor(session, members), [this](Call& call) { return replySessionStatus(call, sources()); });
    }

    // Stores a request without naming its state, so it gets the default of the column, which
    // replies tell as "pending". `input` goes in as it is, which lets a test store more than a
    // reply can carry.
    void addRequest(const core::SessionTarget& session, std::string_view id, std::string_view input,
                    std::string_view kind = "approval", std::string_view risk = "destructive")
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,risk,approvable) "
                       "VALUES(?,?,?,?,?,?,1)",
                       session.session.text(), session.incarnation.text(), id, kind, input, risk)
            .value();
    }

    // The key names the session but not its run, as in "commands/v1/<session>". What holds for one
    // run only must therefore name that run inside the value.
    void keep(std::string_view family, const core::SessionTarget& session, std::string_view value)
    {
        writeMetaText(*store, fmt::format("{}/v1/{}", family, session.session.text()), value).value();
    }
};

TEST_F(SessionStatuses, TellOfANewSessionWithoutGuessing)
{
    const core::SessionTarget session = addSession(1, "terminal");
    // The whole reply is compared, so a new, renamed or moved member fails here first. What isn't
    // known yet is told as "uncertain", as an empty text or as an empty list, while the members
    // stay in place.
    EXPECT_EQ(status(session),
              fmt::format(R"({{"id":"a","ok":true,"target":{{"host":"{}","session":"{}","incarnation":"{}"}},)"
                          R"("session_state":"uncertain","state_seq":0,"provider":"terminal",)"
                          R"("project":"/home/me/project","shell":"agent","state":"running","cursor":0,)"
                          R"("provider_session_id":"","agent_state":"","turn_id":"","pending_requests":[],)"
                          R"("notifications":[],"settings":{{}}}})",
                          host.text(), session.session.text(), session.incarnation.text()));
    EXPECT_EQ(testing::faultOfStatus(status(session), session), "");
}

TEST_F(SessionStatuses, ShowWhatWaitsForThePerson)
{
    const core::SessionTarget session = addSession(1);
    addRequest(session, "one", R"({"command":"rm -r x"})");
    addRequest(session, "two", R"({"command":"ls"})", "approval", "normal");
    addRequest(session, "three", R"({"questions":[]})", "question", "");
    // Only "one" gets a stored reason. "two" is an approval without such a row and shows the
    // sentence that takes its place.
    store->execute("INSERT INTO grant_reviews(session,incarnation,request,tool,risk_reason) VALUES(?,?,'one','Bash','Why')",
                   session.session.text(), session.incarnation.text())
        .value();
    const std::string reply = status(session);
    // Three cases in one list: the destructive approval has both a label to confirm and a reason,
    // the normal approval has only a reason, and the question has neither. They come in the order
    // in which they were added, not by id, which would put "three" before "two".
    EXPECT_THAT(reply, HasSubstr(R"("pending_requests":[{"id":"one","kind":"approval","input":{"command":"rm -r x"},)"
                                 R"("state":"pending","confirm_label":"approve","risk_reason":"Why"},)"
                                 R"({"id":"two","kind":"approval","input":{"command":"ls"},"state":"pending",)"
                                 R"("risk_reason":"The original host review reason is unavailable."},)"
                                 R"({"id":"three","kind":"question","input":{"questions":[]},"state":"pending"}])"));
    EXPECT_EQ(testing::faultOfStatus(reply, session), "");
}

// A reply that the app can't read would never let the person answer.
TEST_F(SessionStatuses, StayReadableWhateverTheAgentAsks)
{
    const core::SessionTarget session = addSession(1);
    // Two levels give `[[]]`: valid JSON that is exactly as deep as asked for.
    const auto nested = [](int levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    // With the 8 characters around the text this is 700,008 bytes. One such input fits into a
    // reply, two with 1,400,016 bytes don't.
    const std::string large = fmt::format(R"({{"a":"{}"}})", std::string(700'000, 'x'));
    addRequest(session, "deep", nested(30));
    addRequest(session, "large", large);
    addRequest(session, "larger", large);
    // Stands after the inputs that are dropped, to show that one request too many or too deep
    // doesn't cost those behind it their input.
    addRequest(session, "just deep enough", nested(29));
    const std::string reply = status(session);
    EXPECT_EQ(testing::faultOfStatus(reply, session), "");
    // 30 levels are replaced by an empty object and 29 further below are kept. The request itself
    // stays in the list with its state and reason, so that it can still be answered.
    EXPECT_THAT(reply, HasSubstr(R"("id":"deep","kind":"approval","input":{},"state":"pending","risk_reason")"));
    EXPECT_THAT(reply, HasSubstr(R"("id":"large","kind":"approval","input":{"a":"xxx)"));
    // The same text as in "large", but the request before it has used up the room.
    EXPECT_THAT(reply, HasSubstr(R"("id":"larger","kind":"approval","input":{},"state":"pending","risk_reason")"));
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"("input":{})", nested(29))));
}

TEST_F(SessionStatuses, StayReadableWhenTheAgentGoesToEveryLimit)
{
    const core::SessionTarget session = addSession(1, "acp");
    const std::string run = session.incarnation.text();
    // 786,008 bytes, more than the inputs of the test above, and still expected in full next to
    // the large settings and commands below.
    addRequest(session, "large", fmt::format(R"({{"a":"{}"}})", std::string(786'000, 'x')));
    std::string options;
    // 31 descriptions of 2,000 characters make 62,000 bytes of settings. They are stored twice, in
    // the state of the agent and as what was reviewed for its pending change, and a reply can name
    // that change both as pending and as the operation asked for.
    for (int option = 0; option < 31; ++option)
        options += fmt::format(R"({}{{"id":"o","name":"O","description":"{}","kind":"select","choices":[]}})",
                               option == 0 ? "" : ",", std::string(2'000, 'x'));
    const std::string settings = fmt::format(R"({{"revision":"r","options":[{}]}})", options);
    writeMetaText(*store, fmt::format("acp-state/v1/{}/{}", session.session.text(), run),
                  fmt::format(R"({{"snapshot":{}}})", settings))
        .value();
    // The barrier is found by the run and names a command, and the operation is found by that
    // command. All three texts have to fit together: "change" here, in the key below and in the
    // `id` inside.
    writeMetaText(*store, "acp-barrier/v1/" + run, R"({"command":"change"})").value();
    writeMetaText(*store, "acp-operation/v1/change",
                  fmt::format(R"({{"id":"change","target":{{"host":"{}","session":"{}","incarnation":"{}"}},)"
                              R"("reviewed":{},"change":{{"revision":"r"}},"phase":"awaiting"}})",
                              host.text(), session.session.text(), run, settings))
        .value();
    std::string commands;
    // 128 commands with 768 characters of description and hint each add 98,304 bytes. The number
    // in the name keeps them distinct.
    for (int command = 0; command < 128; ++command)
        commands += fmt::format(R"({}{{"name":"c{}","description":"{}","hint":"{}"}})", command == 0 ? "" : ",", command,
                                std::string(512, 'x'), std::string(256, 'x'));
    keep("commands", session, fmt::format(R"({{"source":"acp","commands":[{}]}})", commands));

    const std::string reply = status(session, R"(,"configuration_command":"change")");
    EXPECT_EQ(testing::faultOfStatus(reply, session), "");
    EXPECT_THAT(reply, HasSubstr(R"("id":"large","kind":"approval","input":{"a":"xxx)"));
    EXPECT_THAT(reply, HasSubstr(R"("commands":{"source":"acp","commands":[{"name":"c0",)"));
}

TEST_F(SessionStatuses, TellOfTheProviderOnlyWhatHoldsForThisRun)
{
    const core::SessionTarget session = addSession(1);
    // The events have to come in this order to end in "retrying", the state in which the wait is
    // looked for below. `TRY` leaves at the first event that is refused, and the assertion then
    // stops the test.
    ASSERT_TRUE(inTransaction([&]() -> Outcome {
        TRY(applySessionEvent(*store, session, {SessionCause::IncarnationStarted}, now));
        TRY(applySessionEvent(*store, session, {.cause = SessionCause::TurnStarted}, now));
        return applySessionEvent(*store, session, {.cause = SessionCause::RetryStarted}, now);
    }));
    const auto wait = [](std::string_view run) {
        return fmt::format(R"({{"incarnation":"{}","wait":{{"reason":"rate_limit","resets_at":9,"since":5}}}})", run);
    };
    // Left by another run under the key of the same session: it must not be told of this one.
    keep("provider-wait", session, wait("another"));
    EXPECT_THAT(status(session), Not(HasSubstr("provider_wait")));
    // Replaces the text above, as both have the same key. Only the run inside differs.
    keep("provider-wait", session, wait(session.incarnation.text()));
    const std::string reply = status(session);
    EXPECT_THAT(reply, HasSubstr(R"("session_state":"retrying")"));
    EXPECT_THAT(reply, HasSubstr(R"("provider_wait":{"reason":"rate_limit","resets_at":9,"since":5})"));
    EXPECT_EQ(testing::faultOfStatus(reply, session), "");
}

TEST_F(SessionStatuses, OfferTheCommandsOfTheAgentAndOfTheProject)
{
    const core::SessionTarget session = addSession(1, "codex");
    const std::string project = folder / "project";
    std::filesystem::create_directories(project + "/.agents/skills/deploy");
    std::ofstream(project + "/.agents/skills/deploy/SKILL.md") << "---\ndescription: Ships it\n---\n";
    // Needs no condition, as the store holds a single session.
    store->execute("UPDATE sessions SET project=?", project).value();
    keep("commands", session,
         R"({"source":"claude","commands":[{"name":"review","description":"Its own","hint":""}]})");

    // The first answer may be that the reply has to wait. The test then runs the event loop until
    // the news has arrived and asks again with a new call, three times at most, so that an answer
    // that never comes fails instead of hanging in repeated requests.
    for (int tries = 0; tries < 3; ++tries) {
        testing::TestCall call(requestFor(session));
        const auto answer = replySessionStatus(call.call, sources());
        if (answer->waitsUntil()) {
            // Cleared before the loop runs, as an arrival from an earlier try would end the wait
            // at once.
            arrived = false;
            while (!arrived)
                loop->pass(seconds(10)).value();
            continue;
        }
        // The stored command comes first with its own description, the skill of the project last.
        // The skill is named after its folder and described by the head of its SKILL.md.
        EXPECT_THAT(std::string(answer->reply()),
                    HasSubstr(R"("commands":{"source":"claude","commands":[)"
                              R"({"name":"review","description":"Its own","hint":""},)"
                              R"({"name":"compact","description":"Summarize conversation to free context","hint":""},)"
                              R"({"name":"plan","description":"Switch to planning mode","hint":""},)"
                              R"({"name":"diff","description":"Show working tree git diff","hint":""},)"
                              R"({"name":"status","description":"Show session and model status","hint":""},)"
                              R"({"name":"deploy","description":"Ships it","hint":""}]})"));
        EXPECT_EQ(testing::faultOfStatus(answer->reply(), session), "");
        return;
    }
    FAIL() << "the answer never came";
}

TEST_F(SessionStatuses, ShowHowAnAgentIsSetUp)
{
    const core::SessionTarget session = addSession(1, "acp");
    // The brace right after the empty state shows that neither `pending` nor `operation` is there
    // as long as nothing was stored.
    EXPECT_THAT(status(session), HasSubstr(R"("acp_configuration":{"state":{}})"));
    const std::string run = session.incarnation.text();
    writeMetaText(*store, "acp-barrier/v1/" + run, R"({"command":"change"})").value();
    // The barrier names a change that isn't stored yet. That is reported as damage, not passed
    // over as if nothing were pending.
    EXPECT_EQ(status(session), "CorruptStorage");
    // Varies only the session. The run stays that of the first session, so the refusal at the end
    // comes from the session alone.
    const auto change = [&](const core::SessionTarget& of) {
        return fmt::format(R"({{"id":"change","target":{{"host":"{}","session":"{}","incarnation":"{}"}},)"
                           R"("reviewed":{{"revision":"r","options":[]}},"change":{{"revision":"r"}},"phase":"awaiting"}})",
                           host.text(), of.session.text(), run);
    };
    writeMetaText(*store, "acp-operation/v1/change", change(session)).value();
    const std::string reply = status(session, R"(,"configuration_command":"change")");
    // `{0}` stands twice: the same change is both what the run waits for and what the request
    // asked about by name.
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"("acp_configuration":{{"state":{{}},"pending":{0},"operation":{0}}})",
                                             change(session))));
    EXPECT_EQ(testing::faultOfStatus(reply, session), "");
    writeMetaText(*store, "acp-operation/v1/change", change(target(2))).value();
    EXPECT_EQ(status(session, R"(,"configuration_command":"change")"), "WrongTarget");
}

TEST_F(SessionStatuses, GiveTheLogOfItsStatesInstead)
{
    const core::SessionTarget session = addSession(1);
    ASSERT_TRUE(inTransaction([&] { return applySessionEvent(*store, session, {SessionCause::IncarnationStarted}, now); }));
    // One event was applied, so the log has a first entry with `state_seq` 1. The log takes the
    // place of the usual members, as the missing `pending_requests` shows.
    const std::string reply = status(session, R"(,"state_log":true)");
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"("state_log":[{{"session":"{}","incarnation":"{}","state_seq":1,)",
                                             session.session.text(), session.incarnation.text())));
    EXPECT_THAT(reply, HasSubstr(R"("cause_event":"incarnation_started","provider_record_ref":null,"timestamp_ms":)"));
    EXPECT_THAT(reply, Not(HasSubstr("pending_requests")));
}

TEST_F(SessionStatuses, AreRefusedForAnotherRun)
{
    addSession(1);
    // The session is there but under another run, which is told apart from a session that doesn't
    // exist at all. With a `fleet_origin` the request is refused even for a session that is there.
    EXPECT_EQ(status(target(1, 2)), "WrongTarget");
    EXPECT_EQ(status(target(2)), "SessionNotFound");
    EXPECT_EQ(status(target(1), R"(,"fleet_origin":{"host":"a","session":"b","incarnation":"c"})"), "UnknownOperation");
}

} // namespace
} // namespace korvo::host
