#pragma once

#include "base/RecordNames.h"
#include "core/SessionTarget.h"
#include "database/Store.h"
#include "host/session/StoredDigest.h"

// An attention is something in a session that wants the person. Clients list them, and devices are told of them.
namespace korvo::host {

enum class AttentionTopic : std::uint8_t { Approval, Question, Finished, Failed, Notify };

constexpr auto names(Enumeration<AttentionTopic>)
{
    return enumeration<AttentionTopic>({{"approval", AttentionTopic::Approval},
                                        {"question", AttentionTopic::Question},
                                        {"finished", AttentionTopic::Finished},
                                        {"failed", AttentionTopic::Failed},
                                        {"notify", AttentionTopic::Notify}});
}

// False when there is one under this key already. `sequence` is that of the session's event; `request` the agent's
// request or the command that it stands for, and `ProviderRequestConflict` when the key stands for another one.
Result<bool> insertAttention(Store& store, const core::SessionTarget& target, AttentionTopic topic,
                             const AttentionKey& key, std::int64_t sequence,
                             std::optional<std::string_view> request = {});

enum class AttentionResolution : std::uint8_t { Answered, Approved, Denied, Dismissed, Withdrawn, Expired };

constexpr auto names(Enumeration<AttentionResolution>)
{
    return enumeration<AttentionResolution>({{"answered", AttentionResolution::Answered},
                                             {"approved", AttentionResolution::Approved},
                                             {"denied", AttentionResolution::Denied},
                                             {"dismissed", AttentionResolution::Dismissed},
                                             {"withdrawn", AttentionResolution::Withdrawn},
                                             {"expired", AttentionResolution::Expired}});
}

// Who settled an attention, and how: the store notes it down with the next attention that is marked as handled.
struct AttentionClearing {
    AttentionResolution resolution = AttentionResolution::Withdrawn;
    std::optional<std::array<Byte, 32>> device = {};
};

Result<std::int64_t> clearAttention(Store& store, const AttentionClearing& clearing, const AttentionKey& key);

// The same by a statement of the caller's own that sets `handled`. The number of attentions that it changed.
template <class... Values>
Result<std::int64_t> clearAttentionWithContext(Store& store, const AttentionClearing& clearing, Sql sql,
                                               const Values&... values);

Outcome beginClearing(Store& store, const AttentionClearing& clearing);
Outcome endClearing(Store& store);

template <class... Values>
Result<std::int64_t> clearAttentionWithContext(Store& store, const AttentionClearing& clearing, Sql sql,
                                               const Values&... values)
{
    auto change = TRY(Transaction::begin(store));
    TRY(beginClearing(store, clearing));
    const std::int64_t cleared = TRY(store.execute(sql, values...));
    if (cleared == 0)
        TRY(endClearing(store)); // or the next attention would be taken for settled by this device
    TRY(change.commit());
    return cleared;
}

} // namespace korvo::host
