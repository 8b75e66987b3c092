#pragma once

#include "core/protocol/ErrorDetail.h"
#include "core/protocol/SessionReference.h"

// What wants the person, as clients read it: in a list that they ask for, and in the pages of those who follow it.
namespace korvo::protocol {

struct AttentionItem {
    using Text = std::optional<std::string>;

    std::int64_t id = 0;
    CurrentSession target;
    std::string kind; // an AttentionTopic
    Text action;      // that the host offers for it
    Text actionLabel;
    std::int64_t sequence = 1; // never 0, which clients refuse
    std::string provider;
    std::string project;
    Text request;
    Text requestState;
    Text summary;
    Text risk;
    Text riskReason;
    std::optional<std::uint16_t> vetoSeconds;
    std::optional<bool> approvable;
    std::optional<bool> outsideApprovable; // also by someone who doesn't have the session on the screen
    std::string_view delivery = "none";    // how the push for it reached this client
    std::optional<bool> timeSensitive;
    std::optional<CurrentSession> root; // at the top of the session's family
};

constexpr auto members(Record<AttentionItem>)
{
    using Item = AttentionItem;
    return record(required("id", &Item::id), required("target", &Item::target), required("kind", &Item::kind),
                  optional("action", &Item::action), optional("action_label", &Item::actionLabel),
                  required("sequence", &Item::sequence), required("provider", &Item::provider),
                  required("project", &Item::project), optional("provider_request_id", &Item::request),
                  optional("request_state", &Item::requestState), optional("summary", &Item::summary),
                  optional("risk", &Item::risk), optional("risk_reason", &Item::riskReason),
                  optional("veto_seconds_remaining", &Item::vetoSeconds), optional("approvable", &Item::approvable),
                  optional("outside_approvable", &Item::outsideApprovable), required("delivery", &Item::delivery),
                  optional("time_sensitive", &Item::timeSensitive), optional("root", &Item::root));
}

// An attention that somebody settled, as clients page through them.
struct ClearedAttention {
    std::uint64_t attention = 0;
    SessionReference target;
    std::string_view resolution;
    std::optional<std::string_view> by; // the device; none when nobody knows
    std::int64_t at = 0;
    std::uint64_t sequence = 0;
};

constexpr auto members(Record<ClearedAttention>)
{
    using Cleared = ClearedAttention;
    return record(required("attention_id", &Cleared::attention), required("target", &Cleared::target),
                  required("resolution", &Cleared::resolution), optional("by", &Cleared::by, nullWhenAbsent),
                  required("at", &Cleared::at, quotedWhenLarge), required("sequence", &Cleared::sequence));
}

} // namespace korvo::protocol
