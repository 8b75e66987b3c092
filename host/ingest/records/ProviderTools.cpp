#include "host/ingest/records/ProviderTools.h"

#include "core/records/provider/ItemIdentity.h"
#include "host/ingest/records/RecordPass.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestEvent = 2'101'248;
constexpr std::size_t mostOpen = 32;
constexpr std::int64_t mostOfSession = 65'536;
constexpr std::int64_t mostOfHost = 262'144;

constexpr Sql selectByKey = "SELECT event FROM provider_tools WHERE session=? AND incarnation=? AND key=?";
constexpr Sql selectById =
    "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider=?3 AND tool=?4 LIMIT 2";
constexpr Sql selectByIdAndParent =
    "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider=?3 AND tool=?4 AND parent=?5 "
    "LIMIT 2";
constexpr Sql selectOpen =
    "SELECT key,event FROM provider_tools INDEXED BY tool_active WHERE session=?1 AND incarnation=?2 AND (turn=?3 OR "
    "?4=1) AND status IN ('pending','running') ORDER BY key LIMIT 33";
constexpr Sql selectOpenUnder =
    "SELECT event FROM provider_tools WHERE session=?1 AND incarnation=?2 AND provider='claude' AND parent=?3 AND "
    "status IN ('pending','running') LIMIT 33";
constexpr Sql selectCounts =
    "SELECT COALESCE((SELECT count FROM provider_authority_counts WHERE kind='tools' AND session=?1 AND "
    "incarnation=?2),0),(SELECT COUNT(*) FROM provider_tools WHERE session=?1 AND incarnation=?2 AND status IN "
    "('pending','running')),COALESCE((SELECT count FROM provider_authority_totals WHERE kind='tools'),0)";
constexpr Sql upsertTool =
    "INSERT INTO provider_tools(session,incarnation,key,turn,status,event,provider,tool,parent) "
    "VALUES(?,?,?,?,?,?,?,?,?) ON CONFLICT(session,incarnation,key) DO UPDATE SET "
    "status=excluded.status,event=excluded.event";

// What a row says is gone with the next step, so it's copied. Another release of the host may have written it.
Result<ProviderRecord> decodeProviderRecord(std::string_view event, Arena& arena)
{
    constexpr Accept accept = Accept::EnumerationNumbers | Accept::UnknownMembers | Accept::BytesAsText;
    return json::read<ProviderRecord>(TRY(arena.copy(event)), arena, {.accept = accept});
}

Result<std::optional<ProviderRecord>> onlyEvent(StoreStatement rows, Arena& arena)
{
    if (!TRY(rows.step()))
        return std::optional<ProviderRecord>();
    const ProviderRecord event = TRY(decodeProviderRecord(rows.columnText(0), arena));
    if (TRY(rows.step()))
        return Error::ProviderToolAmbiguous;
    return std::optional(event);
}

} // namespace

ToolKey toolKey(const ProviderRecord& record, std::string_view turn)
{
    return core::lengthPrefixedDigest({record.turnId.value_or(turn), nameOf(record.provider),
                                       record.parentToolId.value_or(""), record.toolId.value_or("")});
}

Result<std::optional<ProviderRecord>> findProviderTool(RecordPass& pass, const ToolKey& key)
{
    return onlyEvent(TRY(pass.store.prepare(selectByKey, pass.session, pass.incarnation, key)), pass.arena);
}

Result<std::optional<ProviderRecord>> findProviderToolEvent(RecordPass& pass, std::string_view tool,
                                                            const ProviderRecord::Text& parent)
{
    constexpr std::string_view claude = "claude";
    auto rows = parent ? pass.store.prepare(selectByIdAndParent, pass.session, pass.incarnation, claude, tool, *parent)
                       : pass.store.prepare(selectById, pass.session, pass.incarnation, claude, tool);
    return onlyEvent(TRY(std::move(rows)), pass.arena);
}

Outcome upsertProviderTool(RecordPass& pass, const ToolKey& key, const ProviderRecord& record)
{
    const std::string_view event = TRY(stringifyJsonLimited(pass.arena, record, {}, longestEvent));
    TRY(pass.store.execute(upsertTool, pass.session, pass.incarnation, key, *record.turnId, nameOf(*record.toolStatus),
                           event, nameOf(record.provider), *record.toolId, record.parentToolId.value_or("")));
    return {};
}

Result<std::vector<OpenTool>> findOpenTools(RecordPass& pass, bool allTurns)
{
    std::vector<OpenTool> tools;
    auto rows = TRY(pass.store.prepare(selectOpen, pass.session, pass.incarnation, pass.turn, int{allTurns}));
    while (TRY(rows.step())) {
        OpenTool& tool = tools.emplace_back();
        const Bytes key = rows.columnBlob(0);
        if (tools.size() > mostOpen || key.size() != tool.key.size())
            return Error::ProviderEventLimit;
        std::ranges::copy(key, tool.key.begin());
        tool.record = TRY(decodeProviderRecord(rows.columnText(1), pass.arena));
    }
    return tools;
}

Result<std::vector<ProviderRecord>> findOpenToolsUnder(RecordPass& pass, std::string_view parent)
{
    std::vector<ProviderRecord> tools;
    auto rows = TRY(pass.store.prepare(selectOpenUnder, pass.session, pass.incarnation, parent));
    while (TRY(rows.step()))
        tools.push_back(TRY(decodeProviderRecord(rows.columnText(0), pass.arena)));
    return tools;
}

Outcome checkToolCapacity(RecordPass& pass, bool opens)
{
    auto counts = TRY(pass.store.prepare(selectCounts, pass.session, pass.incarnation));
    if (!TRY(counts.step()))
        return Error::CorruptStorage;
    const bool hasRoom = counts.columnInteger(0) < mostOfSession && counts.columnInteger(2) < mostOfHost &&
                         (!opens || counts.columnInteger(1) < std::int64_t{mostOpen});
    return hasRoom ? Outcome() : Error::ProviderEventLimit;
}

} // namespace korvo::host
