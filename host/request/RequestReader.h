#pragma once

#include "base/Result.h"
#include "core/protocol/Sizes.h"

#include <string_view>

namespace korvo {
class Arena;
namespace json {
struct Fault;
}
} // namespace korvo

// From the bytes of a request to its record, in one pass. Numbers, enumerations and texts have several spellings;
// beyond that nothing is let through: no unknown or repeated member, no value out of its range, nothing behind the
// request.
namespace korvo::protocol {
struct HostRequest;
}

namespace korvo::host {

using namespace protocol;

// The request, checked for all that can be told without knowing the host: its id, and the members that only some
// methods take. It lies in the arena, its texts in the payload or the arena. The error is for logs; clients get what
// `answerUnreadable` writes.
Result<const HostRequest*> parseHostRequest(std::string_view payload, Arena& arena);

// The reply to a payload that `parseHostRequest` refused, and the error in it. It names the request only where a client
// can learn from it: when the method is unknown, and when a member of a gateway request is wrong.
struct UnreadableAnswer {
    std::string_view reply;
    Error error;
};
Result<UnreadableAnswer> answerUnreadable(std::string_view payload, Error error, Arena& arena);

// Only the record, without those checks: for requests that were accepted before and kept.
Result<const HostRequest*> readHostRequest(std::string_view text, Arena& arena, json::Fault* fault = nullptr);

} // namespace korvo::host
