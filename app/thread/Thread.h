#pragma once

#include "app/thread/ThreadRow.h"

#include <unordered_map>

namespace korvo {

// A whole conversation as the rows that a window shows: what was said before, what is said now, and what has left the live
// conversation since. What didn't change keeps its row.
class Thread {
public:
    using Rows = std::vector<ThreadRowPointer>;

    Property<Rows, Thread> rows;
    Property<bool, Thread> isThinking; // the person has spoken last, and the agent works on it
    Property<bool, Thread> hasEarlier; // there is more before the first row

    void show(const ConversationSnapshot& snapshot, std::int64_t now); // milliseconds since 1970
    void addEarlier(std::vector<ConversationItemPointer> items, bool hasMore, std::int64_t now);
    void clear();

    using Shown = Members<&Thread::rows, &Thread::isThinking, &Thread::hasEarlier>;

private:
    struct Tool { // a call of one, its result, and whoever asked for it
        std::vector<std::size_t> steps;
        std::optional<std::size_t> request;
    };

    std::size_t take(const ConversationItemPointer& item);
    void add(ConversationItemPointer item);
    void fold(std::size_t from, std::int64_t now);

    std::vector<ConversationItemPointer> items_;
    std::unordered_map<std::string, std::size_t> places_; // of items, by id
    std::unordered_map<std::string, Tool> tools_;         // by the agent's id of the call
    std::vector<std::size_t> starts_;                     // of each row, its first item
    std::unordered_map<std::string, ConversationTurn> turns_;
    std::size_t earlierItems_ = 0; // how many were added at the beginning
};

} // namespace korvo
