/*
 * Opens and creates what an agent is started from: the project folder, the program and the
 * session's own folders. `openLaunchFiles` takes practice apart first, which gets a numbered
 * folder and runs the host's own program. Otherwise it checks the paths as text, opens the
 * project, chooses and opens the program, and makes the folders last, so that a refusal before
 * that leaves no new ones behind.
 */
#include "host/live/start/LaunchFiles.h"

#include "host/platform/Resources.h"
#include "host/platform/StateEntries.h"
#include "host/process/Confinement.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/programs/GrokProgram.h"
#include "host/provider/programs/LaunchArguments.h"
#include "host/provider/programs/ProgramPath.h"
#include "host/provider/programs/SessionExecutable.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr int mostPracticeFolders = 100'000;

Outcome checkPath(std::string_view path, std::string_view field, ErrorDetail& detail)
{
    if (isAbsolutePathText(path))
        return {};
    detail.field = std::string(field);
    // With a leading slash the path is absolute but malformed, and just the field is named; a
    // relative one is handed back as well.
    if (path.starts_with('/'))
        return Error::InvalidPath;
    detail.path = std::string(path);
    return Error::RelativePath;
}

bool isInside(std::string_view path, std::string_view folder)
{
    // The character after the prefix has to be a slash: `/a/bc` starts with `/a/b`, but its
    // character 4 is `c`. That index is in range, because a path that starts with the folder and
    // differs from it is longer. The root is apart, as it ends in the slash itself.
    return folder == "/" || path == folder || (path.starts_with(folder) && path[folder.size()] == '/');
}

Result<FileDescriptor> openProject(const std::string& project, const std::string& stateFolder)
{
    FileDescriptor folder(::open(project.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Failures other than these two are reported as not found.
    if (!folder)
        return errno == ENOTDIR ? Error::ProjectNotDirectory
               : errno == EACCES ? Error::ProjectUnreadable
                                 : Error::ProjectNotFound;
    // Links are resolved on both sides, or a linked project could hide that it holds the state.
    // With the state in `/home/u/state`, the project `/home/u` is refused and `/home/u/code`
    // isn't.
    const auto real = realPath(project);
    const auto state = realPath(stateFolder);
    // An agent that may write there could make itself the host.
    if (!real || !state || isInside(*state, *real))
        return Error::ProjectHoldsHostState;
    return folder;
}

// A new folder with the first number that nobody has.
Result<std::string> makePracticeFolder(const std::string& stateFolder)
{
    const std::string parent = stateFolder + "/practice";
    const auto folder = korvo_host_directory(parent);
    if (!folder)
        return Error::PracticeStorage;
    for (int number = 1; number <= mostPracticeFolders; ++number) {
        const std::string name = std::to_string(number);
        // Creating the folder is itself the test, so two starts at once can't get the same number.
        // With 1 and 2 there already, the third try makes 3.
        if (::mkdirat(folder->get(), name.c_str(), 0700) == 0)
            return fmt::format("{}/{}", parent, name);
        if (errno != EEXIST)
            return Error::PracticeStorage;
    }
    return Error::PracticeLimit;
}

Result<LaunchFiles> openPractice(const std::string& stateFolder)
{
    LaunchFiles files;
    files.program = TRY(openProgram(korvo_host_self_executable()));
    files.project = TRY(makePracticeFolder(stateFolder));
    files.newFolders.push_back(files.project);
    files.projectFolder = FileDescriptor(::open(files.project.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!files.projectFolder)
        return Error::PracticeStorage;
    return files;
}

// They stay with the session, and what lies in them is there for its next run.
Outcome makeSessionFolders(const LaunchOrder& order, const std::string& stateFolder, LaunchFiles& files)
{
    const std::string session = order.target.session.text();
    const auto make = [&](const std::string& path) -> Outcome {
        TRY(korvo_host_directory(path));
        // A resumed session may have files in these folders; listed here, they would go when
        // nothing comes of the start.
        if (!order.endedRun)
            files.newFolders.push_back(path);
        return {};
    };
    TRY(korvo_host_directory(stateFolder + "/assets"));
    TRY(make(assetFolderPath({.stateFolder = stateFolder, .executable = {}}, session)));
    if (!isSessionConfined())
        return {};
    files.home = fmt::format("{}/session-home-{}", stateFolder, session);
    return make(files.home);
}

// A session goes on with the program that it had, or with the host's present choice where that is gone: updates replace
// programs.
Result<std::string> chooseProgram(const LaunchOrder& order, const ExecutablePins& pins, const ProgramPlaces& places)
{
    std::optional<std::string_view> wanted = order.program;
    // The replacement is for the remembered program. One that the client names now stays wanted,
    // even if it can't be run.
    if (order.isLastProgram && wanted && ::access(order.program->c_str(), X_OK) != 0)
        wanted.reset();
    const auto program = TRY(resolveProviderExecutable(order.provider, wanted, pins, places));
    if (!program)
        return Error::ExecutableNotFound;
    TRY(refuseGrok(order.provider, *program, places));
    return *program;
}

Outcome checkProgram(const std::string& program)
{
    // Asked in two steps, to tell a missing file from one that may not be run.
    if (::access(program.c_str(), F_OK) != 0)
        return Error::ExecutableNotFound;
    return ::access(program.c_str(), X_OK) == 0 ? Outcome() : Error::ExecutableNotExecutable;
}

} // namespace

Result<LaunchFiles> openLaunchFiles(const LaunchOrder& order, const std::string& stateFolder,
                                    const ExecutablePins& pins, const ProgramPlaces& places, ErrorDetail& detail)
{
    if (order.isPractice) {
        LaunchFiles files = TRY(openPractice(stateFolder));
        TRY(makeSessionFolders(order, stateFolder, files));
        return files;
    }
    TRY(checkPath(order.project, "project", detail));
    if (order.program)
        TRY(checkPath(*order.program, "executable", detail));
    LaunchFiles files;
    files.project = order.project;
    files.projectFolder = TRY(openProject(order.project, stateFolder));
    const std::string program = TRY(chooseProgram(order, pins, places));
    TRY(checkProgram(program));
    // The interpreter of a script opens it again by its path, so a provider that may be a script
    // isn't run through the descriptor. For the others scripts are refused.
    files.runsByDescriptor = !protocolOf(order.provider).mayBeScript;
    files.program = TRY(openProgram(program, files.runsByDescriptor ? Scripts::refused : Scripts::allowed));
    // Some programs read from their name what they are to be. Behind walls only their real files are sure to be seen.
    if (!files.runsByDescriptor && !isSessionConfined())
        files.program.path = program;
    TRY(makeSessionFolders(order, stateFolder, files));
    return files;
}

} // namespace korvo::host
