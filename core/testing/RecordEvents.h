/*
 * Turns record lines into numbered events. `message` and `bytes` begin a message, `moreBytes`
 * continues it, and each piece becomes an event with the next sequence number. The events only
 * view their data, so they are good for as long as this object lives.
 */
#pragma once

#include "core/korvo_core.h"
#include "core/records/provider/ProviderRecord.h"
#include "core/testing/SessionEvents.h"

#include <string>

namespace korvo::core {

// A session's events as they are made from records: lines, in messages, cut into pieces.
class RecordEvents {
public:
    explicit RecordEvents(const SessionTarget& target = targetOf(1, 1), std::uint64_t after = 0)
        : target_(target), sequence_(after)
    {
    }

    // A message with these lines, in events of at most so many bytes.
    RecordEvents& message(std::initializer_list<std::string> lines, std::size_t piece = maximumEventData)
    {
        std::string data;
        for (const std::string& line : lines)
            data += line + "\n";
        return bytes(data, piece);
    }

    RecordEvents& bytes(std::string_view data, std::size_t piece = maximumEventData)
    {
        // Counts up even for empty data, though no event comes of that.
        ++message_;
        return moreBytes(data, piece);
    }

    // The message before goes on.
    RecordEvents& moreBytes(std::string_view data, std::size_t piece = maximumEventData)
    {
        // 10 bytes with a piece of 4 become 4, 4 and 2. A piece must be at least 1, or the data
        // would never get shorter.
        for (; !data.empty(); data.remove_prefix(std::min(piece, data.size())))
            add(SessionEvent::recordData, data.substr(0, piece));
        return *this;
    }

    RecordEvents& add(std::uint32_t kind, std::string_view data = {})
    {
        texts_.push_back(std::make_unique<std::string>(data));
        events_.push_back({target_, ++sequence_, idOf<MessageId>(message_), kind, asBytes(*texts_.back())});
        return *this;
    }

    const std::vector<SessionEvent>& all() const { return events_; }

private:
    SessionTarget target_;
    std::uint64_t sequence_;
    std::uint32_t message_ = 0;
    // Each text is on the heap by itself. A short string may keep its characters inside the
    // object, so in a plain vector they would move when it grows, and the views in `events_` would
    // point nowhere.
    std::vector<std::unique_ptr<std::string>> texts_;
    std::vector<SessionEvent> events_;
};

// A line of the host's own writer.
template <class Set>
std::string recordLine(ProviderRecordKind kind, Set set)
{
    ProviderRecord record;
    record.kind = kind;
    set(record);
    return json::toText(record).value();
}

inline std::string messageLine(std::string_view text, RecordMode mode = RecordMode::Complete,
                               std::string_view turn = "turn-1")
{
    return recordLine(ProviderRecordKind::Message, [&](ProviderRecord& record) {
        record.turnId = turn, record.text = text, record.mode = mode, record.role = MessageRole::Assistant;
    });
}

} // namespace korvo::core
