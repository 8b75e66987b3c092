/*
 * Runs a program on a pseudo-terminal and gives it a second way out, a pipe on a fixed descriptor,
 * for what shouldn't mix with the screen. `Bash` uses both: the shell writes the commands it has
 * run to the pipe and then shows a numbered prompt. `run` waits for that prompt, so the report is
 * there by the time it looks.
 */
#include "core/testing/Terminal.h"

#include <array>
#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::testing {
namespace {

// The same 9 as in the shell's PROMPT_COMMAND below.
constexpr int reportDescriptor = 9;

std::vector<char*> pointersTo(std::vector<std::string>& texts)
{
    // They point into the texts, which mustn't change or go away before execve has read them. It
    // needs the null at the end.
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

std::string readSome(int descriptor)
{
    pollfd source{descriptor, POLLIN, 0};
    std::array<char, 65536> buffer;
    // Takes what is there, which may be part of a line. Silence for 30 seconds, an error and the
    // end all lead to the exception.
    const ssize_t length = poll(&source, 1, 30'000) == 1 ? read(descriptor, buffer.data(), buffer.size()) : 0;
    if (length <= 0)
        throw std::runtime_error("the program on the terminal keeps quiet or has ended");
    return {buffer.data(), static_cast<std::size_t>(length)};
}

} // namespace

ProgramOnTerminal::ProgramOnTerminal(std::vector<std::string> arguments, std::vector<std::string> environment)
{
    environment.insert(environment.end(), {"TERM=xterm-256color", "LC_ALL=C.UTF-8"});
    const auto argumentPointers = pointersTo(arguments);
    const auto environmentPointers = pointersTo(environment);
    std::array<int, 2> report;
    if (pipe2(report.data(), O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    process_ = forkpty(&terminal_, nullptr, nullptr, nullptr);
    if (process_ == 0) {
        // This copy stays open through execve, while the pipe's own descriptors are closed by it.
        dup2(report[1], reportDescriptor);
        execve(arguments[0].c_str(), argumentPointers.data(), environmentPointers.data());
        _exit(127);
    }
    // Otherwise the pipe would stay open on this side, and the program's end would go unseen
    // there.
    close(report[1]);
    report_ = report[0];
    if (process_ < 0)
        throw std::runtime_error("no pseudo-terminal");
}

ProgramOnTerminal::~ProgramOnTerminal()
{
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    close(terminal_);
    close(report_);
}

void ProgramOnTerminal::type(std::string_view keys)
{
    while (!keys.empty()) {
        const ssize_t written = write(terminal_, keys.data(), keys.size());
        if (written <= 0)
            throw std::runtime_error("the terminal takes no keys");
        keys.remove_prefix(static_cast<std::size_t>(written));
    }
}

std::string ProgramOnTerminal::readScreen()
{
    return readSome(terminal_);
}

std::string ProgramOnTerminal::readReport()
{
    return readSome(report_);
}

bool ProgramOnTerminal::hasReport() const
{
    pollfd source{report_, POLLIN, 0};
    // Doesn't wait. The end of the pipe counts as well, and reading then throws.
    return poll(&source, 1, 0) == 1;
}

Bash::Bash()
    : program_({"/bin/bash", "--norc", "--noprofile", "-i"},
               {"INPUTRC=/dev/null", "PATH=/nonexistent", "HISTFILE=/dev/null",
                // Each prompt has its number, and what was run since the last one is told before it.
                "PROMPT_COMMAND=fc -ln -500 >&9 2>/dev/null; history -c; PS1=\"<$((++prompts))>\""})
{
    waitForPrompt();
}

std::vector<std::string> Bash::run(std::string_view keys)
{
    // The keys must lead to exactly one new prompt, or the count here falls out of step with the
    // shell's.
    program_.type(keys);
    waitForPrompt();
    std::vector<std::string> lines;
    std::string told = program_.hasReport() ? program_.readReport() : "";
    for (std::size_t end; (end = told.find('\n')) != told.npos; told.erase(0, end + 1)) {
        // For "\t ls" `end` is 4, which leaves two characters, "ls".
        const std::string line = told.substr(2, end - 2); // behind the indentation
        if (line.find_first_not_of(" \t") != line.npos)
            lines.push_back(line);
    }
    return lines;
}

// It is shown once the line editor reads the keys. Before that the terminal would edit them itself.
void Bash::waitForPrompt()
{
    const std::string prompt = "<" + std::to_string(++prompts_) + ">";
    // Collected, since a prompt may arrive split between two reads.
    for (std::string screen; !screen.contains(prompt);)
        screen += program_.readScreen();
}

} // namespace korvo::testing
