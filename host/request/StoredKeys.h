#pragma once

#include "core/SessionTarget.h"

// Under which names the host keeps what it knows of providers and accounts (host/store/Meta.h). Every reader and writer
// makes them here. The parts go in as they are.
namespace korvo::host {

std::string tokenIssueKey(std::string_view account, std::string_view source);
std::string tokenHistoryKey(std::string_view account, std::string_view source);
std::string tokenAttributionKey(std::string_view provider, std::string_view account);
std::string accountObservationKey(std::string_view account);
std::string accountAssignmentKey(std::string_view session);
std::string codexPermissionKey(std::string_view session);
std::string codexPermissionKey(std::string_view session, std::string_view scope);

// Recognises a request of an agent that comes again.
std::string requestPrintKey(const SessionId& session, const core::IncarnationId& incarnation, std::string_view request);

// The `command_id` of a switch to another account that the host makes by itself.
std::string accountSwitchId(const RequestId& id);

// Names a key that was given to an agent without telling anything of it: "key-" and 32 hexadecimal digits. Equal parts
// always give the same name.
std::string agentKeyId(Bytes scope, std::string_view name, std::uint8_t number);

} // namespace korvo::host
