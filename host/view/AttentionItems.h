#pragma once

#include "base/Record.h"
#include "core/SessionTarget.h"
#include "host/request/ErrorDetail.h"

#include <map>
#include <set>
#include <vector>

// What wants the person, as clients read it: in a list that they ask for, and in the pages of those who follow it.
namespace korvo {
class Arena;
}

namespace korvo::host {

class Store;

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

// The ids of all that nobody has settled yet, above `after`, oldest first. With a scope only those of that run.
Result<std::vector<std::int64_t>> findOpenAttention(Store& store, std::int64_t after,
                                                    const std::optional<core::SessionTarget>& scope = {});

// The same for a session and all those below it.
Result<std::vector<std::int64_t>> findOpenInTree(Store& store, std::int64_t after, const SessionId& root);

// Reads items one by one. It remembers what it has found out about their sessions, so use one for a list, and no
// longer.
class AttentionItems {
public:
    AttentionItems(Store& store, const HostId& host) : store_(store), host_(host.text()) {}

    // None when it was settled meanwhile.
    Result<std::optional<AttentionItem>> read(std::int64_t id);

private:
    Outcome refuseUnreadable(AttentionItem& item);

    Store& store_;
    std::string host_;
    std::map<std::string, std::set<std::string>> readable_; // by run: the waiting requests that clients can show
};

} // namespace korvo::host
