#include "host/platform/Log.h"

#include "base/FileDescriptor.h"
#include "host/platform/QuietThread.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <condition_variable>
#include <cstdlib>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <system_error>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t longestQueue = 64 * 1024;
constexpr std::size_t longestJournalLine = 1023;

// Whether what is written to this file lands in the journal by itself, as the service manager says.
bool isJournal(int file)
{
    const char* stream = std::getenv("JOURNAL_STREAM");
    struct stat status;
    return stream && ::fstat(file, &status) == 0 && fmt::format("{}:{}", status.st_dev, status.st_ino) == stream;
}

class Journal {
public:
    explicit Journal(const std::string& path) : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0))
    {
        path.copy(address_.sun_path, sizeof address_.sun_path - 1);
        const timeval patience{.tv_sec = 1, .tv_usec = 0};
        ::setsockopt(socket_.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    }

    // A piece of text can end within a line, whose rest comes later.
    void add(std::string_view text)
    {
        while (!text.empty()) {
            const std::size_t end = text.find('\n');
            // Kept one character too long, a line stays recognised as such.
            line_.append(text.substr(0, end).substr(0, longestJournalLine + 1 - line_.size()));
            if (end == std::string_view::npos)
                return;
            if (!line_.empty() && line_.size() <= longestJournalLine)
                send();
            line_.clear();
            text.remove_prefix(end + 1);
        }
    }

private:
    void send()
    {
        const auto entry = fmt::format("SYSLOG_IDENTIFIER=korvo-host\nPRIORITY=6\nMESSAGE={}\n", line_);
        const int flags = MSG_NOSIGNAL | (stuck_ ? MSG_DONTWAIT : 0);
        stuck_ = ::sendto(socket_.get(), entry.data(), entry.size(), flags, reinterpret_cast<const sockaddr*>(&address_),
                          sizeof address_) < 0 &&
                 errno == EAGAIN;
    }

    FileDescriptor socket_;
    sockaddr_un address_{.sun_family = AF_UNIX, .sun_path = {}};
    std::string line_;
    bool stuck_ = false; // waited for in vain, and not again until it takes something
};

class Log {
public:
    bool begin(std::string journal);
    void end();
    void add(std::string_view lines);

private:
    void write(const std::string& journalPath);
    void writeToError(std::string_view text);
    bool isRunning();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::string queue_;
    bool running_ = false;
    FileDescriptor error_; // a copy, as standard error may be led elsewhere later
    std::thread writer_;
};

bool Log::begin(std::string journal)
{
    if (writer_.joinable())
        return true;
    error_ = FileDescriptor(::fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!error_)
        return false;

    const std::scoped_lock lock(mutex_);
    queue_.reserve(longestQueue);
    try {
        writer_ = startQuietThread([this, journal = std::move(journal)] { write(journal); });
    } catch (const std::system_error&) {
        return false;
    }
    running_ = true;
    return true;
}

void Log::end()
{
    if (!writer_.joinable())
        return;
    {
        const std::scoped_lock lock(mutex_);
        running_ = false;
    }
    changed_.notify_one();
    writer_.join();
    error_.reset();
}

void Log::add(std::string_view lines)
{
    const int reason = errno;
    {
        const std::scoped_lock lock(mutex_);
        if (running_ && lines.size() <= longestLogMessage && queue_.size() + lines.size() <= longestQueue)
            queue_ += lines;
    }
    changed_.notify_one();
    errno = reason;
}

void Log::write(const std::string& journalPath)
{
    std::optional<Journal> journal;
    if (!isJournal(error_.get()))
        journal.emplace(journalPath);
    std::string taken;
    taken.reserve(longestQueue);
    for (;;) {
        {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [this] { return !queue_.empty() || !running_; });
            taken.swap(queue_);
        }
        if (taken.empty())
            return;
        if (journal)
            journal->add(taken);
        writeToError(taken);
        taken.clear();
    }
}

void Log::writeToError(std::string_view text)
{
    while (!text.empty()) {
        // Its reader may have stopped reading, for which the end of the host doesn't wait.
        pollfd writable{.fd = error_.get(), .events = POLLOUT, .revents = 0};
        if (::poll(&writable, 1, 1000) == 0) {
            if (!isRunning())
                return;
            continue;
        }
        // A pipe that can be written to takes as much as this at once.
        const ssize_t written = ::write(error_.get(), text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
        if (written <= 0)
            return;
        text.remove_prefix(static_cast<std::size_t>(written));
    }
}

bool Log::isRunning()
{
    const std::scoped_lock lock(mutex_);
    return running_;
}

// Never destroyed: other threads may log until the process is gone.
Log& theLog()
{
    static Log& log = *new Log;
    return log;
}

} // namespace

bool korvo_host_log_begin(std::string journal)
{
    return theLog().begin(std::move(journal));
}

void korvo_host_log_end()
{
    theLog().end();
}

void korvo_host_log(std::string_view lines)
{
    theLog().add(lines);
}

LogDetail korvo_host_log_detail()
{
    static const LogDetail detail = [] {
        const char* wanted = std::getenv("KORVO_HOST_LOG");
        const std::string_view name = wanted ? wanted : "";
        return name == "connections" ? LogDetail::connections
               : name == "requests"  ? LogDetail::requests
                                     : LogDetail::ordinary;
    }();
    return detail;
}

} // namespace korvo::host
