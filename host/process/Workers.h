#pragma once

#include "base/Result.h"

#include <functional>
#include <memory>

namespace korvo {
class EventLoop;
}

// Slow work off the event loop: files of projects, other programs, the network.
namespace korvo::host {

// Work of one lane is done one after the other, and never waits for that of another.
enum class WorkerLane : std::uint8_t {
    Assets,
    Imports,      // of assets, from the network
    Projects,     // looking at files; also what only looks for programs
    Repositories, // everything that runs git
    Providers,    // everything that runs an agent program
    PairedHosts,
    count,
};

// In the order in which it came, unless somebody can't go on without it.
enum class WorkerTurn : bool { last, next };

// Whether a result has been dealt with. One that has to be stored can't be while the disk is full, say.
enum class Taken : bool { yes, notYet };

//     TRY(workers.submit(
//         WorkerLane::Providers, [folder] { return listModels(folder); },
//         [this](Result<Models> models) { answer(models); }));
//
// The first function runs on the lane's thread, so it owns all that it uses. The second gets its result on the loop's
// thread. Work that runs a program or waits for a connection must end when the host is stopping (host/platform/Signals.h),
// as the calls of host/process do.
//
// A second function that takes its result by reference may return `Taken`. After `notYet` it gets the same result again
// a quarter of a second later, and so on. The job keeps its place meanwhile, and others go on.
class Workers {
public:
    static constexpr std::size_t mostJobs = 64; // that wait, run or have a result which nobody has taken yet
    static constexpr std::int64_t pause = 250'000'000; // nanoseconds until a result is handed on again

    explicit Workers(EventLoop& loop); // which must outlive it

    // Waits for the work that runs, and for all that waits in the first three lanes, as it saves what people have sent.
    // The rest is given up. No result is handed on any more.
    ~Workers();
    Workers(const Workers&) = delete;
    Workers& operator=(const Workers&) = delete;

    // `AssetBusy` when there are too many.
    template <class Work, class Done>
    Outcome submit(WorkerLane lane, Work work, Done done, WorkerTurn turn = WorkerTurn::last)
    {
        return submitJob(lane, turn, [work = std::move(work), done = std::move(done)]() mutable -> Finish {
            return [result = work(), done = std::move(done)]() mutable {
                if constexpr (std::is_invocable_r_v<Taken, Done&, decltype(result)&>) {
                    return done(result);
                } else {
                    done(std::move(result));
                    return Taken::yes;
                }
            };
        });
    }

private:
    struct Shared;
    using Finish = std::move_only_function<Taken()>;
    using Job = std::move_only_function<Finish()>;

    Outcome submitJob(WorkerLane lane, WorkerTurn turn, Job job);

    std::shared_ptr<Shared> shared_;
};

} // namespace korvo::host
