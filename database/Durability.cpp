#include "database/Durability.h"

#include "base/Clock.h"
#include "database/Database.h"
#include "database/Store.h"

#include <cassert>
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>

namespace korvo {
namespace {

// Under steady writing somebody always waits, so from here on writers are held up for the last bit. It is the size to
// which SQLite cuts the log's file back.
constexpr int longestLog = 2 * Durability::checkpointPages;

// From here on the event loop is held up too: it must have been writing without a pause.
constexpr int longestLogForAll = 8 * longestLog;

std::uint64_t logBytes(int pages)
{
    constexpr std::uint64_t pageWithHeader = 4096 + 24;
    return 32 + pageWithHeader * static_cast<std::uint64_t>(pages);
}

void raise(std::atomic<std::uint64_t>& value, std::uint64_t to)
{
    std::uint64_t now = value;
    while (now < to && !value.compare_exchange_weak(now, to)) {
    }
}

std::string folderOf(const std::string& path)
{
    const std::size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, std::max<std::size_t>(slash, 1));
}

bool flushPath(const std::string& path)
{
    const FileDescriptor file = openEntry(AT_FDCWD, path, O_RDONLY);
    return file && flushToDisk(file.get());
}

// SQLite would go on writing to a log that someone removed or replaced, and no flush could save that.
bool isStillNamed(int file, const std::string& path)
{
    struct stat opened;
    struct stat named;
    return ::fstat(file, &opened) == 0 && ::lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
        opened.st_ino == named.st_ino;
}

} // namespace

Durability::Durability(const std::string& databasePath)
    : logPath_(databasePath + "-wal"), folder_(folderOf(databasePath))
{
}

Durability::~Durability()
{
    stop();
}

Outcome Durability::start(std::unique_ptr<Store> connection, std::function<void()> wake)
{
    assert(!thread_.joinable());
    log_ = openEntry(AT_FDCWD, logPath_, O_RDONLY);
    if (!log_)
        return Error::StorageFailed;
    // The log may be new, and from here on only its content is flushed.
    if (!flushPath(folder_)) {
        lose();
        return Error::StorageFlushFailed;
    }

    connection_ = std::move(connection);
    wake_ = std::move(wake);
    stopping_ = false;
    running_ = true;
    try {
        thread_ = std::thread(&Durability::run, this);
    } catch (const std::system_error&) {
        running_ = false;
        connection_.reset();
        return Error::SystemResources;
    }
    return {};
}

void Durability::stop()
{
    if (thread_.joinable()) {
        {
            const std::scoped_lock lock(mutex_);
            stopping_ = true;
        }
        work_.notify_one();
        thread_.join();
        connection_.reset();
    }
    const std::scoped_lock lock(flushing_); // a commit may be flushing for itself by now
    log_.reset();
}

void Durability::run()
{
    Generation handled = durable();
    longestLog_ = longestLog;
    std::unique_lock lock(mutex_);
    while (true) {
        work_.wait(lock, [&] { return current() != handled || checkpointWanted_ || stopping_; });
        const Generation wanted = current();
        const bool nobodyWaits = wanted == handled;
        if (nobodyWaits && !checkpointWanted_)
            break;
        if (logPages_ < checkpointPages)
            longestLog_ = longestLog; // it has started over
        const bool copyBack = checkpointWanted_ && (nobodyWaits || logPages_ >= longestLog_);
        if (copyBack)
            checkpointWanted_ = false;

        lock.unlock();
        (void)flush(wanted); // A failure shows in `lost`, to everyone.
        handled = wanted;
        if (copyBack) {
            checkpoint();
            behind_ = false;
        }
        lock.lock();
    }
    // In the same breath as the last look: whoever commits from now on flushes for itself.
    running_ = false;
    done_.notify_all();
}

