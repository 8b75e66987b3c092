/*
 * Commits a transaction together with a new link in the chain of commands, a hash over the
 * previous link, the phase and what was written for each command. The link is stored in that same
 * transaction, so it is there exactly if the commit happened. After a failed commit the
 * reservations hold the link until this can be told.
 */
#include "host/live/delivery/CommandWitness.h"

#include "base/Hash.h"
#include "host/live/LiveServices.h"

namespace korvo::host {
namespace {

// Call it after the command's rows were written, since the transcript is taken from the store. The
// order of the fields is part of the digest.
Outcome addCommand(Sha256& hash, Store& store, const WitnessedCommand& command)
{
    const std::string session = command.target.session.text();
    StatementTranscript written;
    TRY(written.add(ReservationStatement::CommandReceipt, {std::string(command.id)}));
    TRY(written.add(ReservationStatement::Session, {session}));
    if (command.record)
        TRY(written.add(ReservationStatement::ProviderRecord, ledgerRow(command.target, *command.record)));

    addSized(hash, asBytes(command.id));
    hash.add(command.digest);
    hash.add(command.target.host.text());
    hash.add(session);
    hash.add(command.target.incarnation.text());
    addNumber(hash, command.delivery);
    addNumber(hash, command.arrival);
    return written.addTo(hash, store);
}

Result<DoubtfulLink> addLink(Store& store, WitnessChain& chain, CommandPhase phase,
                             std::span<const WitnessedCommand> commands)
{
    const auto stored = TRY(chain.end(store));
    if (stored && stored->count == UINT64_MAX)
        return Error::CorruptStorage;
    // An empty chain starts at 1 with a default digest as its predecessor; after a link with count
    // 7 comes 8.
    ReservationWitness next{.count = stored ? stored->count + 1 : 1};
    Sha256 hash;
    hash.add("korvo.command.phase.v1");
    addNumber(hash, next.count);
    hash.add(stored.value_or(ReservationWitness()).digest);
    addNumber(hash, static_cast<std::uint64_t>(phase));
    addNumber(hash, commands.size());
    for (const WitnessedCommand& command : commands)
        TRY(addCommand(hash, store, command));
    next.digest = hash.finish();
    TRY(writeWitness(store, commandChain, next));
    chain.extend(next);
    return DoubtfulLink{commandChain, stored, next};
}

} // namespace

Outcome commitCommands(const LiveServices& services, Transaction& change, CommandPhase phase,
                       std::span<const WitnessedCommand> commands, std::function<void(Outcome)> settle)
{
    const DoubtfulLink link = TRY(addLink(services.store, services.reservations.commands(), phase, commands));
    const Outcome committed = change.commit();
    if (committed) {
        settle({});
        return {};
    }
    (void)services.reservations.hold(link, [settle, committed](bool happened) -> Outcome {
        // A commit may have happened in spite of its error. Only if it didn't is that error passed
        // on.
        settle(happened ? Outcome() : committed);
        return {};
    });
    // Most often the store can tell at once. Otherwise it's asked again with the next step of any session.
    (void)services.reservations.recover(services.clock.monotonicNanoseconds());
    // Success even while the commit is in doubt: the caller learns the result from `settle` alone.
    return {};
}

} // namespace korvo::host
