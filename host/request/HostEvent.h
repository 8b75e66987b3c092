#pragma once

#include "host/request/FailureCategory.h"
#include "host/request/ServedRequest.h"

#include <vector>

// The host's event log: one line of JSON for each thing worth knowing, from any thread. Whoever logs never waits.
namespace korvo::host {

enum class HostEventKind : std::uint8_t {
    agentCapacityFull,
    spawn,
    exit,
    receiptReserved,
    receiptSettled,
    journalFailure,
    journalRecovery,
    clientConnect,
    clientDrop,
    requestFailure,
    terminalFailure,
    shutdownFailure,
    providerFailure,
    tunnelOpen,
    tunnelClose,
    notificationRouted,
    notificationDuplicateLoud,
    notificationUpgrade,
    notificationEscalation,
    notificationCleared,
    readinessFailure,
    discoveryUnavailable,
    sessionStateChange, // this and the next one stand only in the log of session states
    invalidTransition,
    request, // this and those that follow have lines of their own
    providerProtocolFailure,
    agentNote,
    accountHealth,
};

constexpr auto names(Enumeration<HostEventKind>)
{
    using enum HostEventKind;
    return enumeration<HostEventKind>({
        {"agent_capacity_full", agentCapacityFull},
        {"spawn", spawn},
        {"exit", exit},
        {"receipt_reserved", receiptReserved},
        {"receipt_settled", receiptSettled},
        {"journal_failure", journalFailure},
        {"journal_recovery", journalRecovery},
        {"client_connect", clientConnect},
        {"client_drop", clientDrop},
        {"request_failure", requestFailure},
        {"terminal_failure", terminalFailure},
        {"shutdown_failure", shutdownFailure},
        {"provider_failure", providerFailure},
        {"tunnel_open", tunnelOpen},
        {"tunnel_close", tunnelClose},
        {"notification_routed", notificationRouted},
        {"notification_duplicate_loud", notificationDuplicateLoud},
        {"notification_upgrade", notificationUpgrade},
        {"notification_escalation", notificationEscalation},
        {"notification_cleared", notificationCleared},
        {"readiness_failure", readinessFailure},
        {"discovery_unavailable", discoveryUnavailable},
        {"session_state_change", sessionStateChange},
        {"invalid_transition", invalidTransition},
        {"request", request},
        {"provider_protocol_failure", providerProtocolFailure},
        {"agent_note", agentNote},
        {"account_health", accountHealth},
    });
}

struct HostEvent {
    HostEventKind kind;
    Method operation = Method::Hello; // what the host was at
    Correlation correlation = {};
    FailureCategory failure = FailureCategory::none;
    std::uint64_t value = 0;
};

// Clients that merely come and go are told of only when KORVO_HOST_LOG asks for connections.
void logHostEvent(const HostEvent& event);

// A request's line, if KORVO_HOST_LOG asks for requests, and another one when it has failed.
void logRequest(const ServedRequest& request);

// The kinds of the latest 32 events, oldest first. Who logs a line of its own enters its kind here. It is left out when
// another thread is at the list just then.
void noteHostEventKind(HostEventKind kind);
std::vector<HostEventKind> latestHostEventKinds();

} // namespace korvo::host
