/*
 * Starts a host as a process in a session of its own, kills the one behind a socket, asks the
 * login shell for its PATH, and finds the last line of a log. `startHost` and `loginPath` both set
 * up a `Spawning`: they add their file actions first and call `run` last, which closes the
 * remaining descriptors and spawns.
 */
#include "hostinstall/HostProgram.h"

#include "base/LocalSocket.h"

#include <array>
#include <csignal>
#include <chrono>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace korvo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr auto longestShell = std::chrono::seconds(3);
constexpr std::string_view pathMark = "korvo-path:"; // a shell's own start may print more

// Owns the two spawn objects, which must be initialised before use and destroyed once. The child
// leads a new session, so its process id is also its group id, and `loginPath` relies on that to
// kill the whole group.
class Spawning {
public:
    Spawning()
    {
        ::posix_spawn_file_actions_init(&files);
        ::posix_spawnattr_init(&attributes);
        // Blocked and ignored signals survive an exec, so the child gets an empty mask and default
        // handling instead of whatever this process has set.
        sigset_t none, all;
        ::sigemptyset(&none);
        ::sigfillset(&all);
        ::posix_spawnattr_setsigmask(&attributes, &none);
        ::posix_spawnattr_setsigdefault(&attributes, &all);
        ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~Spawning()
    {
        ::posix_spawn_file_actions_destroy(&files);
        ::posix_spawnattr_destroy(&attributes);
    }
    Spawning(const Spawning&) = delete;
    Spawning& operator=(const Spawning&) = delete;

    // The first word must be there and must be a path, since `posix_spawn` doesn't search PATH.
    // The lists are taken by value because the call wants pointers to mutable text.
    Result<pid_t> run(std::vector<std::string> words, std::vector<std::string> environment)
    {
        ::posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
        pid_t process = 0;
        if (::posix_spawn(&process, words.front().c_str(), &files, &attributes, pointers(words).data(),
                          pointers(environment).data()) != 0)
            return Error::HostStartFailed;
        return process;
    }

    posix_spawn_file_actions_t files;

private:
    // The pointers borrow from `texts`, which must stay unchanged while they are used. The null at
    // the end marks the end of the list for the call.
    static std::vector<char*> pointers(std::vector<std::string>& texts)
    {
        std::vector<char*> all;
        for (std::string& text : texts)
            all.push_back(text.data());
        all.push_back(nullptr);
        return all;
    }

    posix_spawnattr_t attributes;
};

std::vector<std::string> environmentWith(const std::map<std::string, std::string>& added)
{
    std::vector<std::string> all;
    for (char** one = environ; *one; ++one) {
        const std::string_view entry(*one);
        // An inherited variable that is also in `added` is left out, so that the child doesn't get
        // the name twice with two values.
        if (!added.contains(std::string(entry.substr(0, entry.find('=')))))
            all.emplace_back(entry);
    }
    for (const auto& [name, value] : added)
        all.push_back(name + "=" + value);
    return all;
}

// Returns what has arrived by the end of the input, an error or the deadline, so the text may be
// incomplete.
std::string readFor(int from, Clock::time_point deadline)
{
    std::string text;
    std::array<char, 4096> part{};
    while (true) {
        // The time left is worked out anew in each round, so output that trickles in can't push
        // the deadline back.
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now()).count();
        pollfd ready{.fd = from, .events = POLLIN, .revents = 0};
        if (left <= 0 || ::poll(&ready, 1, static_cast<int>(left)) <= 0)
            return text;
        const ssize_t count = ::read(from, part.data(), part.size());
        if (count <= 0)
            return text;
        text.append(part.data(), static_cast<std::size_t>(count));
    }
}

} // namespace

Result<HostProgram> startHost(const HostStart& start)
{
    Spawning spawning;
    ::posix_spawn_file_actions_addopen(&spawning.files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    ::posix_spawn_file_actions_addopen(&spawning.files, STDOUT_FILENO, start.log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    ::posix_spawn_file_actions_adddup2(&spawning.files, STDOUT_FILENO, STDERR_FILENO);

    std::vector<std::string> words{start.program};
    words.insert(words.end(), start.arguments.begin(), start.arguments.end());
    HostProgram host;
    host.process = TRY(spawning.run(std::move(words), environmentWith(start.environment)));
    // The descriptor refers to this very process and becomes readable when it ends, even if the
    // number is used again later.
    host.end = FileDescriptor(static_cast<int>(::syscall(SYS_pidfd_open, host.process, 0)));
    return host;
}

void endHost(const std::string& socket)
{
    const FileDescriptor connection = connectLocalSocket(socket);
    // The process id comes from the socket's peer, so no stored id is needed. Nothing is killed if
    // nobody answers or the peer belongs to another user.
    const auto host = connection ? peerOf(connection.get()) : std::nullopt;
    if (host && host->user == ::geteuid())
        ::kill(host->process, SIGKILL);
}

std::string loginPath()
{
    const char* const shell = std::getenv("SHELL");
    std::array<int, 2> ends{};
    // Returns an empty text when there is no absolute shell path or no pipe. Close-on-exec keeps
    // the pipe out of other children, while the copy made as the shell's output stays open.
    if (!shell || *shell != '/' || ::pipe2(ends.data(), O_CLOEXEC) != 0)
        return "";
    const FileDescriptor output(ends[0]);
    FileDescriptor input(ends[1]);

    Spawning spawning;
    ::posix_spawn_file_actions_addopen(&spawning.files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    ::posix_spawn_file_actions_adddup2(&spawning.files, input.get(), STDOUT_FILENO);
    ::posix_spawn_file_actions_addopen(&spawning.files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    // The line break before the mark separates it from a start file's unfinished line. The shell,
    // not this program, expands PATH.
    const std::string command = "printf '\\n" + std::string(pathMark) + "%s\\n' \"$PATH\"";
    const auto process = spawning.run({shell, "-l", "-c", command}, environmentWith({}));
    if (!process)
        return "";
    // While this process holds the writing end, the reader never sees the end of the input and
    // would wait the full three seconds.
    input.reset();
    const std::string said = readFor(output.get(), Clock::now() + longestShell);
    ::kill(-*process, SIGKILL); // whatever a start file has left running
    ::waitpid(*process, nullptr, 0);

    // The last mark counts, as start files print before the command runs. For
    // "hi\nkorvo-path:/bin\n" the mark is at 3, the value starts at 14 and the line break is at
    // 18, which leaves "/bin".
    const std::size_t mark = said.rfind(pathMark);
    if (mark == said.npos)
        return "";
    const std::size_t from = mark + pathMark.size();
    return said.substr(from, said.find('\n', from) - from);
}

std::string lastLine(const std::filesystem::path& log)
{
    constexpr std::streamoff most = 4096;
    std::ifstream file(log, std::ios::binary | std::ios::ate);
    // The file is opened at its end, so the position is its size. A log that can't be opened
    // counts as 0, the reads below fail, and the result is empty.
    const std::streamoff size = file ? static_cast<std::streamoff>(file.tellg()) : 0;
    // Only the tail is read: a log of 10000 bytes is read from 5904. The first line may thus be
    // cut, and a last line longer than 4096 bytes loses its beginning.
    file.seekg(std::max<std::streamoff>(0, size - most));
    std::string last;
    for (std::string line; std::getline(file, line);)
        if (line.find_first_not_of(" \t\r") != line.npos)
            last = line;
    return last;
}

} // namespace korvo
