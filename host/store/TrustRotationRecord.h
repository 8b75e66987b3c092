/*
 * Describes the trust rotation record and reads it from JSON. The `names` functions give each
 * enumeration its text tags and the `members` functions tie fields to JSON names;
 * parseTrustRotationRecord reads through both, and json::toText writes through them. A new field
 * needs its entry in `members`, or it is neither read nor written.
 */
#pragma once

#include "base/JsonRecord.h"

#include <optional>
#include <string>

// The file in which the host keeps how far it has come in replacing the key that anchors its trust.
namespace korvo::host {

// Starts at 1, so a zero is no kind of anchor.
enum class TrustAnchorKind : std::uint8_t { Legacy = 1, Generation = 2 };

constexpr auto names(Enumeration<TrustAnchorKind>)
{
    return enumeration<TrustAnchorKind>(
        {{"legacy", TrustAnchorKind::Legacy}, {"generation", TrustAnchorKind::Generation}});
}

enum class TrustRotationReason : std::uint8_t { Proactive, SuspectedCompromise };

constexpr auto names(Enumeration<TrustRotationReason>)
{
    return enumeration<TrustRotationReason>({{"proactive", TrustRotationReason::Proactive},
                                             {"suspected_compromise", TrustRotationReason::SuspectedCompromise}});
}

// The reader takes a number as well as a name, so 1 means "claimed". The order is therefore part
// of the format: add new phases at the end.
enum class TrustRotationPhase : std::uint8_t { KeyPending, Claimed, Abandoned };

constexpr auto names(Enumeration<TrustRotationPhase>)
{
    return enumeration<TrustRotationPhase>({{"key_pending", TrustRotationPhase::KeyPending},
                                            {"claimed", TrustRotationPhase::Claimed},
                                            {"abandoned", TrustRotationPhase::Abandoned}});
}

struct TrustAnchorRef {
    TrustAnchorKind kind;
    std::string id;
    std::uint32_t serial;
    std::string publicKey;

    // Compares every field, so two references with the same id but another serial or key differ.
    friend bool operator==(const TrustAnchorRef&, const TrustAnchorRef&) = default;
};

constexpr auto members(Record<TrustAnchorRef>)
{
    return record(required("kind", &TrustAnchorRef::kind), required("id", &TrustAnchorRef::id),
                  required("serial", &TrustAnchorRef::serial), required("public_key", &TrustAnchorRef::publicKey));
}

struct TrustRotationRecord {
    // Eight bits wide: 256 is an `Overflow` when read. Any smaller number is taken as it is, so a
    // reader who cares about the version must check it.
    std::uint8_t version = 1;
    std::string operationId;
    std::string stateDirectory;
    std::uint64_t directoryDevice;
    // Needs the full 64 bits: 18446744073709551615 must come back exactly.
    std::uint64_t directoryInode;
    std::string anchorHost;
    std::string anchorPublicKey;
    TrustAnchorRef previous; // the anchor that is replaced
    TrustRotationReason reason;
    std::uint8_t ordinal;
    TrustRotationPhase phase = TrustRotationPhase::KeyPending;
    std::optional<std::string> fence;

    friend bool operator==(const TrustRotationRecord&, const TrustRotationRecord&) = default;
};

constexpr auto members(Record<TrustRotationRecord>)
{
    using Rotation = TrustRotationRecord;
    // An optional entry that is left out keeps its member's default, so version becomes 1 and
    // phase KeyPending. An absent fence is left out when written, too.
    return record(optional("version", &Rotation::version), required("operation_id", &Rotation::operationId),
                  required("state_directory", &Rotation::stateDirectory),
                  required("directory_device", &Rotation::directoryDevice),
                  required("directory_inode", &Rotation::directoryInode),
                  required("anchor_host", &Rotation::anchorHost),
                  required("anchor_public_key", &Rotation::anchorPublicKey), required("previous", &Rotation::previous),
                  required("reason", &Rotation::reason), required("ordinal", &Rotation::ordinal),
                  optional("phase", &Rotation::phase), optional("fence", &Rotation::fence, omittedWhenAbsent));
}

// Only what the text says; whether its values fit together is for those who act on them.
inline Result<TrustRotationRecord> parseTrustRotationRecord(std::string_view text)
{
    // Serves only while reading. The record holds its texts as std::string, so it may outlive the
    // arena.
    Arena arena;
    // Whatever follows the object is an error: a second "{}" after a good record makes the whole
    // text fail.
    return json::read<TrustRotationRecord>(text, arena, {.somethingLeft = Error::UnexpectedToken});
}

} // namespace korvo::host
