/*
 * Tests how an event in one session changes the stored states of the sessions above it. The
 * fixture builds a chain of three sessions and starts a turn in each. A test then applies a cause
 * to one of them and reads the effect back from the records of the others, so what it checks is
 * what the store holds. Some tests also break the chain halfway, by a refused write, a kill or a
 * lost session, and check what is left.
 */
#include "host/session/SessionFamily.h"

#include "base/Arena.h"
#include "host/session/SessionEnd.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

// An agent that started another, which started a third.
class SessionFamily : public testing::SessionTest {
protected:
    // The three sessions are members with initializers, which run before this body, so the loop
    // can already use them.
    SessionFamily()
    {
        for (const auto& member : {top, middle, low}) {
            apply(member, {SessionCause::IncarnationStarted});
            apply(member, {SessionCause::TurnStarted});
        }
    }

    // Hands the outcome back as it is, for a test that expects a refusal; `apply` is for steps
    // that have to succeed.
    Outcome tryApply(const core::SessionTarget& to, const CauseEvent& event)
    {
        return inTransaction([&] { return applySessionEvent(*store, to, event, now); });
    }

    void apply(const core::SessionTarget& to, const CauseEvent& event) { tryApply(to, event).value(); }

    SessionFacts facts(const core::SessionTarget& of)
    {
        // The first `value()` unwraps the read and the second the optional record, so the session
        // must have a record. The texts in the facts lie in the fixture's arena and stay readable
        // until the test ends.
        return readSessionState(*store, of.session, arena).value().value().facts;
    }

    // "question one from low" for each request that waits
    std::string requests(const core::SessionTarget& of)
    {
        std::string text;
        const SessionFacts known = facts(of);
        // Entries follow each other without a separator, so an unexpected second request also
        // makes the comparison fail.
        for (const AttentionRequest& request : known.requests)
            text +=
                fmt::format("{} {} from {}", nameOf(request.kind), request.id, request.sourceName.value_or("itself"));
        return text;
    }

    std::string children(const core::SessionTarget& of)
    {
        std::string text;
        const SessionFacts known = facts(of);
        // An uncertain child is marked, as in "middle?".
        for (const SessionChild& child : known.children)
            text += fmt::format("{}{}", child.name, child.uncertain ? "?" : "");
        return text;
    }

    const core::SessionTarget top = addSession(1);
    // Members are initialized in the order of their declaration, so each parent has to stand above
    // its child here.
    const core::SessionTarget middle = addChild(2, top, "middle");
    const core::SessionTarget low = addChild(3, middle, "low");
    // Has a source id but no source name: the names that the tests expect are filled in on the way
    // up.
    const AttentionRequest question{.id = "one", .kind = AttentionKind::Question, .sourceId = "low"};
    Arena arena;
};

TEST_F(SessionFamily, AQuestionShowsInAllAboveUntilItIsAnswered)
{
    EXPECT_EQ(children(top), "middle");
    EXPECT_EQ(children(middle), "low");

    apply(low, {.cause = SessionCause::RequestOpened, .request = question});
    EXPECT_EQ(requests(middle), "question one from low");
    // Each session names its direct child as the source, so the top sees "middle" although "low"
    // asked. The id stays "one".
    EXPECT_EQ(requests(top), "question one from middle");

    apply(low, {.cause = SessionCause::RequestResolved, .request = question});
    EXPECT_EQ(requests(middle), "");
    EXPECT_EQ(requests(top), "");

    apply(low, {.cause = SessionCause::TurnEnded, .outcome = TurnOutcome::Finished});
    // The child whose turn ended leaves the list, but the turn of the middle one was never ended,
    // so the top still has it.
    EXPECT_EQ(children(middle), "");
    EXPECT_EQ(children(top), "middle") << "it still works";
}

TEST_F(SessionFamily, WhereOneStateCantBeWrittenNoneIs)
{
    const std::string before = everything();
    log.clear();
    // Refuses the update of the top's record alone, while the event goes to the lowest session.
    // The key must be spelled as in `stateKey`, or the trigger would never fire. ABORT undoes just
    // the failing statement, so the other records stay as they were only if the whole transaction
    // is rolled back.
    store->runScript(fmt::format("CREATE TEMP TRIGGER refuse BEFORE UPDATE ON meta WHEN NEW.key='session-state/v1/{}' "
                                 "BEGIN SELECT RAISE(ABORT,'refused'); END",
                                 top.session.text())
                         .c_str())
        .value();
    EXPECT_FALSE(tryApply(low, {.cause = SessionCause::RequestOpened, .request = question}));
    EXPECT_EQ(everything(), before);
    EXPECT_TRUE(log.empty());
}

TEST_F(SessionFamily, AKillLeavesAllOfAQuestionOrNothing)
{
    // The transaction is begun and committed inside the lambda, on the store that is passed in, so
    // that the changes to all three records hang on one commit.
    killBetweenStatements([this](Store& own) {
        auto change = Transaction::begin(own).value();
        applySessionEvent(own, low, {.cause = SessionCause::RequestOpened, .request = question}, now).value();
        change.commit().value();
    });
    for (const auto& member : {top, middle, low})
        EXPECT_EQ(facts(member).requests.size(), 1u);
}

TEST_F(SessionFamily, NobodyWaitsForAChildThatWasLost)
{
    apply(middle, {.cause = SessionCause::RequestOpened, .request = question});
    EXPECT_EQ(requests(top), "question one from middle");

    SessionSlot slot{.target = middle, .provider = ProviderKind::Claude};
    ASSERT_TRUE(endSession(*store, slot, std::nullopt, now));
    // `activityOf` looks at `ended` before `uncertain`, so this also shows that the lost run isn't
    // recorded as ended.
    EXPECT_EQ(activityOf(facts(middle)), SessionActivity::Uncertain);
    EXPECT_EQ(children(top), "");
    EXPECT_EQ(requests(top), "");

    // Its own child goes on, and ends later.
    apply(low, {.cause = SessionCause::TurnEnded, .outcome = TurnOutcome::Finished});
    EXPECT_EQ(children(middle), "");
    // The end of the lowest session changes the middle one's record once more, and that change
    // must not put the middle one back into the top's list.
    EXPECT_EQ(children(top), "") << "it must not come back";
}

TEST_F(SessionFamily, ALinkThatNobodyCanHaveWrittenIsCorrupt)
{
    EXPECT_EQ(readSessionParent(*store, low.session).value().value().name, "low");
    // Having no parent is an empty result, not an error.
    EXPECT_FALSE(readSessionParent(*store, top.session).value());
    store->execute("UPDATE session_parents SET name='Low' WHERE name='low'").value();
    EXPECT_EQ(readSessionParent(*store, low.session).error(), Error::CorruptStorage);
}

} // namespace
} // namespace korvo::host
