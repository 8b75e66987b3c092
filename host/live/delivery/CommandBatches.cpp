/*
 * Writes waiting commands in shared transactions, with a savepoint around each one's part. The
 * timer calls run, which fills the batch and commits it; settle then tells the commands how it
 * ended and arms the timer for those left over. While a commit is in doubt the batch stays filled,
 * and run only asks again every 250 ms.
 */
#include "host/live/delivery/CommandBatches.h"

#include "host/live/delivery/TimedStage.h"
#include "host/live/output/StorageTrouble.h"

#include <iterator>

namespace korvo::host {
namespace {

Outcome writePart(Store& store, BatchedCommand& command, const Moment& now)
{
    auto part = TRY(Savepoint::begin(store));
    const Outcome written = command.write(now);
    if (written)
        return part.keep();
    TRY(part.undo());
    return written;
}

} // namespace

CommandBatches::CommandBatches(const LiveServices& services, CommandPhase phase)
    : services_(services), phase_(phase), next_(services.loop.timer([this] { run(); }))
{
}

void CommandBatches::add(std::unique_ptr<BatchedCommand> command)
{
    waiting_.push_back(std::move(command));
    if (batch_.empty())
        next_.soon();
}

void CommandBatches::run()
{
    if (batch_.empty()) {
        // With six waiting, four go now and two stay until settle arms the timer again.
        const auto end = waiting_.begin() + static_cast<std::ptrdiff_t>(std::min(most, waiting_.size()));
        std::move(waiting_.begin(), end, std::back_inserter(batch_));
        waiting_.erase(waiting_.begin(), end);
        const Stage stage = phase_ == CommandPhase::Begun ? Stage::reserve : Stage::settle;
        if (const Outcome written = timeStage(services_, stage, [this] { return commitBatch(); }); !written)
            settle(written);
    } else {
        (void)services_.reservations.recover(services_.loop.now());
    }
    if (!batch_.empty())
        next_.at(services_.loop.now() + milliseconds(250));
}

// Fails when nothing was written for anyone.
Outcome CommandBatches::commitBatch()
{
    const Moment now = TRY(momentOf(services_));
    auto change = TRY(Transaction::begin(services_.store));
    std::vector<WitnessedCommand> witnessed;
    for (auto command = batch_.begin(); command != batch_.end();) {
        const Outcome written = writePart(services_.store, **command, now);
        if (written) {
            witnessed.push_back((*command)->witness());
            ++command;
            continue;
        }
        // A fault of the store itself ends the whole batch: the transaction is left without a
        // commit, and run refuses everyone still in it.
        if (isStoresFault(written.error()))
            return written;
        // Out of the batch before it's told, so that settle can't tell it a second time.
        const auto refused = std::move(*command);
        command = batch_.erase(command);
        refused->refused(written.error());
    }
    if (!witnessed.empty())
        return commitCommands(services_, change, phase_, witnessed, [this](Outcome saved) { settle(saved); });
    settle({});
    return {};
}

// The batch is in the store, or nothing of it is.
void CommandBatches::settle(Outcome saved)
{
    // Emptied before anyone is told, so that a command added from within saved or refused finds no
    // batch and arms the timer.
    for (const auto& command : std::exchange(batch_, {}))
        saved ? command->saved() : command->refused(saved.error());
    if (!waiting_.empty())
        next_.soon();
}

} // namespace korvo::host
