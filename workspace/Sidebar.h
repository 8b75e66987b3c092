#pragma once

#include "workspace/SidebarRows.h"

#include <unordered_map>

namespace korvo {

// The list of sessions beside the open one.
class Sidebar {
public:
    Property<std::vector<SessionEntryPointer>, Sidebar> sessions; // of all computers, newest first
    Property<std::string> search;
    Property<std::string, Sidebar> selected; // the session that is asked for
    Property<std::int64_t> now; // milliseconds since 1970, by which "12 min. ago" goes

    std::vector<SidebarRowPointer> rows() const;
    bool isEmpty() const { return rows().empty(); }
    bool hasSessions() const { return !sessions().empty(); }

    void show(std::vector<SessionEntryPointer> all);
    void select(std::string session);
    void fold(std::string section); // or unfold it

    using Shown = Members<&Sidebar::search, &Sidebar::selected, &Sidebar::rows, &Sidebar::isEmpty, &Sidebar::hasSessions,
                          &Sidebar::select, &Sidebar::fold>;

private:
    Property<std::set<std::string>, Sidebar> folded_, unseen_;
    mutable std::unordered_map<std::string, SidebarRowPointer> known_; // what didn't change keeps its row
};

} // namespace korvo
