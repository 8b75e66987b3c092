#pragma once

#include "base/Identifier.h"
#include "base/Record.h"

#include <span>
#include <string>

namespace korvo {
class Arena;
class Store;
}

// What the owner lets a session's agent do without being asked, and how much of it: the JSON text in `agent_grants`.
namespace korvo::host {

// Summed over the grant's session and, for a grant that covers its tree, those below.
struct GrantBudgets {
    std::optional<std::uint64_t> tokens;
    std::optional<std::uint64_t> costMicrousd;
    std::optional<std::uint32_t> turns;
    std::optional<std::uint32_t> runtimeSeconds;
    std::optional<std::uint16_t> concurrentChildren;

    bool isLimited() const { return tokens || costMicrousd || turns || runtimeSeconds || concurrentChildren; }
};

constexpr auto members(Record<GrantBudgets>)
{
    return record(optional("tokens", &GrantBudgets::tokens), optional("cost_microusd", &GrantBudgets::costMicrousd),
                  optional("turns", &GrantBudgets::turns), optional("runtime_seconds", &GrantBudgets::runtimeSeconds),
                  optional("concurrent_children", &GrantBudgets::concurrentChildren));
}

enum class CrossingVerb : std::uint8_t { Ask, Reply };

constexpr auto names(Enumeration<CrossingVerb>)
{
    return enumeration<CrossingVerb>({{"ask", CrossingVerb::Ask}, {"reply", CrossingVerb::Reply}});
}

enum class CrossingDirection : std::uint8_t { Outbound, Inbound };

constexpr auto names(Enumeration<CrossingDirection>)
{
    return enumeration<CrossingDirection>(
        {{"outbound", CrossingDirection::Outbound}, {"inbound", CrossingDirection::Inbound}});
}

// Messages to or from the agent of somebody else. A grant for them is for nothing else.
struct CrossingGrant {
    std::string_view account; // of the contact
    std::optional<std::string_view> review;
    std::optional<std::string_view> envelope; // the one message that it is for
    std::optional<std::string_view> contextTag;
    std::uint16_t messages = 0;
    CrossingVerb verb{};
    CrossingDirection direction{};
};

constexpr auto members(Record<CrossingGrant>)
{
    return record(required("account", &CrossingGrant::account), optional("review", &CrossingGrant::review),
                  optional("envelope", &CrossingGrant::envelope), optional("context_tag", &CrossingGrant::contextTag),
                  required("messages", &CrossingGrant::messages), required("verb", &CrossingGrant::verb),
                  required("direction", &CrossingGrant::direction));
}

// Another of the owner's computers, and a home there.
struct FleetGrant {
    std::string_view host;
    std::string_view home;
    std::optional<std::string_view> profile;
    std::optional<std::string_view> device;
};

constexpr auto members(Record<FleetGrant>)
{
    return record(required("host", &FleetGrant::host), required("home", &FleetGrant::home),
                  optional("profile", &FleetGrant::profile), optional("device", &FleetGrant::device));
}

enum class GrantScope : std::uint8_t {
    Tree, // the session and all that it starts
    Session
};

constexpr auto names(Enumeration<GrantScope>)
{
    return enumeration<GrantScope>({{"tree", GrantScope::Tree}, {"session", GrantScope::Session}});
}

struct GrantPolicy {
    using Texts = std::span<const std::string_view>;

    std::optional<Texts> verbs; // each of these lists, when there is one, is all that is allowed
    std::optional<Texts> projects;
    std::optional<Texts> tools;
    std::optional<Texts> models;
    std::optional<std::string_view> contextId;
    GrantBudgets budgets;
    std::optional<std::int64_t> expiresAt; // seconds since 1970
    std::optional<CrossingGrant> crossing;
    std::optional<std::string_view> drive; // the one session of a person that the agent may write to
    std::optional<FleetGrant> fleet;
    Texts allowCommands; // whole ones, or a beginning followed by " *"
    Texts denyCommands;
    std::optional<std::string_view> shape; // equal requests are approved for the session
    std::uint8_t level = 4;
    GrantScope scope = GrantScope::Tree;
    bool textOnly = false;
    bool allowReadOnly = false;
    bool wake = true;
};

constexpr auto members(Record<GrantPolicy>)
{
    using G = GrantPolicy;
    return record(optional("verbs", &G::verbs), optional("projects", &G::projects), optional("tools", &G::tools),
                  optional("models", &G::models), optional("context_id", &G::contextId),
                  optional("budgets", &G::budgets), optional("expires_at", &G::expiresAt),
                  optional("crossing", &G::crossing), optional("drive", &G::drive), optional("fleet", &G::fleet),
                  optional("allow_commands", &G::allowCommands), optional("deny_commands", &G::denyCommands),
                  optional("shape", &G::shape), optional("level", &G::level), optional("scope", &G::scope),
                  optional("text_only", &G::textOnly), optional("allow_read_only", &G::allowReadOnly),
                  optional("wake", &G::wake));
}

// Every policy is read here, stored or still to be stored; the texts lie in it or in the arena. `InvalidGrant` for one
// that makes no sense, the errors of json::read for one that can't be read.
Result<GrantPolicy> parseGrantJson(std::string_view policy, Arena& arena);

Result<std::string> grantPolicyJson(const GrantPolicy& policy); // `ResponseTooLarge`

struct NewGrant {
    std::string_view id;
    SessionId session;
    std::string_view createdBy; // the device's key, or the host's id
};

// Joins the open transaction.
Outcome insertAgentGrant(Store& store, const NewGrant& grant, const GrantPolicy& policy);

} // namespace korvo::host
