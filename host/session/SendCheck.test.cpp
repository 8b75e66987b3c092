/*
 * Runs the send rules against a store with two ordinary sessions and one started by a person. Most
 * tests use a callback that answers from a map, so each can set the verdict for sender and
 * receiver apart; one uses `evaluateWithoutGrants` instead. The results are checked by the error,
 * by `detail` and by the rows of noted decisions.
 */
#include "host/session/SendCheck.h"

#include "core/protocol/ErrorDetail.h"
#include "host/session/QueuedTasks.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

class SendCheck : public testing::SessionTest {
protected:
    SendCheck()
    {
        store->execute("INSERT INTO session_origins(session,origin,root) VALUES(?1,'human',?1)", persons.session.text())
            .value();
    }

    Error send(const SendRequest& request) { return decideSendGrant(*store, evaluate, request, detail).error(); }
    std::string decisions() { return rows("SELECT grant_id,rule,outcome FROM grant_decisions"); }

    const core::SessionTarget sender = addSession(1);
    const core::SessionTarget receiver = addSession(2);
    const core::SessionTarget persons = addSession(3);
    std::map<SessionId, GrantOutcome> outcomes; // covered where not said
    ErrorDetail detail;
    // Looks into the map at each call, so a test can change a verdict between two sends.
    const EvaluateGrants evaluate = [this](const SessionId& acting, const GrantRequest&) -> Result<GrantVerdict> {
        const auto outcome = outcomes.find(acting);
        return GrantVerdict{"grant", "rule", outcome == outcomes.end() ? GrantOutcome::Covered : outcome->second};
    };
};

TEST_F(SendCheck, NotesEachChangeOfVerdictOnce)
{
    const SendRequest request{sender.session, "request", receiver.session};
    EXPECT_EQ(decideSendGrant(*store, evaluate, request, detail).value().grant, "grant");
    EXPECT_EQ(decisions(), "");

    outcomes[sender.session] = GrantOutcome::Held;
    EXPECT_EQ(send(request), Error::GrantInputRequired);
    // The same verdict for the same request again adds no second row.
    EXPECT_EQ(send(request), Error::GrantInputRequired);
    EXPECT_EQ(detail.rule, "rule");
    outcomes[sender.session] = GrantOutcome::Approved;
    // An approval alone doesn't deliver the message, but as a new outcome it is noted.
    EXPECT_EQ(send(request), Error::GrantRefused);
    EXPECT_EQ(decisions(), "grant|rule|held\ngrant|rule|approved");
}

TEST_F(SendCheck, AsksTheReceiversGrantsToo)
{
    outcomes[receiver.session] = GrantOutcome::Refused;
    EXPECT_EQ(send({sender.session, "request", receiver.session}), Error::GrantRefused);
    // The receiver's refusal stands under the sender.
    EXPECT_EQ(rows("SELECT session FROM grant_decisions"), sender.session.text());
    outcomes.clear();
    outcomes[sender.session] = GrantOutcome::Covered;
    // Sender and receiver are the same here, so the callback is asked only once.
    EXPECT_TRUE(decideSendGrant(*store, evaluate, {sender.session, "request", sender.session}, detail));
}

TEST_F(SendCheck, LetsOnlyPlainMessagesReachAPerson)
{
    SendRequest request{.sender = sender.session, .id = "request", .receiver = persons.session, .toPerson = true};
    EXPECT_TRUE(decideSendGrant(*store, evaluate, request, detail));
    // The callback still covers this; the refusal comes from the rule about persons, whose text
    // replaces the callback's in `detail`.
    request.richContent = true;
    EXPECT_EQ(send(request), Error::GrantRefused);
    EXPECT_EQ(detail.rule, "send grant covers immediate text messages");

    request.receiver = receiver.session;
    // The content is still rich, but the check for a person's session comes before the one for
    // content.
    EXPECT_EQ(send(request), Error::AgentOutOfTree) << "no person's session";
    store->execute("UPDATE sessions SET provider='terminal' WHERE id=?", persons.session.text()).value();
    request.receiver = persons.session;
    EXPECT_EQ(send(request), Error::AgentOutOfTree) << "nobody reads messages there";
}

TEST_F(SendCheck, WithoutGrantsOnlyAgentsAreReached)
{
    const EvaluateGrants none = [this](const SessionId& acting, const GrantRequest& request) {
        return evaluateWithoutGrants(*store, acting, request);
    };
    EXPECT_TRUE(decideSendGrant(*store, none, {sender.session, "request", receiver.session}, detail));
    EXPECT_EQ(decideSendGrant(*store, none, {sender.session, "request", persons.session}, detail).error(),
              Error::GrantRefused);
    // The send to the agent before it was covered and left no row.
    EXPECT_EQ(decisions(), "own-agents|human session requires a send grant|refused");

    // A grant of the sender's own, neither revoked nor with a crossing in its policy, so
    // `evaluateWithoutGrants` returns an error instead of a verdict. The new request id shows that
    // nothing is noted: a note would have made a second row.
    store->execute("INSERT INTO agent_grants(id,session,scope,policy,created_by) VALUES('g',?,'tree','{}','owner')",
                   sender.session.text()).value();
    EXPECT_EQ(decideSendGrant(*store, none, {sender.session, "other", receiver.session}, detail).error(),
              Error::GrantRefused);
    EXPECT_EQ(rows("SELECT COUNT(*) FROM grant_decisions"), "1") << "nobody has decided anything";
}

TEST_F(SendCheck, APersonsOwnQueuedMessageNeedsNoGrant)
{
    // Both sessions would be refused if asked, so the first check can pass only because an empty
    // sender skips the grants.
    outcomes[sender.session] = outcomes[persons.session] = GrantOutcome::Refused;
    QueuedTask task{.command = "queued", .request = "request", .text = "hello"};
    EXPECT_TRUE(checkQueuedTask(*store, evaluate, persons, task, detail));
    task.sender = sender.session.text();
    EXPECT_EQ(checkQueuedTask(*store, evaluate, persons, task, detail).error(), Error::GrantRefused);
}

} // namespace
} // namespace korvo::host
