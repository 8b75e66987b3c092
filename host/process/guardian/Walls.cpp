/*
 * Builds the bubblewrap command line that encloses an agent or a probed program, and asks the
 * kernel to cut off sockets with abstract names. confineGuardian and runConfinedProbe both resolve
 * real paths, gather what the program consists of, have rules made from that and hand them to
 * wallCommand; the first gives the command back, the second runs it at once. The order of the
 * arguments matters throughout, as bubblewrap carries out its mounts one after the other and a
 * later one covers an earlier one. No state is kept between calls: what isn't passed in is read
 * from the environment, the file system or the user database.
 */
#include "host/process/guardian/Walls.h"

#include "base/FileDescriptor.h"
#include "host/platform/Resources.h"
#include "host/process/Capture.h"
#include "host/process/OwnProgram.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <pwd.h>
#include <sstream>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Access = WallRule::Access;
using Arguments = std::vector<std::string>;
namespace files = std::filesystem;

// isWallProgram knows these processes by the last part of this path, so the two have to change
// together.
constexpr const char* wallProgram = "/usr/bin/bwrap";
constexpr const char* ownPlace = "/run/korvo-host"; // of this program behind the walls
constexpr int notStarted = 126;

// This list serves two ends: showSystem shows each folder, and isSystemFile leaves out of a
// program's parts what lies beneath one. A folder taken from here has to vanish from both, or
// programs would lack files that nobody lists.
constexpr std::array systemFolders = {"/usr", "/opt", "/bin", "/sbin", "/lib", "/lib32", "/lib64", "/libx32"};
// Names below /etc. The folder as a whole isn't shown, so whatever is missing here stays unseen
// behind the walls unless a rule brings it in.
constexpr std::array systemSettings = {
    "alternatives", "ca-certificates", "ca-certificates.conf", "gai.conf", "group",         "host.conf",
    "hostname",     "hosts",           "ld.so.cache",          "ld.so.conf", "ld.so.conf.d", "localtime",
    "networks",     "nsswitch.conf",   "passwd",               "pki",        "protocols",    "resolv.conf",
    "services",     "ssl",             "timezone",
};

void add(Arguments& to, std::initializer_list<std::string> words)
{
    to.insert(to.end(), words);
}

// Resolves the folder but not the last name: with /bin linked to /usr/bin, "/bin/sh" is judged as
// "/usr/bin/sh". A link in /usr/bin that leads to somebody's home thus counts as a system file
// itself, while its target has to be judged on its own. The added slash keeps "/optional/x" from
// passing for something in /opt.
bool isSystemFile(const files::path& path)
{
    std::error_code ignored;
    const std::string real = files::weakly_canonical(path.parent_path(), ignored) / path.filename();
    return std::ranges::any_of(systemFolders, [&](const std::string folder) { return real.starts_with(folder + '/'); });
}

// Links into what can be seen stay links, as some programs read a name from them. Others show what they lead to.
void showSystemFile(Arguments& arguments, const std::string& path)
{
    std::error_code missing;
    const files::path real = files::canonical(path, missing);
    // Not every system has a /lib32 or a /etc/pki, and bubblewrap gives up when the source of a
    // plain --ro-bind is missing.
    if (missing)
        return;
    // /etc/localtime, linked into /usr/share/zoneinfo, stays a link, so the name of the zone can
    // still be read from it. A /etc/resolv.conf that leads into /run can't stay one, as its target
    // isn't shown: the file itself is bound in its place.
    if (files::is_symlink(path) && (isSystemFile(real) || real.parent_path() == "/usr"))
        add(arguments, {"--symlink", files::read_symlink(path), path});
    else
        add(arguments, {"--ro-bind", real, path});
}

