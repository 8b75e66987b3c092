/*
 * Holds what the sidebar shows and what the person did to it, and derives the rows from that
 * whenever they are asked for. `show` takes in a new list and notes who finished unseen, `select`
 * clears that note, and `fold` flips a section.
 */
#include "workspace/Sidebar.h"

namespace korvo {

std::vector<SidebarRowPointer> Sidebar::rows() const
{
    const SidebarView view{SidebarSearch(search()), folded_(), unseen_(), selected(), now()};
    std::vector<SidebarRowPointer> rows = sidebarRows(sessions(), view);
    std::unordered_map<std::string, SidebarRowPointer> all;
    for (SidebarRowPointer& row : rows) {
        // An unchanged row keeps its old pointer, so whoever compares pointers sees that nothing
        // changed.
        if (const auto known = known_.find(row->id); known != known_.end() && *known->second == *row)
            row = known->second;
        all.emplace(row->id, row);
    }
    // Replacing the whole map forgets rows that are no longer shown.
    known_ = std::move(all);
    return rows;
}

// Whoever has finished while the person looked elsewhere stands out until they look.
void Sidebar::show(std::vector<SessionEntryPointer> all)
{
    std::set<std::string> worked;
    // Reads the old list, so this has to happen before `sessions` is replaced below. The selected
    // session is left out, as the person is looking at it.
    for (const SessionEntryPointer& session : sessions())
        if (session->isAtWork() && session->id != selected())
            worked.insert(session->id);
    unseen_.edit([&](std::set<std::string>& unseen) {
        for (const SessionEntryPointer& session : all) {
            // A session that works again loses its mark and can earn it anew when it stops.
            if (session->isAtWork())
                unseen.erase(session->id);
            else if (worked.contains(session->id))
                unseen.insert(session->id);
        }
    });
    sessions = std::move(all);
}

void Sidebar::select(std::string session)
{
    unseen_.edit([&](std::set<std::string>& unseen) { unseen.erase(session); });
    selected = std::move(session);
}

void Sidebar::fold(std::string section)
{
    folded_.edit([&](std::set<std::string>& all) {
        // `erase` returns 0 when the section wasn't folded, and then it is added.
        if (!all.erase(section))
            all.insert(std::move(section));
    });
}

} // namespace korvo
