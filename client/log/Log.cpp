/*
 * Formats log entries and sends each as one datagram to the journal's socket, then as a line to
 * the terminal if there is one. All `Log` objects share a single `Journal`, made at the first
 * write; they hold just their category. The template methods of the header end in `Log::write`,
 * which does the formatting.
 */
#include "client/log/Log.h"

#include "base/FileDescriptor.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace korvo {
namespace {

class Journal {
public:
    Journal(std::string_view path, bool hasTerminal)
        : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)), hasTerminal_(hasTerminal)
    {
        // One byte less than the array holds, so the path stays terminated by zero. A longer path
        // is cut.
        path.copy(address_.sun_path, sizeof address_.sun_path - 1);
    }

    void write(Log::Level level, std::string_view category, std::string_view message) const
    {
        // `MESSAGE` has no equals sign: in this form of the journal's protocol the name is
        // followed by a line break, eight bytes of size, the data and another line break.
        std::string entry = fmt::format("SYSLOG_IDENTIFIER=korvo\nKORVO_SUBSYSTEM=ai.fennrook.korvo\n"
                                        "KORVO_CATEGORY={}\nPRIORITY={}\nMESSAGE\n",
                                        category, static_cast<int>(level));
        const std::uint64_t size = message.size(); // little-endian, and the only form that a line break fits into
        entry.append(reinterpret_cast<const char*>(&size), sizeof size).append(message) += '\n';
        ::sendto(socket_.get(), entry.data(), entry.size(), MSG_DONTWAIT | MSG_NOSIGNAL,
                 reinterpret_cast<const sockaddr*>(&address_), sizeof address_);

        // With a timeout of zero the poll only asks whether the terminal takes output now, and the
        // line is dropped if not.
        pollfd terminal{.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0}; // someone may have stopped it
        if (hasTerminal_ && ::poll(&terminal, 1, 0) == 1) {
            const std::string line = fmt::format("{}: {}\n", category, message);
            [[maybe_unused]] const ssize_t written = ::write(STDERR_FILENO, line.data(), line.size());
        }
    }

private:
    FileDescriptor socket_;
    sockaddr_un address_{.sun_family = AF_UNIX, .sun_path = {}};
    bool hasTerminal_;
};

// Never destroyed: other threads may log until the process is gone.
Journal& theJournal()
{
    static Journal& journal = *new Journal("/run/systemd/journal/socket", ::isatty(STDERR_FILENO) == 1);
    return journal;
}

} // namespace

bool Log::writesDebug()
{
    // The environment is read once, at the first call; a later change of the variable has no
    // effect.
    static const bool writes = [] {
        const char* detail = std::getenv("KORVO_LOG");
        return detail && std::string_view(detail) == "debug";
    }();
    return writes;
}

void Log::failure(std::string_view operation, Error error) const
{
    if (error == Error::Canceled)
        debug("{} cancelled", operation);
    else
        this->error("{} failed: {}", operation, errorName(error));
}

void Log::write(Level level, fmt::string_view text, fmt::format_args values) const
{
    theJournal().write(level, category_, fmt::vformat(text, values));
}

void logs::useJournal(const std::string& socket)
{
    // Replaces the content of the shared object, so references to it stay good. No lock guards
    // this against `write`, so it belongs before other threads log.
    theJournal() = Journal(socket, false);
}

} // namespace korvo
