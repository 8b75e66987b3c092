#pragma once

#include "base/Random.h"
#include "base/RecordNames.h"
#include "core/SessionTarget.h"
#include "host/store/StoreKeys.h"

#include <string>

// What a new daemon needs to take over a running agent lies sealed in `runtime_checkpoints`. Each value opens only for
// its own run and purpose.
namespace korvo::host {

enum class RuntimePurpose : std::uint8_t {
    Credentials,
    Parser, // the state of the agent's translator
    Tracker,
    Handoff, // a terminal's state
    Partial  // output that has no end yet
};

constexpr auto names(Enumeration<RuntimePurpose>)
{
    return enumeration<RuntimePurpose>({{"credentials", RuntimePurpose::Credentials},
                                        {"parser", RuntimePurpose::Parser},
                                        {"tracker", RuntimePurpose::Tracker},
                                        {"handoff", RuntimePurpose::Handoff},
                                        {"partial", RuntimePurpose::Partial}});
}

inline constexpr std::size_t longestRuntimeRecord = 1'114'112;

// `CheckpointLimit` when the value is longer than that.
Result<ByteVector> sealCheckpointValue(const StoreKeyMaterial& keys, const core::SessionTarget& target,
                                       RuntimePurpose purpose, Bytes value, RandomSource& random);

// `CorruptStorage` when it can't be a record, or what `openSealedValue` says of it.
Result<SecretBytes> openRuntimeRecord(const StoreKeyMaterial& keys, const core::SessionTarget& target,
                                      RuntimePurpose purpose, Bytes record);

} // namespace korvo::host
