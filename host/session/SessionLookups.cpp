/*
 * Answers questions about a session from the store's tables and from JSON records kept under text
 * keys. A missing row or record has an answer of its own, such as a default, an empty optional or
 * `AgentNotFound`, while a value that can't be right is `CorruptStorage`.
 * `participantCannotResume` combines several of these: the ended row, the project's path and the
 * workspace record. A writer has to build its key with the functions here, or the readers won't
 * find the record.
 */
#include "host/session/SessionLookups.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

// The left join keeps a session that has no parent link; its id then serves as its name and the
// parent is empty.
constexpr Sql selectProfile =
    "SELECT s.incarnation,s.provider,s.project,COALESCE(p.name,s.id),COALESCE(p.parent,'') FROM sessions s LEFT JOIN "
    "session_parents p ON p.child=s.id WHERE s.id=?";
// A `notify` that was never set comes back as -1, which keeps it apart from a stored 0.
constexpr Sql selectOrigin = "SELECT origin,COALESCE(notify,-1) FROM session_origins WHERE session=?";
// A session that still runs gives no row, just like an unknown one.
constexpr Sql selectEnded =
    "SELECT s.project,COALESCE(p.provider_id,'') FROM sessions s LEFT JOIN provider_sessions p ON p.session=s.id "
    "WHERE s.id=? AND s.state='ended'";

constexpr std::size_t mostPracticeDigits = 6;

} // namespace

Result<AgentProfile> readAgentProfile(Store& store, const HostId& host, const SessionId& session)
{
    const std::string id = session.text();
    auto row = TRY(store.prepare(selectProfile, id));
    if (!TRY(row.step()))
        return Error::AgentNotFound;
    const auto incarnation = core::IncarnationId::fromHex(row.columnText(0));
    if (!incarnation)
        return Error::CorruptStorage;
    return AgentProfile{.target = {host, session, *incarnation},
                        .provider = std::string(row.columnText(1)),
                        .project = std::string(row.columnText(2)),
                        .name = std::string(row.columnText(3)),
                        .parent = std::string(row.columnText(4))};
}

Result<SessionBeginning> readSessionOrigin(Store& store, const SessionId& session, bool byAgent)
{
    const std::string id = session.text();
    auto row = TRY(store.prepare(selectOrigin, id));
    // Without a row the caller's `byAgent` decides, and `notify` stays unset.
    if (!TRY(row.step()))
        return SessionBeginning{.byAgent = byAgent};
    const std::string_view origin = row.columnText(0);
    if (origin != "human" && origin != "agent")
        return Error::CorruptStorage;
    SessionBeginning beginning{.byAgent = origin == "agent"};
    // -1 leaves `notify` unset, so `tellsPerson` goes by who began the session; 0 becomes false
    // and 1 true.
    if (const std::int64_t notify = row.columnInteger(1); notify >= 0)
        beginning.notify = notify != 0;
    return beginning;
}

bool isPracticeProject(std::string_view project, std::string_view practiceRoot)
{
    // The folder's text begins with a slash of its own. With "/state/" as the root,
    // "/state/practice/123456" leaves "123456", which passes; "1234567" has a digit too many.
    if (practiceRoot.ends_with('/'))
        practiceRoot.remove_suffix(1);
    constexpr std::string_view folder = "/practice/";
    // The first check makes sure that the project is at least as long as the root; `substr` would
    // throw on a shorter one.
    if (!project.starts_with(practiceRoot) || !project.substr(practiceRoot.size()).starts_with(folder))
        return false;
    const std::string_view number = project.substr(practiceRoot.size() + folder.size());
    return !number.empty() && number.size() <= mostPracticeDigits &&
           number.find_first_not_of("0123456789") == std::string_view::npos;
}

Result<bool> participantCannotResume(Store& store, const SessionId& session, std::string_view practiceRoot)
{
    const std::string id = session.text();
    {
        auto row = TRY(store.prepare(selectEnded, id));
        // Not ended or not known: nothing speaks against going on.
        if (!TRY(row.step()))
            return false;
        if (row.columnText(1).empty() || isPracticeProject(row.columnText(0), practiceRoot))
            return true;
    }
    const auto workspace = TRY(readAgentWorkspace(store, false, id));
    // Without a workspace record the session can be resumed.
    return workspace && workspace->state == WorkspaceState::Discarded;
}

std::string agentWorkspaceKey(bool starting, std::string_view id)
{
    // "start" and "session" keep the two kinds of record apart even where the ids are equal.
    return fmt::format("agent-workspace/v1/{}/{}", starting ? "start" : "session", id);
}

std::string agentArtifactKey(std::string_view artifact)
{
    return fmt::format("agent-workspace/v1/artifact/{}", artifact);
}

Result<std::optional<WorkspaceRecord>> readAgentWorkspace(Store& store, bool starting, std::string_view id)
{
    const auto stored = TRY(readMetaText(store, agentWorkspaceKey(starting, id)));
    if (!stored)
        return std::optional<WorkspaceRecord>();
    Arena arena;
    return std::optional(TRY(json::read<WorkspaceRecord>(*stored, arena)));
}

std::string sessionSettingsKey(const SessionId& session)
{
    return "session-settings/v1/" + session.text();
}

Result<std::optional<ProviderSettings>> readSessionSettings(Store& store, const SessionId& session, Arena& arena)
{
    const auto stored = TRY(readMetaText(store, sessionSettingsKey(session)));
    if (!stored)
        return std::optional<ProviderSettings>();
    // The text is copied into the caller's arena first, because `stored` ends with this function
    // while the texts in the settings must last as long as the arena.
    return std::optional(TRY(json::read<ProviderSettings>(TRY(arena.copy(*stored)), arena)));
}

} // namespace korvo::host
