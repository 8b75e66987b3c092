/*
 * Takes each message through one batch: `add` reserves a place and hands a `Message` to the
 * batches, whose `write` stores it and perhaps begins a turn, and then either `saved` or `refused`
 * follows. Only `saved` changes the live session, so a commit that fails leaves no trace in
 * memory. The map of places keeps it to one message a session at a time, and its entry lives from
 * `add` until the outcome is known.
 */
#include "host/live/delivery/NewMessages.h"

#include "host/ingest/requests/RequestJournal.h"
#include "host/live/LiveSessions.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/live/input/InputRecords.h"
#include "host/live/input/PrepareInput.h"

#include <cassert>

namespace korvo::host {

class NewMessages::Message final : public BatchedCommand {
public:
    Message(NewMessages& messages, const NewCommand& command, InputDelivery delivery)
        : messages_(messages), command_(command), delivery_(std::move(delivery)), arrival_(++messages.arrivals_)
    {
        // The id now refers to the string that this object owns, rather than to the caller's
        // command.
        command_.id = delivery_.command;
    }

    Outcome write(const Moment& now) override
    {
        const LiveSession* session = find();
        // The session is looked up anew and checked again, since it may have ended or got other
        // input between `add` and this batch.
        if (!session || session->exit)
            return Error::SessionEnded;
        if (session->delivery || isTurnOpen(*session)) // another command was quicker
            return Error::InputBusy;
        TRY(recordInput(services().store, command_, delivery_));
        TRY(journalRequests(services().store, *command_.session, session->runtime.kind, delivery_.line));
        Arena arena;
        // The turn is only kept here for now. The session learns of it in `saved`.
        if (delivery_.beginsTurn)
            turn_ = TRY(beginProviderTurn(services(), *find(), command_.id, now, arena));
        return {};
    }

    WitnessedCommand witness() const override
    {
        return {.id = command_.id,
                .digest = command_.digest,
                .target = *command_.session,
                .delivery = find()->deliveries + 1,
                .arrival = arrival_,
                .record = turn_ ? std::optional(turn_->record) : std::nullopt};
    }

    void saved() override
    {
        // Has to come first, as it finds the place by the command's name in `delivery_`, which is
        // moved into the session below.
        leave();
        LiveSession* session = find();
        assert(session && !session->delivery && "nobody ends or tells it anything before the commit is known");
        // From here on the input has a point in the store's history that the writer waits for
        // before the first byte leaves.
        delivery_.after = services().durability.current();
        session->delivery = std::make_unique<InputDelivery>(std::move(delivery_));
        ++session->deliveries;
        if (turn_)
            applyBegunTurn(services(), *session, std::move(*turn_));
        messages_.sessions_.wake(*session);
    }

    void refused(Error error) override
    {
        // The place is free before the callback runs, so a new message to the same session isn't
        // turned away because of this one.
        leave();
        messages_.refused_(command_.id, error);
    }

private:
    LiveServices& services() const { return messages_.sessions_.services(); }
    LiveSession* find() const { return messages_.sessions_.find(*command_.session); }
    void leave() { messages_.underWay_.erase(delivery_.command); }

    NewMessages& messages_;
    NewCommand command_; // its id lies in the delivery
    InputDelivery delivery_;
    const std::uint64_t arrival_;
    std::optional<BegunTurn> turn_;
};

NewMessages::NewMessages(LiveSessions& sessions, Refused refused)
    : sessions_(sessions), refused_(std::move(refused)), batches_(sessions.services(), CommandPhase::Begun)
{
}

Outcome NewMessages::add(const NewCommand& command, InputDelivery delivery)
{
    assert(command.session);
    // The map is keyed by command, so the session has to be searched for among all entries, of
    // which there are at most 384.
    const auto isSameSession = [&](const auto& entry) { return entry.second.session == command.session; };
    if (std::ranges::any_of(underWay_, isSameSession))
        return Error::InputBusy;
    if (underWay_.size() == places)
        return Error::HostCapacity;
    // The key is copied from the delivery before the next line moves it away.
    underWay_.emplace(delivery.command, Place{command.digest, *command.session});
    batches_.add(std::make_unique<Message>(*this, command, std::move(delivery)));
    return {};
}

std::optional<CommandDigest> NewMessages::find(std::string_view command) const
{
    // The digest lets the caller tell a repeated command from a different one that bears the same
    // id.
    const auto place = underWay_.find(std::string(command));
    return place == underWay_.end() ? std::nullopt : std::optional(place->second.digest);
}

} // namespace korvo::host
