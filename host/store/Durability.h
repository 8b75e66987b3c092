#pragma once

#include "base/Result.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace korvo::host {

class Store;

// Brings commits to disk. Each commit has a generation, one higher than the last. While the thread runs, it flushes the
// database's log for a whole burst of commits at once, and copies the log back into the database when nobody waits or
// the log has grown long. Without it, each commit flushes for itself.
//
// A flush that failed is final: what the system dropped then can't be known, so from then on nothing is reported as saved.
class Durability {
public:
    using Generation = std::uint64_t;

    explicit Durability(const std::string& databasePath);
    ~Durability(); // stops

    // Starts the thread with a connection of its own. `wake` is called on the thread, after a flush that
    // `isDurableOrWake` asked about and after a failure. `SystemResources` when there can be no thread.
    Outcome start(std::unique_ptr<Store> connection, std::function<void()> wake = {});

    // Flushes what is still open and ends the thread.
    void stop();

    Generation current() const { return current_.load(); } // of the latest commit of any connection
    Generation durable() const { return durable_.load(); } // everything up to here is on disk
    bool running() const { return running_.load(); }
    bool lost() const { return lost_.load(); } // a flush has failed

    // False when this generation isn't on disk yet: then `wake` is called after the next flush, to ask again.
    bool isDurableOrWake(Generation generation);

    // Returns when everything up to this generation is on disk, or `StorageFlushFailed`.
    Outcome waitFor(Generation generation);
    Outcome flushNow() { return waitFor(current()); }

    struct Figures {
        std::uint64_t commits;
        std::uint64_t flushes;
        std::uint64_t flushNanoseconds;
        std::uint64_t largestLogBytes;
    };
    Figures figures() const;

    // For the store's connections: a commit left the log with this many pages; a commit whose log SQLite has flushed
    // itself only lacks the directory; SQLite met a flush that failed.
    Generation committed(int logPages);
    Outcome flushDirectory(Generation generation);
    void lose();

    // From this many pages on the log is to be copied back.
    static constexpr int checkpointPages = 1000;

private:
    void run();
    Outcome flush(Generation upTo);
    bool flushLog();
    bool openLog();
    void checkpoint();
    bool checkpointOnce();
    void measureLog();
    void reached(Generation generation);

    // Under steady writing nobody ever stops waiting; from here on the writers are held up for a moment. It is also the
    // size to which SQLite cuts the log's file back.
    static constexpr int longestLogPages = 2 * checkpointPages;

    const std::string logPath_;
    const std::string directory_;
    std::unique_ptr<Store> connection_;
    std::function<void()> wake_;
    std::thread thread_;

    std::atomic<Generation> current_ = 0;
    std::atomic<Generation> durable_ = 0;
    std::atomic<bool> running_ = false;
    std::atomic<bool> lost_ = false;
    std::atomic<bool> wakeWanted_ = false;
    std::atomic<int> logPages_ = 0;

    std::mutex mutex_; // never held during a flush
    std::condition_variable work_;
    std::condition_variable done_;
    bool checkpointWanted_ = false;
    bool stopping_ = false;

    std::mutex logMutex_; // held during a flush
    int log_ = -1;

    std::atomic<std::uint64_t> flushes_ = 0;
    std::atomic<std::uint64_t> flushNanoseconds_ = 0;
    std::atomic<std::uint64_t> largestLogBytes_ = 0;
};

} // namespace korvo::host
