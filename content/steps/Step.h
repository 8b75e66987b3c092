#pragma once

#include "base/RecordNames.h"
#include "client/conversation/ConversationItem.h"
#include "client/observe/Property.h"
#include "content/steps/StepPage.h"

#include <span>

namespace korvo::content {

// One thing that an agent did: the call of a tool, its result and the request that came before it, or a thought. It never
// changes. It has words for a row and for a page of its own; a run of steps has its line (WorkTally.h).
struct Step {
    enum class Kind : std::uint8_t { Read, Search, Edit, Command, Fetch, Think, Other };

    std::string id; // of the call
    ConversationItemPointer item;    // the call; a result stands here only where its call is out of sight
    ConversationItemPointer result;  // null: there is none yet
    ConversationItemPointer request; // null: nobody was asked

    Kind kind = Kind::Other;
    std::string target; // what it acted on: a file, a search, the first line of a command
    std::string output; // what it gave back
    std::int64_t added = 0;
    std::int64_t removed = 0;
    std::optional<core::StepState> state;
    std::optional<std::int32_t> exitCode;
    std::optional<std::int64_t> duration; // milliseconds

    bool hasFailed() const { return state == core::StepState::Failed || exitCode.value_or(0) != 0; }

    // "Ran  npm test  exit 1"
    std::string verb() const;
    std::string note() const;  // how it ended or how long it took; an edit has its counts instead
    std::string title() const; // its name alone: "Edited cookie.ts", "npm test"
    StepPage page() const;

    using Shown = Members<&Step::id, &Step::kind, &Step::target, &Step::added, &Step::removed, &Step::hasFailed, &Step::verb,
                          &Step::note, &Step::title, &Step::page>;
};

constexpr auto names(Enumeration<Step::Kind>)
{
    using enum Step::Kind;
    return enumeration<Step::Kind>({{"read", Read}, {"search", Search}, {"edit", Edit}, {"command", Command}, {"fetch", Fetch},
                                    {"think", Think}, {"other", Other}});
}

using StepPointer = std::shared_ptr<const Step>;
using Steps = std::vector<StepPointer>;

// The first may be null if the others aren't.
StepPointer makeStep(ConversationItemPointer call, ConversationItemPointer result, ConversationItemPointer request = {});

// The steps of a run of items, in the order in which they began; items that are no steps are passed over. Those that are the
// same as in `before` are the same objects.
Steps stepsOf(std::span<const ConversationItemPointer> items, const Steps& before = {});

// What a tool is for, told by the words in its name.
Step::Kind kindOfTool(std::string_view name);

// The values that a tool was called with, as they stand in the JSON of an item: its name, and the value as text.
struct StepInput {
    std::string name;
    std::string value;
    bool isText = false; // else the value is a number, yes or no, or JSON
    std::optional<bool> answer;
};
std::vector<StepInput> inputsOf(const ConversationItem& item);

} // namespace korvo::content
