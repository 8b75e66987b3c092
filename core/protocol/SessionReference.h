#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"

namespace korvo::protocol {

// A session as a client names it: one life of it, on one host. The texts are as they came.
struct SessionReference {
    std::string_view host;
    std::string_view session;
    std::string_view incarnation;

    // The identifiers that they spell, or `InvalidIdentifier`. Which error a client gets for it is the handler's
    // choice.
    Result<core::SessionTarget> target() const;

    friend bool operator==(const SessionReference&, const SessionReference&) = default;
};

constexpr auto members(Record<SessionReference>)
{
    return record(required("host", &SessionReference::host), required("session", &SessionReference::session),
                  required("incarnation", &SessionReference::incarnation));
}

} // namespace korvo::protocol
