/*
 * Reads the erasure journal that lies beside a state directory and turns it into leave to open the
 * directory or an error. The journal is parsed twice, first for its version and then for its
 * phase.
 */
#include "host/state/ErasureJournal.h"

#include "base/JsonRecord.h"
#include "base/PrivateFile.h"
#include "host/state/StateClaim.h"

namespace korvo::host {
namespace {

struct JournalVersion {
    unsigned version = 0;
};
constexpr auto members(Record<JournalVersion>)
{
    return record(required("version", &JournalVersion::version));
}

struct JournalPhase {
    ErasurePhase phase = ErasurePhase::reviewed;
};
constexpr auto members(Record<JournalPhase>)
{
    return record(required("phase", &JournalPhase::phase));
}

} // namespace

Outcome readStateErasureRecord(const StateClaim& claim)
{
    // No journal means that no erasure was ever noted, which is fine.
    const auto journal = TRY(readPrivateStateFile(claim.parent(), claim.recordName(), 16'384));
    if (!journal)
        return {};
    // The version by itself first, as a later one may have phases of its own.
    Arena arena;
    // Each reading knows a single member, so it has to tolerate the others.
    const json::ReadOptions options{.accept = Accept::UnknownMembers};
    if (TRY(json::read<JournalVersion>(journal->text(), arena, options)).version != 1)
        return Error::UnsupportedStateErasure;
    // `complete` is refused just like `erasing`.
    if (TRY(json::read<JournalPhase>(journal->text(), arena, options)).phase != ErasurePhase::reviewed)
        return Error::HostDataErasurePending;
    return {};
}

} // namespace korvo::host
