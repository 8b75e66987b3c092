/*
 * Chooses the program file for a session and decides whether an ended session may change its
 * provider. A named program is taken as it stands unless its kind is pinned; then it must be the
 * same file as the pinned one after links are resolved. With no name given, kinds with a default
 * are searched for and others yield nothing.
 */
#include "host/provider/programs/SessionExecutable.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr ProviderKind kindsWithDefault[] = {ProviderKind::Claude, ProviderKind::Codex, ProviderKind::Opencode};

bool isNative(ProviderKind kind)
{
    return kind == ProviderKind::Claude || kind == ProviderKind::Codex;
}

bool isSameFile(std::string_view path, const std::string& program)
{
    if (!isNormalPath(path))
        return false;
    const auto one = realPath(std::string(path));
    const auto other = realPath(program);
    return one && other && *one == *other;
}

} // namespace

Result<std::optional<std::string>> resolveProviderExecutable(ProviderKind kind, std::optional<std::string_view> wanted,
                                                             const ExecutablePins& pins, const ProgramPlaces& places)
{
    const bool hasDefault = std::ranges::find(kindsWithDefault, kind) != std::end(kindsWithDefault);
    const bool isPinned = pins.find(nameOf(kind)) != nullptr;
    if (!hasDefault || (wanted && !isPinned))
        return wanted ? std::optional(std::string(*wanted)) : std::nullopt;
    const auto program = TRY(findProviderExecutable(nameOf(kind), pins, places));
    if (!program || program->error)
        return Error::ProviderNotReady;
    if (wanted && !isSameFile(*wanted, program->path))
        return Error::ProviderExecutableMismatch;
    return program->path;
}

Outcome checkProviderSwitch(ProviderKind stored, ProviderKind wanted, ProviderKind& culprit)
{
    if (stored == wanted || (isNative(stored) && isNative(wanted)))
        return {};
    // From Opencode to Claude the culprit is Opencode, the stored kind. If neither kind is native,
    // the wanted one is named.
    culprit = isNative(wanted) ? stored : wanted;
    return Error::ResumeNotSupported;
}

} // namespace korvo::host
