#pragma once

#include "app/requests/RequestContent.h"
#include "app/thread/StatusLine.h"
#include "client/conversation/ConversationSnapshot.h"
#include "client/observe/Property.h"
#include "content/reply/Reply.h"
#include "content/steps/WorkTally.h"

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
    content::Reply reply;         // an agent's words
    content::Steps steps;         // of work; of a request the step that was asked for, once there is one
    bool isLive = false;        // it goes on: steps are being taken, a reply is being written
    bool endsRun = false;       // the last thing that an agent said or asked before somebody else
    std::optional<std::int64_t> startedAt, endedAt; // of its turn

    const std::string& text() const { return item->text; }
    std::string work() const { return content::tallyOf(steps).line(); } // "**Read** 4 files · **ran** 2 commands"
    std::int64_t added() const { return content::tallyOf(steps).added; }
    std::int64_t removed() const { return content::tallyOf(steps).removed; }
    bool hasOnlyThoughts() const { return content::tallyOf(steps).hasOnlyThoughts(); }
    std::string time() const; // when it was said: "14:05"
    double workingSince() const { return static_cast<double>(startedAt.value_or(0)); }
    double workedUntil() const { return static_cast<double>(endedAt.value_or(0)); }

    // Of what the agent asks.
    bool isPending() const { return item->isPending; }
    bool isApproval() const { return item->kind == ConversationItem::Kind::Approval; }
    RequestContent asks() const;
    RequestEnding became() const;
    std::string decidedTime() const;

    // Of the agent itself.
    std::string status() const { return statusOf(*item).text; }
    std::string statusIcon() const { return std::string(statusOf(*item).icon); }
    bool needsPerson() const { return statusOf(*item).needsPerson; }

    bool operator==(const ThreadRow&) const = default;

    using Shown = Members<&ThreadRow::id, &ThreadRow::kind, &ThreadRow::gap, &ThreadRow::day, &ThreadRow::isLive,
                          &ThreadRow::endsRun, &ThreadRow::text, &ThreadRow::reply, &ThreadRow::steps, &ThreadRow::work,
                          &ThreadRow::added, &ThreadRow::removed, &ThreadRow::hasOnlyThoughts, &ThreadRow::time,
                          &ThreadRow::workingSince, &ThreadRow::workedUntil, &ThreadRow::isPending, &ThreadRow::isApproval,
                          &ThreadRow::status, &ThreadRow::statusIcon, &ThreadRow::needsPerson,
                          &ThreadRow::asks, &ThreadRow::became, &ThreadRow::decidedTime>;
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
