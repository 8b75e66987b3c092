/*
 * Remembers the control groups in which agents ran as rows in `meta`: the key is the prefix plus
 * the group's path, the value the computer start it was last kept for. Recalling first drops the
 * rows of other starts, then hands the remaining paths to `SessionProcesses`.
 */
#include "host/session/AgentGroups.h"

#include "database/Store.h"
#include "host/session/SessionProcesses.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::string_view prefix = "agent-group/v1"; // a group's name goes on with "/"

constexpr Sql selectGroups = "SELECT key FROM meta WHERE key GLOB 'agent-group/v1/*' AND value=?";
constexpr Sql selectEarlier = "SELECT 1 FROM meta WHERE key GLOB 'agent-group/v1/*' AND value<>? LIMIT 1";
constexpr Sql forgetEarlier = "DELETE FROM meta WHERE key GLOB 'agent-group/v1/*' AND value<>?";

Result<bool> hasEarlier(Store& store, std::string_view start)
{
    auto row = TRY(store.prepare(selectEarlier, start));
    return row.step();
}

} // namespace

Outcome keepAgentGroup(Store& store, std::string_view start, std::string_view group)
{
    if (group.empty()) // the root group, which means nothing
        return {};
    const std::string key = fmt::format("{}{}", prefix, group);
    // A missing row and one from another start both differ from `start`, so both are written. A
    // row that is already right costs only a read.
    return TRY(readMetaText(store, key)) == start ? Outcome() : writeMetaText(store, key, start);
}

Outcome recallAgentGroups(Store& store, std::string_view start, SessionProcesses& processes)
{
    // Looks first, so that a daemon with nothing to forget doesn't write.
    if (TRY(hasEarlier(store, start)))
        TRY(store.execute(forgetEarlier, start));
    auto rows = TRY(store.prepare(selectGroups, start));
    // The prefix has no slash at its end, so "agent-group/v1/user.slice" gives back "/user.slice".
    while (TRY(rows.step()))
        processes.addGroup(std::string(rows.columnText(0).substr(prefix.size())));
    return {};
}

} // namespace korvo::host
