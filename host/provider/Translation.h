#pragma once

#include "core/records/provider/ProviderRecord.h"

#include <memory_resource>
#include <vector>

// What one line of an agent's output becomes. The translators are pure: a line and a state go in, records and the next
// state come out. Texts of the records point into the line and into the arena that came with it.
namespace korvo::host {

// What the store remembers of a turn or a thread that an agent has named.
struct KnownTurn {
    std::string_view owner; // the command that began the turn, or the tool that began the thread
    std::array<char, 32> started{}; // digests of the lines that told its beginning and its end
    std::optional<std::array<char, 32>> completed = {};
};

class TurnLookup {
public:
    virtual ~TurnLookup() = default;
    // By the agent's id of a turn of its main thread, by `threadKey`, or by `threadTurnKey`. Texts lie in the arena.
    virtual Result<std::optional<KnownTurn>> find(std::string_view key, Arena& arena) const = 0;
};
std::string threadKey(std::string_view thread);
std::string threadTurnKey(std::string_view thread, std::string_view turn); // of another thread than the main one

// What a translator knows of the session besides the line.
struct LineContext {
    std::string_view nativeSession; // the agent's own id of the conversation; empty until it's known
    bool screening = false;         // the agent is newer than the release that was reviewed
    const TurnLookup* turns = nullptr; // for agents that name their turns
};

struct Translation {
    std::span<ProviderRecord> records; // whoever stores them adds turn and time
    std::string_view reply; // for the agent's standard input, when the line was a request that nobody serves
};

// The records of one line, in order. Clients take 64 of a line at most, more are `ProviderEventLimit`. What would make
// a record unreadable for them is left out here, for all translators.
class RecordList {
public:
    static constexpr std::size_t mostRecords = 64;

    explicit RecordList(Arena& arena) : records_(&arena) {}

    Outcome add(const ProviderRecord& record);
    void clear() { records_.clear(); }
    std::span<ProviderRecord> records() { return records_; }

    std::string_view reply; // for the agent, when the line was a request that is declined at once

private:
    std::pmr::vector<ProviderRecord> records_; // in the arena, which frees it
};

// A whole line as a record's `data`, or none when it is nested so deep that the record around it could not be read.
json::Raw wholeLine(const json::Value& line);

} // namespace korvo::host
