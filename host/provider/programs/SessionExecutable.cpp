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

DefaultPrograms DefaultPrograms::find(const ExecutablePins& pins, const ProgramPlaces& places)
{
    DefaultPrograms found;
    for (const ProviderKind kind : kindsWithDefault) {
        Program& program = found.programs_[static_cast<std::size_t>(kind)];
        program.pinned = pins.find(nameOf(kind)) != nullptr;
        const auto candidate = findProviderExecutable(nameOf(kind), pins, places);
        if (candidate && *candidate && !(*candidate)->error)
            program.path = (*candidate)->path;
    }
    return found;
}

const std::string* DefaultPrograms::of(ProviderKind kind) const
{
    const Program& program = programs_[static_cast<std::size_t>(kind)];
    return program.path.empty() ? nullptr : &program.path;
}

bool DefaultPrograms::isOnlyChoice(ProviderKind kind) const
{
    return programs_[static_cast<std::size_t>(kind)].pinned;
}

Result<std::optional<std::string>> resolveProviderExecutable(ProviderKind kind, std::optional<std::string_view> wanted,
                                                             const DefaultPrograms& defaults,
                                                             const ProgramPlaces& places)
{
    const bool hasDefault = std::ranges::find(kindsWithDefault, kind) != std::end(kindsWithDefault);
    if (!hasDefault || (wanted && !defaults.isOnlyChoice(kind)))
        return wanted ? std::optional(std::string(*wanted)) : std::nullopt;
    const std::string* const program = defaults.of(kind);
    if (!program)
        return Error::ProviderNotReady;
    if (wanted && !isSameFile(*wanted, *program))
        return Error::ProviderExecutableMismatch;
    if (!wanted)
        TRY(refuseGrok(kind, *program, places));
    return *program;
}

Outcome checkProviderSwitch(ProviderKind stored, ProviderKind wanted, ProviderKind& culprit)
{
    if (stored == wanted || (isNative(stored) && isNative(wanted)))
        return {};
    culprit = isNative(wanted) ? stored : wanted;
    return Error::ResumeNotSupported;
}

Result<Standing> standingOf(Store& store, ProviderKind kind, const ProgramFile& program)
{
    const auto verdict = TRY(readQualification(store, kind, program));
    if (!verdict)
        return Standing::unknown;
    if (verdict->refusal)
        return refusalError(*verdict->refusal);
    return Standing::judged;
}

} // namespace korvo::host