// The settings of the kernel belong to root, and so does an agent whose host runs as root: without any capability it
// could still name a program there that the kernel runs outside.
void protectKernel(Arguments& arguments)
{
    if (::geteuid() != 0)
        return;
    std::error_code ignored;
    for (const files::directory_entry& entry : files::directory_iterator("/proc", ignored)) {
        const std::string path = entry.path();
        // The index is 6, the first character after "/proc/": '1' for "/proc/1234", 's' for
        // "/proc/sys". Folders of processes are left out, as the new /proc has its own.
        const bool isOfProcess = std::isdigit(static_cast<unsigned char>(path[sizeof "/proc/" - 1]));
        // Doesn't follow links, so that "/proc/self" and "/proc/net" count as neither folder nor
        // file and are passed over.
        const files::file_status status = entry.symlink_status(ignored);
        const bool canBeWritten = (status.permissions() & files::perms::owner_write) != files::perms::none;
        // Folders are bound whole, files only when their owner may write them:
        // "/proc/sysrq-trigger" is, "/proc/cpuinfo" isn't. An entry may go before bubblewrap gets
        // to it, hence the "try".
        if (!isOfProcess && (files::is_directory(status) || (files::is_regular_file(status) && canBeWritten)))
            add(arguments, {"--ro-bind-try", path, path});
    }
}

void showSystem(Arguments& arguments)
{
    for (const char* folder : systemFolders)
        showSystemFile(arguments, folder);
    for (const char* name : systemSettings)
        showSystemFile(arguments, std::string("/etc/") + name);
    add(arguments, {"--proc", "/proc"});
    // Has to follow --proc, as the fresh /proc would otherwise cover these binds.
    protectKernel(arguments);
    add(arguments, {"--dev", "/dev", "--tmpfs", "/tmp"});
}

// Only a readable path may be missing; a writable one that isn't there makes bubblewrap fail, and
// the program doesn't start. The order of the rules is kept, so a rule for a folder has to come
// before those for places inside it.
void apply(const WallRule& rule, Arguments& arguments)
{
    switch (rule.access) {
    case Access::hidden: add(arguments, {"--tmpfs", rule.path}); break;
    case Access::readable: add(arguments, {"--ro-bind-try", rule.path, rule.path}); break;
    case Access::writable: add(arguments, {"--bind", rule.path, rule.path}); break;
    case Access::link: add(arguments, {"--symlink", rule.target, rule.path}); break;
    }
}

// Looks at the first 512 bytes at most. A failed read gives an empty line, which interpreterOf
// takes for a program that isn't a script.
std::string firstLineOf(const std::string& path)
{
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    std::string text(512, '\0');
    const auto size = readUpTo(file.get(), {reinterpret_cast<Byte*>(text.data()), text.size()});
    text.resize(size ? *size : 0);
    return text.substr(0, text.find('\n'));
}

// Takes the first hit, as a shell does, but skips empty and relative entries, whose meaning hangs
// on the working folder: "bin::/usr/bin" is searched in /usr/bin alone.
std::string findInPath(const std::string& name)
{
    const char* const path = std::getenv("PATH");
    std::istringstream folders(path ? path : "");
    for (std::string folder; std::getline(folders, folder, ':');)
        if (folder.starts_with('/') && ::access((folder + '/' + name).c_str(), X_OK) == 0)
            return folder + '/' + name;
    return "";
}

// "#!/path/to/it …" or "#!/usr/bin/env its-name".
std::string interpreterOf(const std::string& program)
{
    const std::string line = firstLineOf(program);
    if (!line.starts_with("#!"))
        return "";
    std::istringstream words(line.substr(2));
    std::string interpreter;
    words >> interpreter;
    if (!interpreter.ends_with("/env"))
        return interpreter;
    // Passes over the options of env: "#!/usr/bin/env -S node --fast" stops at "node", and the
    // rest is left unread.
    while (words >> interpreter && interpreter.starts_with('-')) {
    }
    return findInPath(interpreter);
}

// Takes the first "/node_modules/" in the path, so that nested ones are covered too:
// "/w/node_modules/a/node_modules/b/run.js" gives "/w/node_modules". Failing that, it climbs to
// the nearest folder with a pyvenv.cfg, such as "/w/venv" for "/w/venv/bin/python". The root
// itself is never looked at.
std::string surroundingsOf(const std::string& program)
{
    constexpr std::string_view modules = "/node_modules/";
    if (const std::size_t place = program.find(modules); place != std::string::npos)
        return program.substr(0, place + modules.size() - 1);
    for (files::path folder = files::path(program).parent_path(); folder != folder.root_path();
         folder = folder.parent_path())
        if (files::exists(folder / "pyvenv.cfg"))
            return folder;
    return "";
}

