#include "host/provider/programs/ProbeWalls.h"

#include "host/platform/Resources.h"

#include <algorithm>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::string_view probeCommand = "confined-provider-probe";
constexpr const char* wallProgram = "/usr/bin/bwrap";
constexpr int notStarted = 126;

// Nothing below /home, /root, /run, /tmp, /var, or of the person's own programs in /usr/local and /opt.
constexpr const char* systemPlaces[] = {
    "/usr/bin",   "/usr/sbin", "/usr/lib", "/usr/lib32",       "/usr/lib64",     "/usr/libexec",      "/usr/share",
    "/bin",       "/sbin",     "/lib",     "/lib32",           "/lib64",         "/etc/alternatives", "/etc/group",
    "/etc/passwd", "/etc/ssl", "/etc/ld.so.cache", "/etc/localtime", "/etc/nsswitch.conf"};

std::vector<std::string> wallArguments(const std::string& home, const std::string& program)
{
    std::vector<std::string> arguments{"bwrap", "--unshare-all", "--die-with-parent", "--cap-drop", "ALL",
                                       "--proc", "/proc", "--dev", "/dev"};
    const auto add = [&](std::initializer_list<std::string> words) {
        arguments.insert(arguments.end(), words);
    };
    for (const char* const place : systemPlaces)
        add({"--ro-bind-try", place, place});
    add({"--bind", home, home, "--ro-bind", program, program, "--chdir", home});
    add({"--setenv", "TMPDIR", home, "--setenv", "CLAUDE_CODE_TMPDIR", home, "--", program});
    return arguments;
}

// The host's own program, run again with this command, becomes the walls before it gets to its `main`. So it has opened
// nothing and read no secret.
__attribute__((constructor)) void becomeWallsIfAsked(int count, char** values, char**)
{
    enum : int { command = 1, home, program, ownArguments };
    if (count < ownArguments || values[command] != probeCommand)
        return;
    std::vector<std::string> arguments = wallArguments(values[home], values[program]);
    std::copy(values + ownArguments, values + count, std::back_inserter(arguments));
    std::vector<char*> pointers;
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    ::execv(wallProgram, pointers.data());
    ::_exit(notStarted);
}

} // namespace

WalledProgram::WalledProgram(std::string program, std::string home)
    : program_(std::move(program)), scope_{.variable = "HOME", .folder = std::move(home)}
{
}

ProgramRun WalledProgram::run(std::vector<std::string> arguments) const
{
    ProgramRun run{.program = korvo_host_self_executable(),
                   .arguments = {std::string(probeCommand), scope_.folder, program_},
                   .folder = scope_.folder,
                   .account = &scope_,
                   .privateHome = true};
    std::ranges::move(arguments, std::back_inserter(run.arguments));
    return run;
}

} // namespace korvo::host
