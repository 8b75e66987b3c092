#pragma once

#include "core/records/provider/ProviderRecord.h"

#include <memory_resource>
#include <vector>

// What one line of an agent's output becomes. The translators are pure: a line and a state go in, records and the next
// state come out. Texts of the records point into the line and into the arena that came with it.
namespace korvo::host {

// What a translator knows of the session besides the line.
struct LineContext {
    std::string_view nativeSession; // the agent's own id of the conversation; empty until it's known
    bool screening = false;         // the agent is newer than the release that was reviewed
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

private:
    std::pmr::vector<ProviderRecord> records_; // in the arena, which frees it
};

// A whole line as a record's `data`, or none when it is nested so deep that the record around it could not be read.
json::Raw wholeLine(const json::Value& line);

} // namespace korvo::host
