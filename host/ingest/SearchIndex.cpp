#include "host/ingest/SearchIndex.h"

#include "base/JsonRecord.h"
#include "database/Store.h"

#include <ranges>

namespace korvo::host {
namespace {

constexpr Sql insertMessage =
    "INSERT INTO search_messages(text,session,incarnation,item,turn,role,sequence) VALUES(?,?,?,?,?,?,?)";
constexpr Sql selectNewest = "SELECT last_insert_rowid()";
constexpr Sql deleteOldest = "DELETE FROM search_messages WHERE rowid<=?";
constexpr Sql selectEarlier = "SELECT data,first_sequence FROM provider_records WHERE session=? AND incarnation=? AND "
                              "last_sequence<? ORDER BY last_sequence DESC";

constexpr std::int64_t mostMessages = 200'000;
constexpr std::size_t longestMessage = 1'048'576;

std::string_view trimmed(std::string_view text)
{
    constexpr std::string_view blanks = " \t\r\n";
    const std::size_t start = text.find_first_not_of(blanks);
    return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(blanks) + 1 - start);
}

// A streamed message, put together from its end.
class StreamedMessage {
public:
    // False for a record that isn't a piece of it: what stands before that isn't either.
    bool takePieceBefore(const ProviderRecord& record)
    {
        const bool isPiece = record.kind == ProviderRecordKind::Message && record.mode == RecordMode::Delta &&
                             !record.contentId && !record.toolId;
        if (!isPiece || (!pieces_.empty() && !isSameMessage(record)) || size_ > longestMessage)
            return false;
        role_ = record.role;
        turn_ = record.turnId.value_or("");
        message_ = record.messageId.value_or("");
        parent_ = record.parentToolId.value_or("");
        pieces_.emplace_back(record.text.value_or(""));
        size_ += pieces_.back().size();
        return true;
    }

    std::string text() const
    {
        std::string text;
        for (const std::string& piece : pieces_ | std::views::reverse)
            text += piece;
        return text;
    }

    std::optional<MessageRole> role() const { return role_; }
    const std::string& turn() const { return turn_; }

private:
    bool isSameMessage(const ProviderRecord& record) const
    {
        return record.role == role_ && record.turnId.value_or("") == turn_ &&
               record.messageId.value_or("") == message_ && record.parentToolId.value_or("") == parent_;
    }

    std::vector<std::string> pieces_;
    std::size_t size_ = 0;
    std::optional<MessageRole> role_;
    std::string turn_;
    std::string message_;
    std::string parent_;
};

Outcome readEarlierPieces(Store& store, const core::SessionTarget& session, std::int64_t& first,
                          StreamedMessage& message)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    auto rows = TRY(store.prepare(selectEarlier, id, incarnation, first));
    while (TRY(rows.step())) {
        Arena arena;
        const auto records = json::read<std::span<const ProviderRecord>>(rows.columnText(0), arena);
        if (!records)
            return Error::CorruptStorage;
        for (const ProviderRecord& record : *records | std::views::reverse) {
            if (!message.takePieceBefore(record))
                return {};
            first = rows.columnInteger(1);
        }
    }
    return {};
}

} // namespace

Outcome indexMessage(Store& store, const core::SessionTarget& session, const ProviderRecord& record,
                     const core::ItemId& item, std::int64_t sequence)
{
    const std::string_view text = trimmed(record.text.value_or(""));
    const bool isWhole = record.kind == ProviderRecordKind::Message && record.mode == RecordMode::Complete;
    if (!isWhole || !record.role || text.empty())
        return {};
    const std::string_view role = record.role == MessageRole::User ? "user" : "agent";
    TRY(store.execute(insertMessage, text, session.session.text(), session.incarnation.text(), item.text(),
                      record.turnId.value_or(""), role, sequence));
    // By its number: looking for the ones to go would walk the whole index.
    const std::int64_t newest = TRY(store.queryInteger(selectNewest));
    if (newest > mostMessages)
        TRY(store.execute(deleteOldest, newest - mostMessages));
    return {};
}

Outcome indexStreamedMessage(Store& store, const core::SessionTarget& session, std::span<const RecordLine> lines,
                             const core::ItemId& item, std::int64_t first)
{
    StreamedMessage message;
    const bool beganBefore = std::ranges::all_of(lines | std::views::reverse, [&](const RecordLine& line) {
        return message.takePieceBefore(line.record);
    });
    if (beganBefore)
        TRY(readEarlierPieces(store, session, first, message));
    const std::string text = message.text();
    return indexMessage(store, session,
                        {.kind = ProviderRecordKind::Message,
                         .turnId = message.turn(),
                         .role = message.role(),
                         .text = text},
                        item, first);
}

} // namespace korvo::host
