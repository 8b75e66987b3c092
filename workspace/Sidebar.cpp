#include "workspace/Sidebar.h"

namespace korvo {

std::vector<SidebarRowPointer> Sidebar::rows() const
{
    const SidebarView view{SidebarSearch(search()), folded_(), unseen(), selected(), now()};
    std::vector<SidebarRowPointer> rows = sidebarRows(sessions(), view);
    std::unordered_map<std::string, SidebarRowPointer> all;
    for (SidebarRowPointer& row : rows) {
        if (const auto known = known_.find(row->id); known != known_.end() && *known->second == *row)
            row = known->second;
        all.emplace(row->id, row);
    }
    known_ = std::move(all);
    return rows;
}

void Sidebar::fold(std::string section)
{
    folded_.edit([&](std::set<std::string>& all) {
        if (!all.erase(section))
            all.insert(std::move(section));
    });
}

} // namespace korvo
