#pragma once

#include "core/protocol/Attention.h"
#include "core/protocol/OwnerConfirmation.h"
#include "core/protocol/SessionPages.h"

// All that wants the person, for who asks and for who follows it.
namespace korvo::protocol {

// `attention.list`. The host puts a list in whose entries are written already.
template <class Items = std::vector<AttentionItem>>
struct AttentionOverview {
    std::string_view host;
    std::string_view hostName;
    Items attention;
    std::uint64_t after = 0;
    std::uint64_t total = 0;
    std::optional<std::uint64_t> next; // where to go on, when others follow
    std::uint64_t revision = 0;
    std::optional<std::uint64_t> loginRevision;                 // not for agents
    std::optional<std::vector<ConfirmationView>> confirmations; // only for the owner, when some wait
};

template <class Items>
constexpr auto members(Record<AttentionOverview<Items>>)
{
    using Page = AttentionOverview<Items>;
    return record(required("host", &Page::host), required("host_name", &Page::hostName),
                  required("attention", &Page::attention), required("after", &Page::after),
                  optional("total", &Page::total), optional("next_after", &Page::next),
                  required("overview_revision", &Page::revision), optional("login_revision", &Page::loginRevision),
                  optional("owner_confirmations", &Page::confirmations));
}

// What followers are sent: everything that they haven't acknowledged, and what was settled since the last page.
struct AttentionPage {
    std::vector<AttentionItem> attention;
    std::uint64_t after = 0;
    std::optional<CurrentSession> scope; // when they follow one session alone
    std::vector<ClearedAttention> cleared;
    std::uint64_t clearedNext = 0;
    bool clearedComplete = true; // false: the log of settled ones doesn't reach back to the last page
    std::optional<std::vector<ConfirmationView>> confirmations;
};

constexpr auto members(Record<AttentionPage>)
{
    using Page = AttentionPage;
    return record(required("attention", &Page::attention), required("after", &Page::after),
                  optional("scope", &Page::scope), required("cleared", &Page::cleared),
                  required("cleared_next", &Page::clearedNext), required("cleared_complete", &Page::clearedComplete),
                  optional("owner_confirmations", &Page::confirmations));
}

// `attention.subscribe`, before the first page. The host puts in an overview that is written already.
template <class Overview = SessionOverview<>>
struct AttentionFollowed {
    std::optional<CurrentSession> scope;
    std::uint64_t clearedNext = 0;
    std::optional<Overview> bootstrap; // when it was asked for
};

template <class Overview>
constexpr auto members(Record<AttentionFollowed<Overview>>)
{
    using Followed = AttentionFollowed<Overview>;
    return record(optional("scope", &Followed::scope), required("cleared_next", &Followed::clearedNext),
                  optional("bootstrap", &Followed::bootstrap));
}

// `attention.cleared`: a page of the log of what was settled.
struct ClearedList {
    std::string_view host;
    std::span<const ClearedAttention> cleared;
    std::uint64_t next = 0; // up to where a client is that has taken it
    bool complete = true;   // false: the log doesn't reach back to where the client was
    bool more = false;
};

constexpr auto members(Record<ClearedList>)
{
    return record(required("host", &ClearedList::host), required("cleared", &ClearedList::cleared),
                  required("next", &ClearedList::next), required("complete", &ClearedList::complete),
                  required("more", &ClearedList::more));
}

// The sign of life that followers may ask for. It has no other members.
struct AliveSign {
    std::int64_t alive = 0;               // the host's monotonic clock, in milliseconds
    std::uint32_t everyMilliseconds = 0;
};

constexpr auto members(Record<AliveSign>)
{
    return record(required("alive", &AliveSign::alive), required("every_ms", &AliveSign::everyMilliseconds));
}

} // namespace korvo::protocol
