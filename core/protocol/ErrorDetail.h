#pragma once

#include "base/Record.h"

#include <cstdint>
#include <optional>
#include <string>

namespace korvo::protocol {

// Which session an error speaks of, as texts for the client.
struct CurrentSession {
    std::string host;
    std::string session;
    std::string incarnation;
};

constexpr auto members(Record<CurrentSession>)
{
    return record(required("host", &CurrentSession::host), required("session", &CurrentSession::session),
                  required("incarnation", &CurrentSession::incarnation));
}

// What a refused request may learn besides the error's name.
struct ErrorDetail {
    std::optional<std::string> grant;
    std::optional<std::string> rule;
    std::optional<std::string> path;
    std::optional<std::string> field;
    std::optional<std::int64_t> limit;
    std::optional<std::int64_t> size;
    std::optional<std::string> request;
    std::optional<std::string> kind;
    std::optional<std::string> state;
    std::optional<CurrentSession> current;
    std::optional<std::string> method;
    std::optional<std::string> next;
    std::optional<std::int64_t> retryAfter; // seconds
    std::optional<std::string> filter;      // of a repository, that stopped the request

    bool isEmpty() const
    {
        return !grant && !rule && !path && !field && !limit && !size && !request && !kind && !state && !current &&
               !method && !next && !retryAfter && !filter;
    }
};

constexpr auto members(Record<ErrorDetail>)
{
    return record(optional("grant", &ErrorDetail::grant), optional("rule", &ErrorDetail::rule),
                  optional("path", &ErrorDetail::path), optional("field", &ErrorDetail::field),
                  optional("limit", &ErrorDetail::limit), optional("size", &ErrorDetail::size),
                  optional("request", &ErrorDetail::request), optional("kind", &ErrorDetail::kind),
                  optional("state", &ErrorDetail::state), optional("current", &ErrorDetail::current),
                  optional("method", &ErrorDetail::method), optional("next", &ErrorDetail::next),
                  optional("retry_after", &ErrorDetail::retryAfter), optional("filter", &ErrorDetail::filter));
}

} // namespace korvo::protocol
