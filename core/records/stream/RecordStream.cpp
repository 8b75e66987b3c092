/*
 * Cuts the data of a session's events into lines, reads each as a provider record and hands it to
 * the taker. A line may span events of one message: its open end waits in `partial` until a
 * newline arrives. While `midRecord` is set, the stream may have been joined inside a record, and
 * an unreadable tail is noted as omitted instead of failing.
 */
#include "core/records/stream/RecordStream.h"

#include "core/records/provider/RecordReader.h"

namespace korvo::core {

Outcome RecordStream::follow(const SessionEvent& event, std::uint32_t mostLines, RecordTaker& taker)
{
    line = 0;
    if (event.kind != SessionEvent::recordData) {
        TRY(dropPartial());
        midRecord = false;
        fragmentStart = 0;
        cursor = event.sequence;
        return {};
    }
    if (event.data.empty())
        return Error::InvalidEvent;
    if (message != event.message) {
        TRY(dropPartial());
        message = event.message;
        messageBytes = messageRecords = 0;
    }
    cursor = event.sequence;
    if (midRecord && fragmentStart == 0)
        fragmentStart = cursor;
    // Compared with what is left, so a huge size can't overflow the sum.
    if (event.data.size() > maximumMessage - messageBytes)
        return Error::RecordLimit;
    messageBytes += static_cast<std::uint32_t>(event.data.size());

    // Most lines are short and need no memory but this.
    std::array<Byte, 8192> room;
    Arena arena(room, &memory());
    std::string_view rest = asText(event.data);
    for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
        if (partial.empty()) {
            TRY(takeLine(rest.substr(0, end), mostLines, taker, arena));
        } else {
            const SharedText whole = partial.joinedWith(rest.substr(0, end));
            partial.clear();
            TRY(takeLine(whole.view(), mostLines, taker, arena));
        }
        // Arena memory lasts for one line, so a taker must copy what it keeps.
        arena.reset();
    }
    partial.append(rest);
    return {};
}

// What never became a whole line is a fault, except where the stream was joined inside it.
Outcome RecordStream::dropPartial()
{
    if (partial.empty())
        return {};
    if (!midRecord)
        return Error::IncompleteRecord;
    // `cursor` hasn't moved to the new event yet, so the omitted range ends with the event before
    // it.
    omitThrough(cursor);
    partial.clear();
    return {};
}

void RecordStream::omitThrough(std::uint64_t sequence)
{
    omittedFrom = fragmentStart;
    omittedThrough = sequence;
    midRecord = false;
    fragmentStart = 0;
}

Outcome RecordStream::takeLine(std::string_view text, std::uint32_t mostLines, RecordTaker& taker, Arena& arena)
{
    line = messageRecords;
    if (messageRecords == mostLines)
        return Error::RecordLimit;
    const auto record = readProviderRecord(text, arena);
    // Lack of memory says nothing about the text, and a whole object that can't be read is a real
    // fault, so neither passes as a tail. An omitted line still counts towards `mostLines`.
    if (!record && midRecord && record.error() != Error::OutOfMemory && !isWholeObject(text, arena)) {
        omitThrough(cursor);
        ++messageRecords;
        return {};
    }
    if (!record)
        return record.error();
    midRecord = false;
    fragmentStart = 0;
    TRY(checkProvider(*record));
    TRY(taker.take(*record, arena));
    ++messageRecords;
    return {};
}

Outcome RecordStream::checkProvider(const ProviderRecord& record)
{
    if (provider && provider != record.provider)
        return Error::ProviderMismatch;
    provider = record.provider;
    // A record without a session id is accepted and leaves the known session as it is.
    if (record.sessionId.empty())
        return {};
    if (!session.empty() && session.view() != record.sessionId)
        return Error::ProviderSessionMismatch;
    session = ProviderSession(record.sessionId);
    return {};
}

} // namespace korvo::core
