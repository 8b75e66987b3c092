/*
 * Tells whether an executable is grok, whatever path leads to it, and refuses it if so. The checks
 * go from cheap to costly: first the provider kind and the bare name, then the form of the
 * resolved path, and last the identity of the file against the places where grok gets installed.
 * An empty outcome means that none of them matched.
 */
#include "host/provider/programs/GrokProgram.h"

#include "host/platform/StateEntries.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::string_view grok = "grok";

// "/…/Caskroom/grok-build/1.2.3/grok-1.2.3-macos-aarch64"
bool isPackaged(std::string_view path)
{
    const std::string_view folder = folderOf(path);
    const std::string_view package = folderOf(folder);
    std::string_view name = lastPart(path);
    if (!package.ends_with("/Caskroom/grok-build") || !name.starts_with("grok-"))
        return false;
    name.remove_prefix(5);
    // The version folder must come back in the file's name. In the example "1.2.3" is cut off and
    // "-macos-aarch64" is left; a file named for 1.2.30 would leave "0-macos-aarch64" and fail.
    if (!name.starts_with(lastPart(folder)))
        return false;
    name.remove_prefix(lastPart(folder).size());
    return name == "-macos-aarch64" || name == "-macos-x86_64";
}

bool isInstalledGrok(const ProgramIdentity& program, std::string_view executable, const ProgramPlaces& places)
{
    // Looks for an entry "grok" right beside the executable, which finds a second name in the same
    // folder.
    if (programIdentityMatches(program, folderOf(executable), grok))
        return true;
    if (programIdentityMatches(program, places.home, ".grok/bin/grok") ||
        programIdentityMatches(program, places.home, ".grok/bin/agent"))
        return true;
    constexpr std::string_view systemFolders[] = {"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin"};
    const auto holdsIt = [&](std::string_view folder) { return programIdentityMatches(program, folder, grok); };
    return std::ranges::any_of(systemFolders, holdsIt) || std::ranges::any_of(foldersOf(places.path), holdsIt);
}

} // namespace

bool isGrokExecutablePath(std::string_view path)
{
    return lastPart(path) == grok || isPackaged(path);
}

bool programIdentityMatches(const ProgramIdentity& expected, std::string_view folder, std::string_view name)
{
    constexpr std::size_t longest = 1023;
    // The 1 stands for the slash between them. A relative folder, which a search path may hold,
    // matches nothing.
    if (!isAbsolutePathText(folder) || folder.size() + 1 + name.size() > longest)
        return false;
    const auto found = korvo_host_program_identity(fmt::format("{}/{}", folder, name));
    return found && *found == expected;
}

Outcome refuseGrok(ProviderKind kind, const std::string& executable, const ProgramPlaces& places)
{
    if (kind == ProviderKind::Grok || lastPart(executable) == grok)
        return Error::GrokNotQualified;
    // A bare or relative name leads to no certain file here, so only the name check above applies
    // to it.
    if (!isAbsolutePathText(executable))
        return {};
    if (const auto real = realPath(executable); real && isGrokExecutablePath(*real))
        return Error::GrokNotQualified;
    // Catches a file whose real path doesn't look like grok but which is the same file as an
    // installed one.
    const auto program = korvo_host_program_identity(executable);
    if (program && isInstalledGrok(*program, executable, places))
        return Error::GrokNotQualified;
    return {};
}

} // namespace korvo::host
