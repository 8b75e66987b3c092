#pragma once

#include "client/conversation/ConversationSnapshot.h"
#include "client/observe/Property.h"
#include "content/steps/Step.h"

namespace korvo {

// One thing that a conversation shows. It never changes: what changed is a new object under the same id.
struct ThreadRow {
    enum class Kind : std::uint8_t { You, Agent, Work, Request, Status };
    enum class Gap : std::uint8_t { None, Run, Speaker }; // above it: it's the first, the same speaks on, somebody else does

    std::string id;
    Kind kind{};
    Gap gap{};
    std::string day;            // the line above it that says when: "Today · 14:05"
    ConversationItemPointer item; // what it shows; of work the first step
    content::Steps steps;       // of work; of a request the step that was asked for, once there is one
    bool isLive = false;        // it goes on: steps are being taken, a reply is being written
    bool endsRun = false;       // the last thing that an agent said or asked before somebody else
    std::optional<std::int64_t> startedAt, endedAt; // of its turn

    const std::string& text() const { return item->text; }

    bool operator==(const ThreadRow&) const = default;

    using Shown = Members<&ThreadRow::id, &ThreadRow::kind, &ThreadRow::gap, &ThreadRow::day, &ThreadRow::isLive,
                          &ThreadRow::endsRun, &ThreadRow::text>;
};

using ThreadRowPointer = std::shared_ptr<const ThreadRow>;

constexpr std::string_view nameOf(ThreadRow::Kind kind)
{
    constexpr std::string_view names[] = {"you", "agent", "work", "request", "status"};
    return names[static_cast<std::size_t>(kind)];
}
constexpr std::string_view nameOf(ThreadRow::Gap gap)
{
    constexpr std::string_view names[] = {"none", "run", "speaker"};
    return names[static_cast<std::size_t>(gap)];
}

} // namespace korvo
