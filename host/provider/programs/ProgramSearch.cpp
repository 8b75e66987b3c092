/*
 * Finds the programs of the catalogue's entries and tells the person what to do when a choice
 * can't be made for them. A pinned path goes first and leaves PATH unsearched. Without a pin, the
 * reviewed kinds are searched through all folders, so that a second, different program is noticed,
 * while other names take the first hit. Doubts travel as an error inside the candidate, and
 * resolveInstallation turns them into a state and an action; an error of the Result itself means
 * that the search could not be done.
 */
#include "host/provider/programs/ProgramSearch.h"

#include "base/FileDescriptor.h"
#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/programs/GenuineProgram.h"
#include "host/provider/programs/ProgramFile.h"
#include "host/provider/programs/ProgramPath.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t mostFolders = 128;
constexpr std::size_t longestAction = 512; // more is refused by apps, and the whole catalogue with it

// A kind's position here is also its place in the pins' paths_, so both must change together.
constexpr ProviderKind reviewedKinds[] = {ProviderKind::Claude, ProviderKind::Codex, ProviderKind::Opencode};

std::optional<std::size_t> pinPlace(std::string_view name)
{
    const auto found = std::ranges::find(reviewedKinds, name, [](ProviderKind kind) { return nameOf(kind); });
    if (found == std::end(reviewedKinds))
        return std::nullopt;
    return found - std::begin(reviewedKinds);
}

bool isShownPath(std::string_view path)
{
    return isPrintable(path, 1024) && isUtf8(path);
}

struct OpenedProgram {
    std::string realPath;
    FileDescriptor file;
};

