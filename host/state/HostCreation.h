#pragma once

#include "host/state/HostKeyRecord.h"

#include <optional>

namespace korvo {
class Store;
}

// A new host made in the place of another one leaves a record beside its state directory: which host was replaced,
// which one was made, and whether it was finished. So a store put there from elsewhere isn't taken for the new host.
namespace korvo::host {

class StateClaim;
struct HostIdentity;
struct StoreKeyMaterial;

enum class HostCreationPhase : std::uint8_t { preparing, complete };

constexpr auto names(Enumeration<HostCreationPhase>)
{
    return enumeration<HostCreationPhase>(
        {{"preparing", HostCreationPhase::preparing}, {"complete", HostCreationPhase::complete}});
}

using OperationId = Identifier<struct OperationTag, 16>;

struct HostCreationRecord {
    unsigned version = 1;
    OperationId operation;
    std::string stateDirectory;
    HostId originalHost; // replaced
    HostKeyRecord originalPublicKey;
    HostCreationPhase phase = HostCreationPhase::preparing;
    std::optional<std::uint64_t> directoryDevice; // of the new state directory, as in its stamp
    std::optional<std::uint64_t> directoryInode;
    std::optional<HostId> host; // made
    std::optional<HostKeyRecord> publicKey;

    friend bool operator==(const HostCreationRecord&, const HostCreationRecord&) = default;
};

constexpr auto members(Record<HostCreationRecord>)
{
    return record(required("version", &HostCreationRecord::version),
                  required("operation_id", &HostCreationRecord::operation),
                  required("state_directory", &HostCreationRecord::stateDirectory),
                  required("original_host", &HostCreationRecord::originalHost),
                  required("original_public_key", &HostCreationRecord::originalPublicKey),
                  required("phase", &HostCreationRecord::phase),
                  optional("directory_device", &HostCreationRecord::directoryDevice, omittedWhenAbsent),
                  optional("directory_inode", &HostCreationRecord::directoryInode, omittedWhenAbsent),
                  optional("host", &HostCreationRecord::host, omittedWhenAbsent),
                  optional("public_key", &HostCreationRecord::publicKey, omittedWhenAbsent));
}

// Nothing when this directory's host replaced no other. `InvalidHostCreation`, `InvalidDevice` for a key, or what the
// JSON reader finds.
Result<std::optional<HostCreationRecord>> readHostCreationRecord(const StateClaim& claim);
Outcome writeCreationJournal(const StateClaim& claim, const HostCreationRecord& record, RandomSource& random);

// Before the state directory is opened: `HostCreationPending` when the creation wasn't finished, `HostCreationChanged`
// when another directory stands there now.
Outcome verifyHostCreation(const StateClaim& claim);

// `HostCreationChanged` unless this is the host that was made.
Outcome checkCreationIdentity(const HostCreationRecord& record, const HostIdentity& identity);

// The same for a store that may not be this host's at all. It is only read.
Outcome verifyHostCreationValues(const HostCreationRecord& record, Store& store, const StoreKeyMaterial& keys);

} // namespace korvo::host
