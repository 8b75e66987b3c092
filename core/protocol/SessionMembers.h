#pragma once

#include "base/Record.h"
#include "base/Result.h"

#include <array>

namespace korvo::json {
struct Input;
class Writer;
} // namespace korvo::json

// What requests say about sessions: which agent, how it is to run, what it is told and answered.
namespace korvo::protocol {

enum class ProviderKind : std::uint8_t { Terminal, Claude, Acp, Codex, Opencode, Grok };

constexpr auto names(Enumeration<ProviderKind>)
{
    return enumeration<ProviderKind>({{"terminal", ProviderKind::Terminal},
                                      {"claude", ProviderKind::Claude},
                                      {"acp", ProviderKind::Acp},
                                      {"codex", ProviderKind::Codex},
                                      {"opencode", ProviderKind::Opencode},
                                      {"grok", ProviderKind::Grok}});
}

// The agent program that a request means: one of the kinds, as which it can be used everywhere. Only `host.provider`
// may ask for any installation by its id, which need not be a kind.
struct RequestedProvider {
    ProviderKind kind = ProviderKind::Terminal;
    std::string_view id = "terminal";

    bool isKind() const;
    operator ProviderKind() const { return kind; }
};

Outcome readJson(const json::Input& input, RequestedProvider& into);
void writeJson(json::Writer& writer, const RequestedProvider& provider);

// How an agent is launched; what is absent is left to the agent program.
struct ProviderSettings {
    std::optional<std::string_view> model;
    std::optional<std::string_view> effort;
    std::optional<std::string_view> providerId;
    std::optional<std::string_view> variant;
    std::optional<std::string_view> permission;

    friend bool operator==(const ProviderSettings&, const ProviderSettings&) = default;
};

constexpr auto members(Record<ProviderSettings>)
{
    return record(optional("model", &ProviderSettings::model), optional("effort", &ProviderSettings::effort),
                  optional("provider_id", &ProviderSettings::providerId),
                  optional("variant", &ProviderSettings::variant),
                  optional("permission", &ProviderSettings::permission));
}

// Where a new session works: in the project's folder itself, in a worktree of it, or in a clone.
enum class WorkspaceMode : std::uint8_t { Same, Worktree, Clone };

constexpr auto names(Enumeration<WorkspaceMode>)
{
    return enumeration<WorkspaceMode>(
        {{"same", WorkspaceMode::Same}, {"worktree", WorkspaceMode::Worktree}, {"clone", WorkspaceMode::Clone}});
}

struct WorktreeRequest {
    std::string_view name;
    std::optional<std::string_view> base;
};

constexpr auto members(Record<WorktreeRequest>)
{
    return record(required("name", &WorktreeRequest::name), optional("base", &WorktreeRequest::base));
}

// Whether another agent may only look at a session or also steer it.
enum class SessionPermission : std::uint8_t { View, Control };

constexpr auto names(Enumeration<SessionPermission>)
{
    return enumeration<SessionPermission>(
        {{"view", SessionPermission::View}, {"control", SessionPermission::Control}});
}

enum class AccountAction : std::uint8_t { ContinueOnAnotherAccount };

constexpr auto names(Enumeration<AccountAction>)
{
    return enumeration<AccountAction>({{"continue_on_another_account", AccountAction::ContinueOnAnotherAccount}});
}

// When a message reaches an agent that is at work.
enum class DeliveryTiming : std::uint8_t { Now, AfterTurn, Steer };

constexpr auto names(Enumeration<DeliveryTiming>)
{
    return enumeration<DeliveryTiming>(
        {{"now", DeliveryTiming::Now}, {"after_turn", DeliveryTiming::AfterTurn}, {"steer", DeliveryTiming::Steer}});
}

// Where the person saw what they decide on.
enum class SurfaceKind : std::uint8_t { Conversation, Outside, OutsideComplete };

constexpr auto names(Enumeration<SurfaceKind>)
{
    return enumeration<SurfaceKind>({{"conversation", SurfaceKind::Conversation},
                                     {"outside", SurfaceKind::Outside},
                                     {"outside_complete", SurfaceKind::OutsideComplete}});
}

// The answer to one question of an agent.
struct QuestionAnswer {
    std::string_view question;
    std::string_view text;
    std::optional<std::span<const std::string_view>> selections;
};

constexpr auto members(Record<QuestionAnswer>)
{
    return record(required("question", &QuestionAnswer::question), optional("text", &QuestionAnswer::text),
                  optional("selections", &QuestionAnswer::selections, refusing(Accept::BytesAsText)));
}

enum class ConfigurationOptionKind : std::uint8_t { Select, Boolean, Mode, Unsupported };

constexpr auto names(Enumeration<ConfigurationOptionKind>)
{
    return enumeration<ConfigurationOptionKind>({{"select", ConfigurationOptionKind::Select},
                                                 {"boolean", ConfigurationOptionKind::Boolean},
                                                 {"mode", ConfigurationOptionKind::Mode},
                                                 {"unsupported", ConfigurationOptionKind::Unsupported}});
}

// One change to an option that the agent itself offers.
struct ConfigurationChange {
    std::string_view revision;
    std::optional<std::string_view> id;
    std::optional<ConfigurationOptionKind> kind;
    std::optional<std::string_view> value;
    std::optional<bool> enabled;
    std::optional<std::string_view> acknowledge;
};

constexpr auto members(Record<ConfigurationChange>)
{
    return record(required("revision", &ConfigurationChange::revision), optional("id", &ConfigurationChange::id),
                  optional("kind", &ConfigurationChange::kind), optional("value", &ConfigurationChange::value),
                  optional("enabled", &ConfigurationChange::enabled),
                  optional("acknowledge", &ConfigurationChange::acknowledge));
}

// Consent to one sender, by the grant and the rule in it that allow it.
struct AgentConsent {
    std::string_view sender;
    std::string_view grant;
    std::string_view rule;
};

constexpr auto members(Record<AgentConsent>)
{
    return record(required("sender", &AgentConsent::sender), required("grant", &AgentConsent::grant),
                  required("rule", &AgentConsent::rule));
}

// The session that started this one: its identifiers in hexadecimal.
struct AgentParentLink {
    std::array<char, 32> parent{};
    std::array<char, 32> parentIncarnation{};
    std::array<char, 32> paddedName{};
    std::uint8_t nameLength = 0;
    bool outlive = false;

    std::string_view name() const { return {paddedName.data(), std::min<std::size_t>(nameLength, paddedName.size())}; }
};

constexpr auto members(Record<AgentParentLink>)
{
    return record(required("parent", &AgentParentLink::parent),
                  required("parent_incarnation", &AgentParentLink::parentIncarnation),
                  optional("name", &AgentParentLink::paddedName), optional("name_length", &AgentParentLink::nameLength),
                  optional("outlive", &AgentParentLink::outlive));
}

} // namespace korvo::protocol
