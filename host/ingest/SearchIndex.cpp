#include "host/ingest/SearchIndex.h"

#include "host/store/Store.h"

namespace korvo::host {
namespace {

constexpr Sql insertMessage =
    "INSERT INTO search_messages(text,session,incarnation,item,turn,role,sequence) VALUES(?,?,?,?,?,?,?)";
constexpr Sql selectNewest = "SELECT last_insert_rowid()";
constexpr Sql deleteOldest = "DELETE FROM search_messages WHERE rowid<=?";

constexpr std::int64_t mostMessages = 200'000;

std::string_view trimmed(std::string_view text)
{
    constexpr std::string_view blanks = " \t\r\n";
    const std::size_t start = text.find_first_not_of(blanks);
    return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(blanks) + 1 - start);
}

} // namespace

Outcome indexMessage(Store& store, const core::SessionTarget& session, const IndexedLine& line)
{
    const ProviderRecord& record = line.line.record;
    const std::string_view text = trimmed(record.text.value_or(""));
    const bool comesWhole = record.provider == AgentKind::Claude && record.mode == RecordMode::Delta;
    if (record.kind != ProviderRecordKind::Message || !record.role || text.empty() || comesWhole)
        return {};
    const std::string_view role = record.role == MessageRole::User ? "user" : "agent";
    TRY(store.execute(insertMessage, text, session.session.text(), session.incarnation.text(), line.item.text(),
                      record.turnId.value_or(""), role, line.sequence));
    // By its number: looking for the ones to go would walk the whole index.
    const std::int64_t newest = TRY(store.queryInteger(selectNewest));
    if (newest > mostMessages)
        TRY(store.execute(deleteOldest, newest - mostMessages));
    return {};
}

} // namespace korvo::host
