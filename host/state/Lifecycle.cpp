/*
 * Reads and writes the lifecycle record of a state directory. Reading is strict: the size is
 * bounded, the JSON must match the record, and isSound then checks what spans several fields.
 * Writing instead makes the incarnation list fit the phase before it stores the record.
 */
#include "host/state/Lifecycle.h"

#include "base/PrivateFile.h"

namespace korvo::host {
namespace {

constexpr const char* lifecycleFile = "host.lifecycle";
constexpr std::size_t longestRecord = 16'384;

bool isSound(const HostLifecycle& lifecycle)
{
    if (lifecycle.version != 1)
        return false;
    if (!lifecycle.incarnations || lifecycle.incarnations->empty())
        return true;
    std::vector<core::IncarnationId> incarnations = *lifecycle.incarnations;
    // Sorting puts equal identifiers side by side for adjacent_find; it works on a copy, so the
    // record keeps its order.
    std::ranges::sort(incarnations);
    return lifecycle.phase != HostLifecyclePhase::clean && incarnations.size() <= mostIncarnations &&
        std::ranges::adjacent_find(incarnations) == incarnations.end();
}

} // namespace

Result<std::optional<HostLifecycle>> readHostLifecycle(int stateFolder)
{
    const auto content = TRY(readPrivateStateFile(stateFolder, lifecycleFile, longestRecord));
    if (!content)
        return std::nullopt;
    Arena arena;
    auto lifecycle = json::read<HostLifecycle>(content->text(), arena, {.accept = Accept::Nothing});
    // A malformed identifier counts as a damaged record, while other reader errors pass through
    // unchanged.
    if (!lifecycle)
        return lifecycle.error() == Error::InvalidIdentifier ? Error::InvalidStateRecord : lifecycle.error();
    if (!isSound(*lifecycle))
        return Error::InvalidStateRecord;
    return *std::move(lifecycle);
}

Outcome writeHostLifecycle(int stateFolder, HostLifecycle lifecycle, RandomSource& random)
{
    // A handoff with nothing to hand over is stored as an empty list, not as a missing one.
    if (lifecycle.phase != HostLifecyclePhase::handoff)
        lifecycle.incarnations.reset();
    else if (!lifecycle.incarnations)
        lifecycle.incarnations.emplace();
    return writeRecordFile(stateFolder, lifecycleFile, asBytes(TRY(json::toText(lifecycle))), random);
}

} // namespace korvo::host
