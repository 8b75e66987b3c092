#pragma once

#include "base/Uuid.h"
#include "core/protocol/Method.h"

namespace korvo {

namespace protocol {
struct HostRequest;
}

// A request as it leaves: the texts that its record pointed to needn't live any longer.
struct WrittenRequest {
    protocol::Method method;
    Uuid id; // also the envelope's correlation; that of a command is the command's
    ByteVector envelope;
    std::int64_t patience; // nanoseconds for the reply, once all of it has left
    bool waits = false;    // the host may keep it for a while, as it was asked to

    Bytes body() const; // as JSON

    // The same, under the id by which the owner is asked for their word.
    WrittenRequest confirmedBy(std::string_view confirmation) const;

    // Under this id, whatever the record has. `InvalidRequest` when it is longer than hosts take.
    static Result<WrittenRequest> from(const protocol::HostRequest& request, const Uuid& id);
    static Result<WrittenRequest> from(const protocol::HostRequest& request); // under a new one
};

} // namespace korvo