// An executable regular file whose real path can be shown.
std::optional<OpenedProgram> openCandidate(const std::string& path)
{
    if (::access(path.c_str(), X_OK) != 0)
        return std::nullopt;
    const auto real = realPath(path);
    if (!real || !isShownPath(*real))
        return std::nullopt;
    // The path was resolved just before, so a link at its end means that the file was swapped;
    // O_NOFOLLOW refuses it.
    FileDescriptor file(::open(real->c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return std::nullopt;
    return OpenedProgram{*real, std::move(file)};
}

bool isExecutableFile(const std::string& path)
{
    // stat follows links, and the path stays as found on PATH; only reviewed programs are reported
    // by their real path.
    struct stat status;
    return ::access(path.c_str(), X_OK) == 0 && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

std::optional<ExecutableCandidate> examineReviewed(ProviderKind kind, const std::string& path)
{
    const auto program = openCandidate(path);
    if (!program)
        return std::nullopt;
    std::array<char, programHeadSize> head;
    const ssize_t size = ::pread(program->file.get(), head.data(), head.size(), 0);
    // A failed read gives -1, which becomes an empty head rather than a huge size.
    const std::string_view read(head.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
    ExecutableCandidate candidate{.path = program->realPath};
    // The candidate is kept despite the error, so that the person can be told where the doubtful
    // launcher lies.
    if (!isGenuineProgram(kind, program->realPath, read)) {
        candidate.error = Error::ProviderExecutablePinRequired;
        candidate.unrecognizedLauncher = true;
    }
    return candidate;
}

Result<std::vector<std::string_view>> searchedFolders(const std::string& searchPath)
{
    if (searchPath.size() > longestProgramPath)
        return Error::HostPathLimit;
    auto folders = foldersOf(searchPath);
    // Counted before the odd entries are dropped, so empty and relative ones use up the limit too.
    if (folders.size() > mostFolders)
        return Error::HostPathLimit;
    // One odd name must not spoil the whole catalogue.
    std::erase_if(folders, [](std::string_view folder) { return !isAbsolutePathText(folder) || !isShownPath(folder); });
    return folders;
}

// Two different programs of one name are a choice that only the person can make.
std::optional<ExecutableCandidate> searchReviewed(ProviderKind kind, std::span<const std::string_view> folders)
{
    std::optional<ExecutableCandidate> first;
    for (const std::string_view folder : folders) {
        auto candidate = examineReviewed(kind, fmt::format("{}/{}", folder, nameOf(kind)));
        if (candidate && !first) {
            // Real paths are compared, so one program reached through /bin and /usr/bin counts
            // once.
            first = std::move(candidate);
        } else if (candidate && candidate->path != first->path) {
            // With three different programs the last one found is named beside the first.
            first->otherPath = candidate->path;
            first->error = Error::ProviderExecutablePinRequired;
        }
    }
    // openProgram refuses scripts by default, so a Claude that begins with "#!" gets its error
    // here. An earlier error stays, as that choice must be made first.
    if (first && !first->error && kind == ProviderKind::Claude) {
        const auto program = openProgram(first->path);
        if (!program)
            first->error = program.error();
    }
    return first;
}

std::string refusalAction(std::string_view name, const ExecutableCandidate& candidate)
{
    // This error can only come from the check of Claude above, hence the fixed name.
    if (candidate.error == Error::ProviderNativeExecutableRequired)
        return "Install the native Claude Code executable on this computer.";
    std::string action;
    if (candidate.unrecognizedLauncher)
        action = fmt::format("Unrecognized {0} launcher at {1}. Confirm it with --provider-executable "
                             "{0}=/absolute/path.",
                             name, candidate.path);
    else if (!candidate.otherPath.empty())
        action = fmt::format("Multiple {0} executables found on PATH ({1}, {2}). Confirm one with "
                             "--provider-executable {0}=/absolute/path.",
                             name, candidate.path, candidate.otherPath);
    // Two paths of 300 bytes would pass the limit of 512, so the general advice without paths
    // takes over. It also serves errors that have no text of their own.
    if (!action.empty() && action.size() <= longestAction)
        return action;
    return fmt::format("Confirm the {0} installation on this computer with --provider-executable "
                       "{0}=/absolute/path.",
                       name);
}

} // namespace

Result<ExecutablePins> ExecutablePins::of(std::span<const ProviderPin> pins)
{
    ExecutablePins all;
    // One bad pin fails them all; no partial set is returned.
    for (const ProviderPin& pin : pins)
        TRY(all.set(pin));
    return all;
}

Outcome ExecutablePins::set(const ProviderPin& pin)
{
    const auto place = pinPlace(pin.provider);
    // Refuses names that are not reviewed, and a second pin for the same provider.
    if (!place || !paths_[*place].empty())
        return Error::InvalidProviderExecutable;
    const auto program = isAbsolutePathText(pin.executable) ? openCandidate(pin.executable) : std::nullopt;
    // The pin must already be the real path, so one that leads through a link is refused.
    if (!program || program->realPath != pin.executable)
        return Error::InvalidProviderExecutable;
    paths_[*place] = pin.executable;
    return {};
}

const std::string* ExecutablePins::find(std::string_view name) const
{
    const auto place = pinPlace(name);
    return place && !paths_[*place].empty() ? &paths_[*place] : nullptr;
}

Result<std::optional<ExecutableCandidate>> findProviderExecutable(std::string_view name, const ExecutablePins& pins,
                                                                  const ProgramPlaces& places)
{
    if (const std::string* const pinned = pins.find(name)) {
        const auto program = openCandidate(*pinned);
        // Looked at again in every search, as the file may have gone since it was pinned. There is
        // no falling back to PATH then: the person chose this program and no other.
        if (!program || program->realPath != *pinned)
            return std::nullopt;
        return ExecutableCandidate{.path = *pinned};
    }
    const auto folders = TRY(searchedFolders(places.path));
    if (const auto place = pinPlace(name))
        return searchReviewed(reviewedKinds[*place], folders);
    for (const std::string_view folder : folders)
        if (std::string path = fmt::format("{}/{}", folder, name); isExecutableFile(path))
            return ExecutableCandidate{.path = std::move(path)};
    return std::nullopt;
}

Result<std::optional<ExecutableCandidate>> resolveInstallation(Installation& installation, const ExecutablePins& pins,
                                                               const ProgramPlaces& places)
{
    const auto candidate = TRY(findProviderExecutable(installation.executableName, pins, places));
    if (!candidate)
        return std::nullopt;
    // The executable's path is not filled in here, only the state and the advice.
    if (candidate->error) {
        installation.state = InstallationState::Incompatible;
        installation.action = refusalAction(installation.executableName, *candidate);
        return candidate;
    }
    installation.executable = candidate->path;
    // A blocked entry keeps the action it came with, even though its program was found.
    installation.state = installation.startBlocked ? InstallationState::Incompatible : InstallationState::Found;
    if (!installation.startBlocked)
        installation.action = "Check version and sign-in before starting.";
    return candidate;
}

Result<std::vector<Installation>> findInstallations(const ExecutablePins& pins, const ProgramPlaces& places)
{
    auto installations = buildProviderCatalogue();
    // A program that isn't found leaves its entry unchanged and the search goes on; only a PATH
    // beyond the limits ends it for all.
    for (Installation& installation : installations)
        TRY(resolveInstallation(installation, pins, places));
    return installations;
}

} // namespace korvo::host
