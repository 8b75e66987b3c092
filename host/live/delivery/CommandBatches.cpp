#include "host/live/delivery/CommandBatches.h"

#include "host/live/LiveSessions.h"
#include "host/live/delivery/CommandWitness.h"
#include "host/live/delivery/TimedStage.h"
#include "host/live/input/InputRecords.h"

#include <cassert>
#include <iterator>

namespace korvo::host {
namespace {

// Not the fault of one member: none of the batch can be written.
bool stopsAll(Error error)
{
    return errorName(error).starts_with("Storage") || error == Error::OutOfMemory || error == Error::MemoryLimit ||
           error == Error::ClockFailed;
}

} // namespace

CommandBatches::CommandBatches(LiveSessions& sessions, Refused refused)
    : sessions_(sessions), refused_(std::move(refused)), next_(sessions.services().loop.timer([this] { run(); }))
{
}

Outcome CommandBatches::add(const NewCommand& command, InputDelivery delivery)
{
    assert(command.session);
    const auto isSameSession = [&](const Member& member) { return member.command.session == command.session; };
    if (std::ranges::any_of(waiting_, isSameSession) || std::ranges::any_of(batch_, isSameSession))
        return Error::InputBusy;
    if (waiting_.size() + batch_.size() == places)
        return Error::HostCapacity;
    waiting_.push_back({command, std::move(delivery), ++arrivals_});
    next_.soon();
    return {};
}

std::optional<CommandDigest> CommandBatches::find(std::string_view command) const
{
    const auto isIt = [=](const Member& member) { return member.delivery.command == command; };
    if (const auto waiting = std::ranges::find_if(waiting_, isIt); waiting != waiting_.end())
        return waiting->command.digest;
    if (const auto member = std::ranges::find_if(batch_, isIt); member != batch_.end())
        return member->command.digest;
    return std::nullopt;
}

void CommandBatches::run()
{
    if (!batch_.empty()) {
        (void)sessions_.services().reservations.recover(sessions_.services().loop.now());
        askAgain();
        return;
    }
    const auto end = waiting_.begin() + static_cast<std::ptrdiff_t>(std::min(most, waiting_.size()));
    std::move(waiting_.begin(), end, std::back_inserter(batch_));
    waiting_.erase(waiting_.begin(), end);
    const Outcome written = timeStage(sessions_.services(), Stage::reserve, [this] { return commitBatch(); });
    if (!written)
        settle(written);
    askAgain();
}

void CommandBatches::askAgain()
{
    if (!batch_.empty())
        next_.at(sessions_.services().loop.now() + milliseconds(250));
}

// Fails when nothing was written for anyone.
Outcome CommandBatches::commitBatch()
{
    LiveServices& services = sessions_.services();
    const Moment now = TRY(momentOf(services));
    auto change = TRY(Transaction::begin(services.store));
    for (auto member = batch_.begin(); member != batch_.end();) {
        const Outcome written = writeMember(*member, now);
        if (written) {
            ++member;
            continue;
        }
        if (stopsAll(written.error()))
            return written;
        refuse(*member, written.error());
        member = batch_.erase(member);
    }

    std::vector<WitnessedCommand> commands;
    for (const Member& member : batch_)
        commands.push_back({.id = member.delivery.command,
                            .digest = member.command.digest,
                            .target = *member.command.session,
                            .delivery = sessions_.find(*member.command.session)->deliveries + 1,
                            .arrival = member.arrival,
                            .record = member.turn ? std::optional(member.turn->record) : std::nullopt});
    if (commands.empty()) {
        settle({});
        return {};
    }
    return commitCommands(services, change, CommandPhase::Begun, commands, [this](Outcome saved) { settle(saved); });
}

Outcome CommandBatches::writeMember(Member& member, const Moment& now)
{
    LiveServices& services = sessions_.services();
    LiveSession* session = sessions_.find(*member.command.session);
    if (!session || session->exit)
        return Error::SessionEnded;
    if (session->delivery) // another command was quicker
        return Error::InputBusy;

    auto part = TRY(Savepoint::begin(services.store));
    const Outcome written = [&]() -> Outcome {
        Arena arena;
        NewCommand command = member.command;
        command.id = member.delivery.command;
        TRY(recordInput(services.store, command, member.delivery));
        if (member.delivery.beginsTurn)
            member.turn = TRY(beginProviderTurn(services, *session, command.id, now, arena));
        return {};
    }();
    if (written)
        return part.keep();
    TRY(part.undo());
    return written;
}

// The batch is in the store, or nothing of it is.
void CommandBatches::settle(Outcome saved)
{
    for (Member& member : std::exchange(batch_, {})) {
        if (saved)
            handOver(member);
        else
            refuse(member, saved.error());
    }
    if (!waiting_.empty())
        next_.soon();
}

void CommandBatches::handOver(Member& member)
{
    LiveServices& services = sessions_.services();
    LiveSession* session = sessions_.find(*member.command.session);
    assert(session && !session->delivery && "nobody ends or tells it anything before the commit is known");
    member.delivery.after = services.durability.current();
    session->delivery = std::make_unique<InputDelivery>(std::move(member.delivery));
    ++session->deliveries;
    if (member.turn)
        applyBegunTurn(services, *session, std::move(*member.turn));
    sessions_.wake(*session);
}

} // namespace korvo::host
