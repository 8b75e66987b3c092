/*
 * Follows drafts through a real store: competing edits, quick typing through `DraftWriter`, and
 * delivery that fails, succeeds or stops halfway. `typed` saves an edit of the current draft, and
 * `send` takes a draft through reserving, submitting and settling, with the outcome given by the
 * test. `send` uses separate transactions for these steps, so that a test can type in between.
 */
#include "client/journal/DraftWriter.h"

#include "client/store/testing/AppStoreTest.h"

namespace korvo::journal {
namespace {

using State = core::Delivery::State;

class DraftsTest : public testing::AppStoreTest {
protected:
    template <class Function>
    auto write(Function function)
    {
        return store->wait((**store).write(std::move(function)));
    }

    SavedCommand reserved(std::uint64_t total = 10)
    {
        SavedCommand command{.id = Uuid::draw(systemRandom()).value(), .host = target.host, .target = target};
        command.operation = "session.message";
        command.digest = ByteVector(32, Byte{7});
        command.delivery = {State::Uncertain, 0, total};
        EXPECT_TRUE(write([=](Store& store) { return reserve(store, command); }).value());
        return command;
    }

    // Edits what is current within the same transaction, so the save can't meet a competing edit
    // and has to succeed.
    Draft typed(std::string text)
    {
        return write([=, this](Store& store) -> Result<Draft> {
            const Draft draft = TRY(currentDraft(store, target.session)).edited(text);
            EXPECT_TRUE(TRY(saveDraft(store, target.session, draft)));
            return draft;
        }).value();
    }

    std::string textNow()
    {
        return write([=, this](Store& store) { return currentDraft(store, target.session); })->text;
    }

    // The draft goes out with a command, of which this is heard later.
    Result<std::optional<Draft>> send(const Draft& draft, State state, std::uint64_t written, std::string typedMeanwhile = "")
    {
        // A new command for every call, so sending the same draft twice tests the draft and not
        // the command's id.
        SavedCommand command = reserved();
        const Outcome submitted =
            write([=, this](Store& store) { return submitDraft(store, target, draft, command.id); });
        // A refused submission is given as the result, and no delivery is reported for that
        // command.
        if (!submitted)
            return submitted.error();
        if (!typedMeanwhile.empty())
            typed(typedMeanwhile);
        command.delivery.state = state;
        command.delivery.written = written;
        return write([=, this](Store& store) -> Result<std::optional<Draft>> {
            // Saved first, because `settleDraft` takes the state from the stored record.
            TRY(saveCommand(store, command));
            return settleDraft(store, target, command.id);
        });
    }

    const core::SessionTarget target{HostId::fromHex(std::string(32, '1')).value(), SessionId::fromHex(std::string(32, '2')).value(),
                                     core::IncarnationId::fromHex(std::string(32, '3')).value()};
};

TEST_F(DraftsTest, KeepsTheTextOfWhoCameSecond)
{
    const Draft base = typed("Hello");
    const auto both = write([=, this](Store& store) -> Result<std::vector<Draft>> {
        EXPECT_TRUE(TRY(saveDraft(store, target.session, base.edited("Hello you"))));
        // Both edits come from `base`, but by now the first is current. The second is refused and
        // yet not lost: it heads the history.
        EXPECT_FALSE(TRY(saveDraft(store, target.session, base.edited("Hello there"))));
        return draftHistory(store, target.session);
    });
    EXPECT_EQ(textNow(), "Hello you");
    EXPECT_EQ(both->at(0).text, "Hello there");
    restart();
    EXPECT_EQ(textNow(), "Hello you");
}

TEST_F(DraftsTest, ForgetsWhatWasDeletedWhileItWasBeingSaved)
{
    const auto type = [this]() -> Task<std::string> {
        DraftWriter writer(**store, target.session);
        co_await writer.open();
        writer.type("Hello");
        // The writer still has the empty draft it opened with, so this text equals what it knows
        // of the disk. It must be taken all the same, since `Hello` may be on its way there.
        writer.type("");
        const Draft saved = co_await writer.saved();
        co_return saved.text;
    };
    EXPECT_EQ(store->wait(type()).value(), "");
    EXPECT_EQ(textNow(), "");
}

TEST_F(DraftsTest, EmptiesTheBoxOnlyOnceTheMessageHasArrived)
{
    // With 0 written the claim is released and the text stays, which lets the next command carry
    // the same revision.
    EXPECT_EQ(send(typed("Go"), State::Failed, 0).value(), std::nullopt);
    EXPECT_EQ(textNow(), "Go");
    const Draft again = write([=, this](Store& store) { return currentDraft(store, target.session); }).value();
    EXPECT_EQ(send(again, State::Dispatched, 10).value()->text, "Go");
    EXPECT_EQ(textNow(), "");
    // The delivery has put an empty draft with a new revision in its place, so `again` is no
    // longer current.
    EXPECT_EQ(send(again, State::Dispatched, 10).error(), Error::DraftChanged) << "what was sent never goes out again";

    // The second text arrives between submitting and settling. The sent one is given back, but the
    // box isn't emptied.
    EXPECT_EQ(send(typed("One"), State::Dispatched, 10, "One more").value()->text, "One");
    EXPECT_EQ(textNow(), "One more");
}

TEST_F(DraftsTest, HoldsADraftThatMayHaveArrivedInPart)
{
    const Draft draft = typed("Delete it");
    // With 4 of 10 written nobody knows what arrived. No draft is given back, and the session is
    // held.
    EXPECT_EQ(send(draft, State::Partial, 4).value(), std::nullopt);
    // The review is asked for before the claim is looked at, so this is the error even though the
    // first command still has the revision.
    EXPECT_EQ(send(draft, State::Dispatched, 10).error(), Error::DraftReviewRequired);
    EXPECT_TRUE(write([=, this](Store& store) { return archiveDraft(store, target.session, draft); }));
    EXPECT_EQ(textNow(), "");
    // Archiving has ended the hold, so a new draft goes out as usual.
    EXPECT_TRUE(send(typed("Then this"), State::Dispatched, 10));
}

TEST_F(DraftsTest, GivesADraftToOneCommandAlone)
{
    const Draft draft = typed("Once");
    const SavedCommand one = reserved(), other = reserved();
    EXPECT_TRUE(write([=, this](Store& store) { return submitDraft(store, target, draft, one.id); }));
    // The claim that is read back names this same command, and its copy equals the draft.
    EXPECT_TRUE(write([=, this](Store& store) { return submitDraft(store, target, draft, one.id); })) << "again, the same";
    // This command is reserved just as properly, but the revision already belongs to the first
    // one.
    EXPECT_EQ(write([=, this](Store& store) { return submitDraft(store, target, draft, other.id); }),
              Outcome(Error::DraftAlreadySubmitted));
}

} // namespace
} // namespace korvo::journal
