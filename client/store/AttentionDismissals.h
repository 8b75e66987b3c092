#pragma once

#include "base/Uuid.h"
#include "client/store/AppDatabase.h"
#include "core/SessionTarget.h"

// What a person dismissed of what wanted attention. Each is dismissed by one command: whoever comes second is told the
// first one.
namespace korvo {

struct AttentionDismissal {
    core::SessionTarget target;
    std::uint64_t attention = 0; // the host's number for it, from 1
    Uuid command;
    std::optional<ByteVector> notice; // up to 64 KiB
    bool confirmed = false;           // by the host

    friend bool operator==(const AttentionDismissal&, const AttentionDismissal&) = default;
};

class AttentionDismissals {
public:
    explicit AttentionDismissals(AppDatabase& database) : database_(database) {}

    // The one that holds: this, or an earlier one of the same session. `WrongHost` when it was another session's.
    Task<AttentionDismissal> reserve(AttentionDismissal dismissal);
    Task<> confirm(AttentionDismissal dismissal); // `WrongHost` for one that isn't there

    Task<std::optional<AttentionDismissal>> find(HostId host, std::uint64_t attention);
    Task<std::vector<AttentionDismissal>> list(HostId host, std::uint64_t offset); // 256 at most, the newest first
    Task<std::uint64_t> count(HostId host);

private:
    AppDatabase& database_;
};

} // namespace korvo