// Takes null as well, so that an unset variable and a path that doesn't exist end the same way.
std::optional<std::string> realPath(const char* path)
{
    std::error_code missing;
    const std::string real = path ? files::canonical(path, missing) : files::path();
    return !path || missing ? std::nullopt : std::optional(real);
}

// Asks the user database and not HOME, since confineGuardian takes HOME for the home of the
// session. An entry of "/" counts as none, as it would stand for the whole file system.
std::string homeOfThisUser()
{
    const passwd* const user = ::getpwuid(::geteuid());
    return user && user->pw_dir && isProfileSafePath(user->pw_dir) && std::string_view(user->pw_dir) != "/"
               ? user->pw_dir
               : "";
}

// "HOST/SESSION/…"
std::optional<std::string> sessionOfAgent()
{
    const std::string_view agent = std::getenv("KORVO_AGENT") ? std::getenv("KORVO_AGENT") : "";
    const std::size_t slash = agent.find('/');
    if (slash == std::string_view::npos)
        return std::nullopt;
    // "host/abc/1" leaves "abc/1" here, and then "abc".
    const std::string_view rest = agent.substr(slash + 1);
    return std::string(rest.substr(0, rest.find('/')));
}

// An agent that is a server is started by the host's own program, which is told where it lies.
std::vector<std::string> partsOfAgent(const GuardianCommand& command)
{
    std::vector<std::string> parts = partsOfProgram(command.program);
    if (command.arguments.size() > 2 && command.arguments[1] == "opencode-server")
        std::ranges::copy(partsOfProgram(command.arguments[2]), std::back_inserter(parts));
    return parts;
}

// Compares device and inode, as bubblewrap mounts by name while the caller holds an open folder: a
// name that by now leads elsewhere is refused.
bool isSameFolder(const std::string& path, int folder)
{
    struct stat named;
    struct stat open;
    return ::stat(path.c_str(), &named) == 0 && ::fstat(folder, &open) == 0 && S_ISDIR(open.st_mode) &&
           named.st_dev == open.st_dev && named.st_ino == open.st_ino;
}

} // namespace

std::vector<std::string> wallCommand(const std::vector<WallRule>& rules, Network network, const std::string& folder,
                                     const std::vector<std::string>& program)
{
    // Without a session of its own, so that the agent stays in its terminal's.
    Arguments command{wallProgram, "--die-with-parent", "--unshare-pid", "--unshare-ipc", "--cap-drop", "ALL"};
    if (network == Network::none)
        add(command, {"--unshare-net"});
    showSystem(command);
    // After the system's files, so that a rule can open a place below the empty /tmp or cover
    // something shown before.
    for (const WallRule& rule : rules)
        apply(rule, command);
    // Missing while an update replaces it. Programs that are only looked at don't need it.
    add(command, {"--ro-bind-try", korvo_host_self_executable(), ownPlace, "--chdir", folder, "--"});
    // Behind the "--", so that bubblewrap takes none of these words for options of its own.
    command.insert(command.end(), program.begin(), program.end());
    return command;
}

