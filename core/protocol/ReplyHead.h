#pragma once

#include "core/protocol/ErrorDetail.h"

// How every reply begins. What the method itself tells follows in the same object.
namespace korvo::protocol {

// Why the person must confirm a request by name.
struct RefusalRisk {
    std::string_view level;
    std::string_view reason;
    std::string_view action;
};

constexpr auto members(Record<RefusalRisk>)
{
    return record(required("level", &RefusalRisk::level), required("reason", &RefusalRisk::reason),
                  required("action", &RefusalRisk::action));
}

struct ReplyHead {
    std::optional<std::string_view> id; // none when the host couldn't read the request
    bool ok = false;
    std::optional<std::string_view> error;
    std::optional<bool> notDispatched; // true: nothing was done, and the same command may be sent again
    std::optional<RefusalRisk> risk;
    std::optional<std::string_view> line; // for the person who is to confirm
    std::optional<ErrorDetail> detail;
};

constexpr auto members(Record<ReplyHead>)
{
    return record(optional("id", &ReplyHead::id, nullWhenAbsent), required("ok", &ReplyHead::ok),
                  optional("error", &ReplyHead::error), optional("not_dispatched", &ReplyHead::notDispatched),
                  optional("risk", &ReplyHead::risk), optional("line", &ReplyHead::line),
                  optional("detail", &ReplyHead::detail));
}

} // namespace korvo::protocol
