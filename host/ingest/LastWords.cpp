#include "host/ingest/LastWords.h"

#include "core/records/provider/ItemIdentity.h"
#include "database/Store.h"
#include "host/provider/ProviderText.h"

#include <ranges>

namespace korvo::host {
namespace {

// The message stands a few batches before the turn's end. One that is followed by so much else says little about it.
constexpr Sql selectLatest = "SELECT data FROM provider_records WHERE session=? AND incarnation=? ORDER BY "
                             "last_sequence DESC LIMIT 64";

constexpr std::size_t enough = 2048;

bool isAnswer(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::Message && record.role == MessageRole::Assistant &&
           !record.parentToolId && record.origin != RecordOrigin::Background && !record.text.value_or("").empty();
}

// Some agents write a message only piece by piece, so it's put together from its end.
class LastMessage {
public:
    explicit LastMessage(std::string_view turn) : turn_(turn) {}

    // False once nothing that stands before can belong to it.
    bool takeBefore(const ProviderRecord& record)
    {
        const bool isOfEarlierTurn = record.name == core::turnStateName && record.turnId != turn_;
        if (!isAnswer(record) || record.turnId != turn_)
            return text_.empty() && !isOfEarlierTurn;
        if (!text_.empty() && (record.messageId.value_or("") != message_ || record.contentId.value_or("") != content_))
            return false;
        message_ = record.messageId.value_or("");
        content_ = record.contentId.value_or("");
        text_.insert(0, *record.text);
        return record.mode == RecordMode::Delta && text_.size() < enough;
    }

    const std::string& text() const { return text_; }

private:
    const std::string_view turn_;
    std::string message_;
    std::string content_;
    std::string text_;
};

} // namespace

Result<std::string> readLastWords(Store& store, const core::SessionTarget& session, std::string_view turn)
{
    const std::string id = session.session.text();
    const std::string incarnation = session.incarnation.text();
    LastMessage message(turn);
    auto rows = TRY(store.prepare(selectLatest, id, incarnation));
    for (bool goesOn = true; goesOn && TRY(rows.step());) {
        Arena arena;
        const auto records = json::read<std::span<const ProviderRecord>>(rows.columnText(0), arena);
        if (!records)
            return Error::CorruptStorage;
        goesOn = std::ranges::all_of(*records | std::views::reverse,
                                     [&](const ProviderRecord& record) { return message.takeBefore(record); });
    }
    return sanitizeProviderText(message.text());
}

} // namespace korvo::host
