#pragma once

#include "host/request/Call.h"

namespace korvo {
class Store;
}

// A session's events and settled attentions, for clients that ask for them a page at a time.
namespace korvo::host {

class EventPages;

// `session.events`: at most 32 events before or after a sequence, as JSON.
Result<Answer> replySessionEvents(Call& call, Store& store, const HostId& host);

// `session.sync`: a page of what followers are sent, within JSON or as a binary record.
Result<Answer> replySessionSync(Call& call, Store& store, const HostId& host, const EventPages& pages);

// `attention.cleared`
Result<Answer> replyClearedAttention(Call& call, Store& store, const HostId& host);

} // namespace korvo::host
