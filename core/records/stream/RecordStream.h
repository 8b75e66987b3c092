#pragma once

#include "core/records/EventBatch.h"
#include "core/records/memory/ChunkedText.h"
#include "core/records/provider/ItemIdentity.h"

namespace korvo::core {

// The provider's own name for a session, at most 256 bytes.
class ProviderSession {
public:
    static constexpr std::size_t maximumSize = 256;

    ProviderSession() = default;
    explicit ProviderSession(std::string_view id) : size_(static_cast<std::uint16_t>(id.size()))
    {
        std::ranges::copy(id, bytes_.begin());
    }

    std::string_view view() const { return {bytes_.data(), size_}; }
    bool empty() const { return size_ == 0; }

private:
    std::array<char, maximumSize> bytes_{};
    std::uint16_t size_ = 0;
};

// Takes the records of a stream as they become whole, each in its turn.
class RecordTaker {
public:
    // What it throws or refuses ends the event. The arena is empty again for the next record.
    virtual Outcome take(const ProviderRecord& record, Arena& arena) = 0;

protected:
    ~RecordTaker() = default;
};

// One session's records, put together again from its events: a record is a line, and a message of many lines may be cut
// anywhere. To try an event without consequences, follow it with a copy.
struct RecordStream {
    explicit RecordStream(std::pmr::memory_resource& memory) : partial(memory) {}

    // The next event; its sequence has been checked. Each message may bring so many lines. `IncompleteRecord`,
    // `InvalidEvent`, `RecordLimit`, `ProviderMismatch`, `ProviderSessionMismatch`, or what the reader or taker
    // refuses.
    Outcome follow(const SessionEvent& event, std::uint32_t mostLines, RecordTaker& taker);

    std::pmr::memory_resource& memory() const { return partial.memory(); }

    static constexpr std::size_t maximumMessage = 2'097'152;

    std::uint64_t cursor = 0; // the last event followed
    std::optional<AgentKind> provider;
    ProviderSession session;

    std::optional<MessageId> message; // the one that is arriving, and how much of it has
    std::uint32_t messageBytes = 0;
    std::uint32_t messageRecords = 0;
    ChunkedText partial; // behind its last line feed
    StreamMemo memo;

    // The stream was joined in the middle: the next line may be only the end of a record, and is then left out.
    bool midRecord = false;
    std::uint64_t fragmentStart = 0; // the event that brought its first bytes
    std::uint64_t omittedFrom = 0;   // the events whose content was last left out
    std::uint64_t omittedThrough = 0;

    std::uint32_t line = 0; // where `follow` is, or stopped

private:
    Outcome dropPartial();
    void omitThrough(std::uint64_t sequence);
    Outcome takeLine(std::string_view text, std::uint32_t mostLines, RecordTaker& taker, Arena& arena);
    Outcome checkProvider(const ProviderRecord& record);
};

} // namespace korvo::core
