#pragma once

#include "base/FileDescriptor.h"
#include "base/LatencyHistogram.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

namespace korvo {

class Store;

// Brings commits to disk. Each commit has a generation, one higher than the last. While the thread runs, it flushes the
// database's log once for a whole burst of commits, and copies the log back into the database when nobody waits or the
// log has grown long. Without it, SQLite flushes at each commit.
//
// A flush that failed is final: what the system dropped then can't be known, so from then on nothing counts as saved.
class Durability {
public:
    using Generation = std::uint64_t;

    explicit Durability(const std::string& databasePath);
    ~Durability(); // stops

    // Starts the thread with a connection of its own. `wake` is called on any thread: after a flush that
    // `isDurableOrWake` asked for, and after a failure. `SystemResources` when there can be no thread.
    Outcome start(std::unique_ptr<Store> connection, std::function<void()> wake = {});

    // Flushes what is still open and ends the thread.
    void stop();

    Generation current() const { return current_; } // of the latest commit, by any connection
    Generation durable() const { return durable_; } // everything up to here is on disk
    bool running() const { return running_; }
    bool lost() const { return lost_; } // a flush has failed

    // The log has grown long and is to be copied back: whoever can wait leaves the thread some time for it.
    bool isBehind() const { return behind_; }

    // False when this generation isn't on disk yet: then `wake` is called after the next flush, to ask again.
    bool isDurableOrWake(Generation generation);

    // Returns when everything up to this generation is on disk, or with `StorageFlushFailed`.
    Outcome waitFor(Generation generation);
    Outcome flushNow() { return waitFor(current()); }

    // The same for whoever has a write transaction open, whose end the thread may be waiting for.
    Outcome flushHere() { return flush(current()); }

    struct Figures {
        Generation current;
        Generation durable;
        std::optional<std::uint64_t> waitingNanoseconds; // of the oldest commit that isn't on disk
        LatencyHistogram flushes;
        std::uint64_t largestLogBytes;
    };
    Figures figures();

    // The store's connections report here: a commit, after which the log has so many pages; a commit for which SQLite
    // flushed the log itself, so that only the folder is left to flush; a flush that failed inside SQLite.
    Generation committed(Store& connection, int logPages);

    // A commit was found that no connection here made, such as another process's: it is flushed like one of ours.
    Generation foundCommit();
    Outcome flushFolder(Generation generation);
    void lose();

    // From this many pages on the log is to be copied back.
    static constexpr int checkpointPages = 1000;

private:
    void run();
    Generation nextGeneration();
    void checkpoint();
    void copyLogBack(Store& connection);
    Outcome flush(Generation upTo);
    template <class Flush>
    Outcome flushWith(Generation upTo, Flush flush);

    const std::string logPath_;
    const std::string folder_;
    std::unique_ptr<Store> connection_;
    std::function<void()> wake_;
    std::thread thread_;

    std::atomic<Generation> current_ = 0;
    std::atomic<Generation> durable_ = 0;
    std::atomic<bool> running_ = false;
    std::atomic<bool> lost_ = false;
    std::atomic<bool> wakeWanted_ = false;
    std::atomic<bool> behind_ = false;
    std::atomic<int> logPages_ = 0;
    int longestLog_ = 0; // in pages; from here on writers are held up

    std::mutex mutex_; // never held during a flush
    std::condition_variable work_;
    std::condition_variable done_;
    bool checkpointWanted_ = false;
    bool stopping_ = false;

    std::mutex flushing_;
    FileDescriptor log_; // the log's file, while the thread runs
    LatencyHistogram flushes_;                  // under `mutex_`
    std::atomic<std::int64_t> waitingSince_ = 0; // of the oldest commit that isn't on disk; monotonic nanoseconds
    std::atomic<std::uint64_t> largestLogBytes_ = 0;
};

} // namespace korvo