void Durability::checkpoint()
{
    copyLogBack(*connection_);
    const int pages = logPages_;
    if (pages < longestLog)
        return;
    // The log starts over only when all of it is copied and the next writer finds it so.
    Database& database = connection_->database();
    const std::scoped_lock patient(database.patientWriter());
    std::unique_lock all(database.writer(), std::defer_lock);
    if (pages >= longestLogForAll)
        all.lock();
    copyLogBack(*connection_);
    // A reader that keeps an old state of the database also keeps the log: don't try again at every commit.
    longestLog_ = pages + checkpointPages;
}

void Durability::copyLogBack(Store& connection)
{
    if (lost())
        return;
    const int result =
        sqlite3_wal_checkpoint_v2(connection.handle(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    // Anything else, such as a busy database, leaves it to the next commit to ask again.
    if ((result & 0xff) == SQLITE_IOERR)
        lose();
}

Durability::Generation Durability::nextGeneration()
{
    const Generation generation = ++current_;
    if (durable() + 1 == generation)
        waitingSince_ = systemClock().monotonicNanoseconds();
    return generation;
}

Durability::Generation Durability::foundCommit()
{
    const Generation generation = nextGeneration();
    const std::scoped_lock lock(mutex_); // or the thread could miss it just before it begins to wait
    work_.notify_one();
    return generation;
}

Durability::Generation Durability::committed(Store& connection, int logPages)
{
    const Generation generation = nextGeneration();
    logPages_ = logPages;
    raise(largestLogBytes_, logBytes(logPages));
    if (running()) {
        {
            const std::scoped_lock lock(mutex_);
            if (logPages >= checkpointPages)
                checkpointWanted_ = behind_ = true;
        }
        work_.notify_one();
    } else if (logPages >= checkpointPages) {
        copyLogBack(connection);
    }
    return generation;
}

bool Durability::isDurableOrWake(Generation generation)
{
    if (durable() >= generation)
        return true;
    wakeWanted_ = true;
    return durable() >= generation; // A flush that ended in between knew of no wish to be woken.
}

Outcome Durability::waitFor(Generation generation)
{
    if (running()) {
        std::unique_lock lock(mutex_);
        done_.wait(lock, [&] { return durable() >= generation || lost() || !running(); });
    }
    // Another flush may be under way by now, and is none of this commit's business.
    if (!lost() && durable() >= generation)
        return {};
    return flush(generation);
}

Outcome Durability::flush(Generation upTo)
{
    return flushWith(upTo, [this] {
        if (!log_)
            return flushPath(logPath_) && flushPath(folder_);
        return isStillNamed(log_.get(), logPath_) && flushToDisk(log_.get());
    });
}

Outcome Durability::flushFolder(Generation generation)
{
    return flushWith(generation, [this] { return flushPath(folder_); });
}

template <class Flush>
Outcome Durability::flushWith(Generation upTo, Flush flush)
{
    const std::scoped_lock lock(flushing_);
    if (lost())
        return Error::StorageFlushFailed;
    if (durable() >= upTo)
        return {};

    const std::int64_t begun = systemClock().monotonicNanoseconds();
    if (!flush()) {
        lose();
        return Error::StorageFlushFailed;
    }
    const std::int64_t ended = systemClock().monotonicNanoseconds();
    {
        const std::scoped_lock waiting(mutex_);
        flushes_.add(begun, ended);
        waitingSince_ = begun; // what this flush left out was committed after it had begun
        raise(durable_, upTo);
    }
    done_.notify_all();
    if (wakeWanted_.exchange(false) && wake_)
        wake_();
    return {};
}

Durability::Figures Durability::figures()
{
    const std::scoped_lock lock(mutex_);
    Figures figures{
        .current = current(), .durable = durable(), .flushes = flushes_, .largestLogBytes = largestLogBytes_};
    if (figures.durable < figures.current) {
        const std::int64_t waiting = systemClock().monotonicNanoseconds() - waitingSince_;
        figures.waitingNanoseconds = static_cast<std::uint64_t>(std::max<std::int64_t>(waiting, 0));
    }
    return figures;
}

void Durability::lose()
{
    {
        const std::scoped_lock lock(mutex_);
        lost_ = true;
    }
    done_.notify_all();
    if (wake_)
        wake_();
}

} // namespace korvo
