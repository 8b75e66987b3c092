#pragma once

#include "core/protocol/SessionRow.h"

// The sessions of a host and what happened in them, as clients read them page by page.
namespace korvo::protocol {

// `session.list` for clients that keep an overview: oldest first, all pages at one revision. The host puts a list in
// whose entries are written already.
template <class Sessions = std::vector<SessionRow>>
struct SessionOverview {
    std::optional<bool> canControl; // only in the overview that comes with the reply to `attention.subscribe`
    std::string_view host;
    std::string_view hostName;
    Sessions sessions;
    std::uint64_t after = 0;
    std::optional<std::uint64_t> next; // where to go on, when others follow
    std::uint64_t revision = 0;
};

template <class Sessions>
constexpr auto members(Record<SessionOverview<Sessions>>)
{
    using Page = SessionOverview<Sessions>;
    return record(optional("can_control", &Page::canControl), required("host", &Page::host),
                  required("host_name", &Page::hostName), required("sessions", &Page::sessions),
                  required("after", &Page::after), optional("next_after", &Page::next),
                  required("overview_revision", &Page::revision));
}

// The same list newest first, for who only looks.
template <class Sessions = std::vector<SessionRow>>
struct SessionList {
    std::uint64_t after = 0;
    std::optional<std::uint64_t> next;
    Sessions sessions;
};

template <class Sessions>
constexpr auto members(Record<SessionList<Sessions>>)
{
    using Page = SessionList<Sessions>;
    return record(required("after", &Page::after), optional("next_after", &Page::next),
                  required("sessions", &Page::sessions));
}

// What the agent said, as it is stored.
struct StoredEvent {
    std::uint64_t sequence = 0;
    std::string kind;
    std::string data; // base64
};

constexpr auto members(Record<StoredEvent>)
{
    return record(required("sequence", &StoredEvent::sequence), required("kind", &StoredEvent::kind),
                  required("data_base64", &StoredEvent::data));
}

// `session.events`: oldest first.
struct EventList {
    CurrentSession target;
    std::vector<StoredEvent> events;
    std::optional<std::uint64_t> olderBefore; // where to go on backwards, while there are older ones
    std::optional<std::uint64_t> newerAfter;
};

constexpr auto members(Record<EventList>)
{
    return record(required("target", &EventList::target), required("events", &EventList::events),
                  optional("older_before", &EventList::olderBefore, nullWhenAbsent),
                  optional("newer_after", &EventList::newerAfter));
}

// `session.sync`: the same page that followers are sent.
struct SyncPage {
    CurrentSession target;
    std::string batch; // of core/records/EventBatch.h, as base64
    std::uint64_t cursor = 0;
    bool hasMore = false;
};

constexpr auto members(Record<SyncPage>)
{
    return record(required("target", &SyncPage::target), required("batch_base64", &SyncPage::batch),
                  required("cursor", &SyncPage::cursor), required("has_more", &SyncPage::hasMore));
}

// `session.subscribe`, before the first page.
struct SessionFollowed {
    CurrentSession target;
    std::uint64_t cursor = 0;
};

constexpr auto members(Record<SessionFollowed>)
{
    return record(required("target", &SessionFollowed::target), required("cursor", &SessionFollowed::cursor));
}

// Comes with the refusal `HistoryPruned`: from where on the host still has events.
struct PrunedHistory {
    CurrentSession target;
    std::uint64_t resetAfter = 0;
    std::uint64_t requestedAfter = 0;
    std::uint64_t firstRetained = 0;
};

constexpr auto members(Record<PrunedHistory>)
{
    return record(required("target", &PrunedHistory::target),
                  required("reset_after", &PrunedHistory::resetAfter, quotedWhenLarge),
                  optional("requested_after", &PrunedHistory::requestedAfter, quotedWhenLarge),
                  required("first_retained", &PrunedHistory::firstRetained, quotedWhenLarge));
}

} // namespace korvo::protocol
