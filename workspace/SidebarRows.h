#pragma once

#include "client/observe/Property.h"
#include "services/sessions/SessionEntry.h"

#include <set>

namespace korvo {

// A line of the list of sessions: a heading, or a session. It never changes.
struct SidebarRow {
    std::string id; // a session's, or that of the section
    bool isHeading = false;
    std::string title;
    std::string detail;   // the second line, if there is news
    std::string computer; // only where there are several
    std::string time;
    std::string count;  // of a folded section
    std::string doing;  // waiting, failed, working, done, idle, offline
    std::string spoken; // all of it, for who listens
    bool isFolded = false;
    bool isSelected = false;

    bool operator==(const SidebarRow&) const = default;

    using Shown = Members<&SidebarRow::id, &SidebarRow::isHeading, &SidebarRow::title, &SidebarRow::detail,
                          &SidebarRow::computer, &SidebarRow::time, &SidebarRow::count, &SidebarRow::doing,
                          &SidebarRow::spoken, &SidebarRow::isFolded, &SidebarRow::isSelected>;
};

using SidebarRowPointer = std::shared_ptr<const SidebarRow>;

// What a person looks for: words, and states as "is:working".
struct SidebarSearch {
    explicit SidebarSearch(std::string_view typed);

    bool isEmpty() const { return states.empty() && text.empty(); }

    std::set<std::string> states; // needs-you, working, idle, failed, unread
    std::string text;             // folded, so that case doesn't count
};

struct SidebarView {
    SidebarSearch search{""};
    std::set<std::string> folded;  // sections
    std::set<std::string> unseen;  // sessions that have finished something since somebody looked
    std::string selected;          // session
    std::int64_t now = 0;          // milliseconds since 1970
};

// Those that wait for the person first, then those at work, then the rest. `sessions` are newest first.
std::vector<SidebarRowPointer> sidebarRows(std::span<const SessionEntryPointer> sessions, const SidebarView& view);

} // namespace korvo
