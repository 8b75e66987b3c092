/*
 * Runs a child process with pipes on its three standard streams and a poll loop in `pumpUntil`
 * through which the waiting methods go. Whatever a caller waits for, that loop takes in standard
 * output, standard error and the exit status together, so the child can't get stuck on a full pipe
 * meanwhile. Output gathers in `unread_`, from which the reading methods take it, while `errors_`
 * only grows. Between such calls nothing is read.
 */
#include "base/testing/Program.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fmt/format.h>
#include <poll.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace korvo::testing {
namespace {

using Clock = std::chrono::steady_clock;

// Both ends close on exec, so a program started elsewhere in the test can't hold one open and hide
// the end of a stream. The copies that `dup2` makes lose that flag and survive.
struct Pipe {
    FileDescriptor read;
    FileDescriptor write;

    Pipe()
    {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        read = FileDescriptor(ends[0]);
        write = FileDescriptor(ends[1]);
    }
};

// The changes come first, then the test's own entries whose names aren't among them: "WHO=us"
// keeps an inherited "WHO=them" out.
std::vector<std::string> environmentWith(const std::vector<std::string>& changes)
{
    const auto nameOf = [](std::string_view entry) { return entry.substr(0, entry.find('=')); };
    std::vector<std::string> entries = changes;
    for (char** entry = environ; *entry != nullptr; ++entry)
        if (std::ranges::none_of(changes, [&](const auto& change) { return nameOf(change) == nameOf(*entry); }))
            entries.emplace_back(*entry);
    return entries;
}

// The pointers lead into the strings themselves, so `texts` must stay unchanged and alive until
// exec. The null at the end is what `execvpe` stops at.
std::vector<char*> pointersTo(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

} // namespace

Program::Program(std::vector<std::string> command, ProgramSettings settings)
    : name_(command.at(0)), settings_(std::move(settings))
{
    std::signal(SIGPIPE, SIG_IGN); // A program that closed its input shows in `write`.
    Pipe input, output, error;
    // Memory is allocated before the fork: in the child, another thread's lock on the allocator
    // might never be released.
    std::vector<std::string> environment = environmentWith(settings_.environment);
    const auto arguments = pointersTo(command);
    const auto variables = pointersTo(environment);

    id_ = ::fork();
    // A group of its own lets the destructor reach the program's children too.
    if (id_ == 0) {
        ::setpgid(0, 0);
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        // An ignored signal stays ignored across exec, so the program would otherwise inherit the
        // test's setting.
        std::signal(SIGPIPE, SIG_DFL);
        ::dup2(input.read.get(), STDIN_FILENO);
        ::dup2(output.write.get(), STDOUT_FILENO);
        ::dup2(error.write.get(), STDERR_FILENO);
        ::syscall(SYS_close_range, 3, ~0u, 0);
        // A folder or program that can't be used shows as exit status 127 in `wait`, not as an
        // exception here.
        if (settings_.folder.empty() || ::chdir(settings_.folder.c_str()) == 0)
            ::execvpe(arguments[0], arguments.data(), variables.data());
        ::_exit(127);
    }
    if (id_ < 0)
        throw std::runtime_error("no process for " + name_);
    ::setpgid(id_, id_); // Here too, as a signal may be sent before the program gets so far.
    // This descriptor becomes readable when the process ends, so one `poll` can watch for that and
    // for output.
    process_ = FileDescriptor(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
    // The child's ends stay in the local pipes and close on return. If the test kept them, it
    // would never see the output end.
    input_ = std::move(input.write);
    output_ = std::move(output.read);
    error_ = std::move(error.read);
    for (const auto* const end : {&input_, &output_, &error_})
        ::fcntl(end->get(), F_SETFL, O_NONBLOCK);
}

Program::~Program()
{
    ::kill(-id_, SIGKILL);
    // The kill comes first, as `takeStatus` waits without a time limit.
    if (!status_)
        takeStatus();
}

template <class Done>
bool Program::pumpUntil(std::string_view awaited, Done done, bool writing)
{
    // One deadline holds for the whole call; output that trickles in doesn't extend it.
    const auto deadline = Clock::now() + settings_.patience;
    while (!done()) {
        // The end of the process isn't enough, as output may still lie in the pipes or come from
        // its children.
        if (!output_ && !error_ && !process_)
            return false;
        // Those that are gone have the descriptor -1, which `poll` passes over.
        std::array<pollfd, 4> ends = {pollfd{output_.get(), POLLIN, 0}, pollfd{error_.get(), POLLIN, 0},
                                      pollfd{process_.get(), POLLIN, 0},
                                      pollfd{writing ? input_.get() : -1, POLLOUT, 0}};
        // Rounded up, so that 0.4 ms left is a wait of 1 ms and not yet a failure.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        if (left.count() <= 0 || ::poll(ends.data(), ends.size(), static_cast<int>(left.count())) == 0)
            throw std::runtime_error(fmt::format("{} kept us waiting for {}. Unread output:\n{}\nErrors:\n{}", name_,
                                                 awaited, unread_, errors_));
        // Any event counts, since a hangup is reported without POLLIN and only `receive` can find
        // the end.
        if (ends[0].revents != 0)
            receive(output_, unread_);
        if (ends[1].revents != 0)
            receive(error_, errors_);
        if (ends[2].revents != 0)
            takeStatus();
    }
    return true;
}

void Program::receive(FileDescriptor& from, std::string& into)
{
    std::array<char, 65536> buffer;
    const ssize_t size = ::read(from.get(), buffer.data(), buffer.size());
    if (size > 0)
        into.append(buffer.data(), static_cast<std::size_t>(size));
    else if (size == 0 || errno != EAGAIN)
        from.reset();
}

void Program::write(std::string_view text)
{
    // Whoever only writes could wait for a program that waits for its output to be read.
    const auto written = [&] {
        // The condition itself does the writing: each pass hands over what the pipe has room for
        // and cuts it off the front. A full pipe gives EAGAIN, which cuts off nothing.
        const ssize_t size = ::write(input_.get(), text.data(), text.size());
        if (size < 0 && errno != EAGAIN)
            throw std::runtime_error(name_ + " has closed its input. Errors:\n" + errors_);
        text.remove_prefix(size < 0 ? 0 : static_cast<std::size_t>(size));
        return text.empty();
    };
    pumpUntil("it to read its input", written, true);
}

void Program::closeInput()
{
    input_.reset();
}

std::optional<std::string> Program::readLine()
{
    // Text after the last line break counts as a line once the output ends: "a\nb" gives "a", "b",
    // then nothing.
    pumpUntil("a line", [&] { return unread_.find('\n') != std::string::npos || !output_; });
    if (unread_.empty())
        return std::nullopt;
    const std::size_t end = unread_.find('\n');
    std::string line = unread_.substr(0, end);
    // Without a line break `end` is npos, which erases everything; npos + 1 would wrap to 0 and
    // return the same text forever.
    unread_.erase(0, end == std::string::npos ? end : end + 1);
    return line;
}

std::string Program::waitForLine(std::string_view part)
{
    while (auto line = readLine())
        if (line->find(part) != std::string::npos)
            return *line;
    throw std::runtime_error(fmt::format("{} never said \"{}\". Errors:\n{}", name_, part, errors_));
}

std::string Program::readToEnd()
{
    pumpUntil("its end", [&] { return !output_; });
    return std::exchange(unread_, {});
}

void Program::waitForError(std::string_view part)
{
    if (!pumpUntil(part, [&] { return errors_.find(part) != std::string::npos; }))
        throw std::runtime_error(fmt::format("{} never said \"{}\". Errors:\n{}", name_, part, errors_));
}

void Program::signal(int number)
{
    // Once the status is taken, the system may give the id to another process.
    if (!status_)
        ::kill(id_, number);
}

void Program::takeStatus()
{
    int status = 0;
    ::waitpid(id_, &status, 0);
    // SIGTERM, number 15, gives 143, as in a shell.
    status_ = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    process_.reset();
}

int Program::wait()
{
    pumpUntil("its end", [&] { return status_.has_value(); });
    return *status_;
}

std::string builtProgram(std::string_view name)
{
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}

} // namespace korvo::testing
