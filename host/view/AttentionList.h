#pragma once

#include "host/request/Call.h"

namespace korvo {
class Store;
}

namespace korvo::host {

class Access;
class OwnerConfirmations;

struct AttentionSources {
    Store& store;
    const HostId& host;
    const OwnerConfirmations& confirmations;
    const Access& access;
};

// What wants the person in all sessions, oldest first, at most 128 at a time; the owner also learns what waits for
// their word. `InvalidCursor`; `OverviewChanged` for a client that holds another revision of the overview.
Result<Answer> listAttention(Call& call, const AttentionSources& sources);

} // namespace korvo::host
