#pragma once

#include "host/live/delivery/CommandWitness.h"
#include "base/EventLoop.h"

#include <deque>
#include <memory>
#include <vector>

namespace korvo::host {

// What there is to write for one command.
class BatchedCommand {
public:
    virtual ~BatchedCommand() = default;

    // In a part of the transaction that is undone alone when this fails.
    virtual Outcome write(const Moment& now) = 0;
    virtual WitnessedCommand witness() const = 0; // of what was written

    // One of the two ends it: all of it is in the store, or nothing.
    virtual void saved() = 0;
    virtual void refused(Error error) = 0;
};

// Commands that come at about the same time share a transaction, up to four: a commit costs more than what is written.
// One that is refused harms none of the others.
class CommandBatches {
public:
    static constexpr std::size_t most = 4;

    CommandBatches(const LiveServices& services, CommandPhase phase); // the services outlive it

    void add(std::unique_ptr<BatchedCommand> command);

    // Whether the loop's next pass has some to write.
    bool hasWaiting() const { return batch_.empty() && !waiting_.empty(); }

private:
    using Batch = std::vector<std::unique_ptr<BatchedCommand>>;

    void run();
    Outcome commitBatch();
    void settle(Outcome saved);

    const LiveServices& services_;
    const CommandPhase phase_;
    std::deque<std::unique_ptr<BatchedCommand>> waiting_; // in the order in which they came: none is passed over
    Batch batch_; // not empty between two passes of the loop only while its commit is in doubt
    EventLoop::Timer next_;
};

} // namespace korvo::host
