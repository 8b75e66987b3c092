#pragma once

#include "base/Identifier.h"

namespace korvo::core {

using IncarnationId = Identifier<struct IncarnationTag, 16>;
using MessageId = Identifier<struct MessageTag, 16>;

// One life of one session on one host. A session that starts anew keeps its id and gets another incarnation.
struct SessionTarget {
    HostId host;
    SessionId session;
    IncarnationId incarnation;

    static Result<SessionTarget> read(ByteReader& reader)
    {
        SessionTarget target;
        std::memcpy(&target, TRY(reader.bytes(sizeof target)).data(), sizeof target);
        return target;
    }

    // The three identifiers in a row, as records and digests have them.
    Bytes bytes() const { return {host.value.data(), sizeof *this}; }

    friend bool operator==(const SessionTarget&, const SessionTarget&) = default;
};
static_assert(sizeof(SessionTarget) == 48 && std::is_trivially_copyable_v<SessionTarget>);

} // namespace korvo::core
