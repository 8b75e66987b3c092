/*
 * Builds keys and ids from their arguments alone, so equal arguments give the same key at any
 * time. Prefixes and the order of parts must stay, or values stored under them are no longer
 * found.
 */
#include "host/request/StoredKeys.h"

#include "base/Hash.h"

namespace korvo::host {

std::string tokenIssueKey(std::string_view account, std::string_view source)
{
    return fmt::format("token-issue/v1/{}/{}", account, source);
}

std::string tokenHistoryKey(std::string_view account, std::string_view source)
{
    return fmt::format("token-history/v1/{}/{}", account, source);
}

// The account comes second here, unlike in the two keys above.
std::string tokenAttributionKey(std::string_view provider, std::string_view account)
{
    return fmt::format("token-attribution/v1/{}/{}", provider, account);
}

std::string accountObservationKey(std::string_view account)
{
    return fmt::format("account-observation/v1/{}", account);
}

std::string accountAssignmentKey(std::string_view session)
{
    return fmt::format("account-assignment/v1/{}", session);
}

std::string codexPermissionKey(std::string_view session)
{
    return fmt::format("codex/{}/permission", session);
}

std::string codexPermissionKey(std::string_view session, std::string_view scope)
{
    return fmt::format("codex/{}/{}/permission", session, scope);
}

std::string requestPrintKey(const SessionId& session, const core::IncarnationId& incarnation, std::string_view request)
{
    // The hash gives 64 hex digits however long the request is.
    return "request-print/v1/" + hexText(digest<Sha256>(session.text(), incarnation.text(), request));
}

std::string accountSwitchId(const RequestId& id)
{
    return "switch-" + id.text();
}

std::string agentKeyId(Bytes scope, std::string_view name, std::uint8_t number)
{
    // The length is given because a view made from the literal alone would end before the zero
    // byte: 18 characters and the zero make 19.
    constexpr std::string_view label("korvo-agent-key-v1\0", 19);
    constexpr std::string_view separator("\0", 1);
    const auto hash = digest<Sha256>(label, scope, separator, name, separator, Bytes(&number, 1));
    // Half of the hash, 16 bytes, gives 32 hex digits, so an id has 36 characters.
    return "key-" + hexText(Bytes(hash).first(16));
}

} // namespace korvo::host
