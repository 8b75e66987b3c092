#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/Attention.h"

#include <map>
#include <set>
#include <vector>

namespace korvo {
class Arena;
class Store;
}

// What wants the person, as clients read it: in a list that they ask for, and in the pages of those who follow it.
namespace korvo::host {

using namespace protocol;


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
