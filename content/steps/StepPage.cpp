/*
 * Puts together the page of a step from what makeStep() worked out and from the item itself.
 * Step::page() copies command, path and diff, while pageTitle(), endingOf(), wordsOf() and
 * fieldsOf() choose the rest by the item's kind and state. The failure is settled first, since
 * title and output depend on it. Nothing is cached: each page of a plain call parses its input
 * again.
 */
#include "content/steps/Step.h"

#include "base/Text.h"
#include "localization/Duration.h"
#include "localization/texts/steps.h"

namespace korvo::content {
namespace {

using Item = ConversationItem::Kind;

// "file_path" is "File path", "oldString" is "Old string".
std::string labelOf(std::string_view key)
{
    std::string label;
    for (const char character : key) {
        const bool isUpper = character >= 'A' && character <= 'Z';
        // A blank is added only where none stands yet, so "a__b" and "a_B" both give "A b".
        if (character == '_' || character == '-' || isUpper)
            if (!label.empty() && label.back() != ' ')
                label += ' ';
        if (character != '_' && character != '-')
            label += lowered(character);
    }
    if (label.ends_with(' '))
        label.pop_back();
    if (!label.empty() && label[0] >= 'a' && label[0] <= 'z')
        label[0] = static_cast<char>(label[0] - 'a' + 'A');
    return label;
}

std::vector<StepPage::Field> fieldsOf(const Step& step)
{
    std::vector<StepPage::Field> fields;
    if (step.item->kind != Item::ToolCall)
        return fields;
    for (StepInput& input : inputsOf(*step.item)) {
        // An answer is shown as a word in the user's language instead of its JSON.
        std::string value = !input.answer ? std::move(input.value) : *input.answer ? texts::yes() : texts::no();
        if (value.empty())
            continue;
        // Text without blanks, with a slash or with the first bracket of JSON counts as code:
        // "src/my file" does, "Look around" doesn't. Reading value[0] relies on empty values
        // having been skipped.
        const bool isCode = value.find(' ') == value.npos || value.find('/') != value.npos || value[0] == '{' || value[0] == '[';
        fields.push_back({input.name, labelOf(input.name), std::move(value), isCode});
    }
    // Sorting by key makes the order independent of how the agent wrote its JSON.
    std::ranges::sort(fields, {}, &StepPage::Field::key);
    return fields;
}

std::optional<StepPage::Ending> endingOf(const Step& step)
{
    using State = core::StepState;
    // A request that still waits for its answer has no ending, whatever its state or exit code.
    if (step.item->isRequest() && step.item->isPending)
        return std::nullopt;
    // An exit code says more than the state and goes before it, so a failed command with code 2
    // ends with that code and not with the general words.
    if (step.exitCode)
        return StepPage::Ending{texts::exitCode(std::to_string(*step.exitCode)), step.state == State::Failed};
    if (!step.state)
        return std::nullopt;
    switch (*step.state) {
    case State::Running: return StepPage::Ending{texts::endingRunning(), false, true};
    case State::Succeeded:
        // Success goes unsaid, except for a command, which gets here only without an exit code.
        return step.item->kind == Item::Command ? std::optional(StepPage::Ending{texts::endingDone()}) : std::nullopt;
    case State::Failed: return StepPage::Ending{texts::endingFailed(), true};
    case State::Stopped: return StepPage::Ending{texts::endingStopped()};
    case State::Denied: return StepPage::Ending{texts::endingDenied()};
    case State::Waiting: return StepPage::Ending{texts::endingWaiting(), false, true};
    }
    return std::nullopt;
}

std::string pageTitle(const Step& step, bool hasFailed)
{
    switch (step.item->kind) {
    case Item::Reasoning: return texts::thoughtItThrough();
    case Item::ToolResult: return texts::stepResult();
    case Item::Command: return hasFailed ? texts::commandFailed() : texts::ranCommand();
    case Item::Question: return texts::askedYou();
    case Item::Approval: return texts::askedToGoAhead();
    default: return step.title();
    }
}

// A call's text is JSON; thoughts and what works in the background have words.
std::string wordsOf(const Step& step)
{
    const ConversationItem& item = *step.item;
    const bool isCall = item.kind == Item::ToolCall || item.kind == Item::FileEdit || item.kind == Item::Command;
    // A command or a diff has its own place on the page, so the text beside it is left out.
    if (!item.command.empty() || !item.diff.empty() || (isCall && !item.toolId.starts_with("task:")))
        return {};
    return item.text;
}

} // namespace

StepPage Step::page() const
{
    StepPage page;
    page.hasFailed = state == core::StepState::Failed;
    page.title = pageTitle(*this, page.hasFailed);
    page.command = item->command;
    page.target = item->path;
    page.diff = item->diff;
    page.added = added;
    page.removed = removed;
    if (item->diff.empty() || page.hasFailed) // an edit that went well has nothing more to say
        page.output = output;
    page.words = wordsOf(*this);
    page.ending = endingOf(*this);
    if (duration)
        page.duration = durations::step(std::chrono::milliseconds(*duration));
    page.fields = fieldsOf(*this);
    return page;
}

} // namespace korvo::content