// Goes through wallCommand without rules, so the trial needs the same namespaces and mounts of the
// system as a real start. Anything but Captured::done, a timeout included, counts as no walls.
Outcome tryWalls()
{
    const FileDescriptor folder(::open("/", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const Captured tried = korvo_host_capture({.program = wallProgram,
                                               .arguments = wallCommand({}, Network::none, "/", {"/bin/true"}),
                                               .folder = folder.get(),
                                               .outputLimit = 1,
                                               .timeout = std::chrono::seconds(5)},
                                              [](Bytes) {});
    return tried == Captured::done ? Outcome() : Error::SessionConfinementUnavailable;
}

std::vector<std::string> partsOfProgram(const std::string& program)
{
    std::vector<std::string> parts;
    const auto addPart = [&](const std::string& path) {
        if (!path.empty() && !isSystemFile(path) && std::ranges::find(parts, path) == parts.end())
            parts.push_back(path);
    };
    std::string file = program;
    // An interpreter can be a script itself, and lie in an environment of its own.
    for (int depth = 0; depth < 4 && !file.empty(); ++depth) {
        const std::string real = realPath(file.c_str()).value_or("");
        // Both names are needed. The python of an environment is often a link into /usr, so only
        // the name as given leads to pyvenv.cfg; a command linked to a package shows its
        // "node_modules" only once resolved.
        addPart(surroundingsOf(file));
        addPart(surroundingsOf(real));
        addPart(file);
        addPart(real);
        file = interpreterOf(file);
    }
    return parts;
}

Result<std::vector<std::string>> confineGuardian(const GuardianCommand& command, int project,
                                                 const std::vector<std::string>& inside)
{
    const auto root = realPath(command.stateDirectory.c_str());
    // The kernel's link for an open descriptor leads to where the folder lies now, whatever it was
    // called when it was opened.
    const auto folder = realPath(fmt::format("/proc/self/fd/{}", project).c_str());
    const auto home = realPath(std::getenv("HOME"));
    const auto host = realPath(std::getenv("KORVO"));
    const auto session = sessionOfAgent();
    // Only the level that walls in the host's state can be had here.
    if (command.confinement != 1 || !root || !folder || !home || !host || !session || !isSameFolder(*folder, project))
        return Error::SessionConfinementUnavailable;
    ConfinementSpec spec{.root = *root,
                         .project = *folder,
                         .home = *home,
                         .readable = partsOfAgent(command),
                         .sessionId = *session,
                         .credentialId = {},
                         .projectReadOnly = command.confinementOption,
                         .personHome = homeOfThisUser()};
    // The path as written and the resolved one, as the agent calls the host by the first and a
    // link there needs the second. KORVO can't be unset here, or `host` would be empty.
    for (const std::string& path : {*host, std::string(std::getenv("KORVO"))})
        if (!isSystemFile(path) && std::ranges::find(spec.readable, path) == spec.readable.end())
            spec.readable.push_back(path);
    const auto rules = buildConfinementProfile(spec);
    // There before the daemon listens in it, or the agent would never find it.
    if (!rules || (::mkdir((*root + "/agent").c_str(), 0700) != 0 && errno != EEXIST))
        return Error::SessionConfinementUnavailable;
    std::vector<std::string> program{ownPlace};
    program.insert(program.end(), inside.begin(), inside.end());
    return wallCommand(*rules, Network::shared, *folder, program);
}

int runConfinedProbe(std::span<const std::string_view> words)
{
    // The words are the subcommand, the home and then the program, so fewer than three leave
    // nothing to run.
    const auto home = words.size() > 2 ? realPath(std::string(words[1]).c_str()) : std::nullopt;
    if (!home)
        return notStarted;
    const std::vector<std::string> program(words.begin() + 2, words.end());
    const auto rules = buildConfinementProfile({.root = files::path(*home).parent_path(),
                                                .project = {},
                                                .home = *home,
                                                .readable = partsOfProgram(program[0])});
    if (!rules)
        return notStarted;
    // The list behind data() lives until the end of this statement; kept as a bare pointer for a
    // later one, it would dangle.
    execute(wallProgram, -1, pointersTo(wallCommand(*rules, Network::none, *home, program)).data());
    return notStarted;
}

void leaveNamedServices()
{
    // As Landlock's sixth version takes it; older headers don't know the last member.
    struct {
        // With zero here and below, this ruleset handles neither files nor the network and leaves
        // access to them as it was.
        std::uint64_t files = 0;
        std::uint64_t network = 0;
        std::uint64_t scoped = 1; // sockets with an abstract name
    } const rules;
    // A kernel that doesn't know the last member refuses the whole structure. The descriptor is
    // then invalid and the process goes on unrestricted, which canLeaveNamedServices can tell
    // beforehand.
    const FileDescriptor ruleset(static_cast<int>(::syscall(SYS_landlock_create_ruleset, &rules, sizeof rules, 0)));
    // The kernel demands this promise from a process without privileges before it may restrict
    // itself. Both last through fork and exec.
    if (ruleset && ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0)
        ::syscall(SYS_landlock_restrict_self, ruleset.get(), 0);
}

bool canLeaveNamedServices()
{
    constexpr int askForVersion = 1;
    // Without rules and with this flag, the call returns Landlock's version. A kernel without
    // Landlock answers -1, which is below 6 as well.
    return ::syscall(SYS_landlock_create_ruleset, nullptr, 0, askForVersion) >= 6;
}

bool isWallProgram(const ProcessSnapshot& process)
{
    return korvo_host_process_name(process.identity.id) == "bwrap";
}

} // namespace korvo::host
