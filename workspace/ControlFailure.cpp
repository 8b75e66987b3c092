/*
 * Keeps one table with the words of every refusal, from which both the socket's English and the
 * explanation for a person are taken. The side that refuses sends `wireMessage` or `wireWords`;
 * the side that receives them can get the value back with `controlFailureOf` and show `explain`.
 * The table is indexed by the enum's number, so its order is part of how it works, and the
 * compiler checks it.
 */
#include "workspace/ControlFailure.h"

#include "localization/texts/workspaceControl.h"

namespace korvo {
namespace {

// `words` are both what is sent and the key by which a failure is found again, so no two rows may
// share them. Where `explain` is null, the person gets the English words.
struct Entry {
    ControlFailure failure;
    std::string_view words;
    std::string (*explain)(std::string_view action);
};

// Gives a text without parameters the signature that the table needs. The text is a template
// argument because a plain function pointer can't carry it along.
template <std::string (*text)()>
std::string say(std::string_view)
{
    return text();
}

// The rows follow the order of the enum. The options' names are passed to the texts as arguments,
// which keeps them out of what gets translated.
constexpr Entry entries[] = {
    {ControlFailure::unknownWindow, "Unknown window ID", say<texts::unknownWindow>},
    {ControlFailure::nothingToReopen, "Nothing to reopen", say<texts::nothingToReopen>},
    {ControlFailure::unsupportedAction, "Unsupported workspace action:", texts::unsupportedWorkspaceAction},
    {ControlFailure::tabIndexOutOfRange, "Tab index out of range", say<texts::tabIndexOutOfRange>},
    {ControlFailure::unknownTab, "Unknown tab ID", say<texts::unknownTab>},
    {ControlFailure::missingTabSelection, "Specify --tab <UUID> or --index <N>",
     [](std::string_view) { return texts::specifyTabOrIndex("--tab", "--index"); }},
    {ControlFailure::unknownPane, "Unknown pane ID", say<texts::unknownPane>},
    {ControlFailure::splitFailed, "Failed to split pane", say<texts::splitFailed>},
    {ControlFailure::missingDirectionOrPane, "Specify --direction or --pane",
     [](std::string_view) { return texts::specifyDirectionOrPane("--direction", "--pane"); }},
    {ControlFailure::missingDirection, "Specify --direction left|right|up|down",
     [](std::string_view) { return texts::specifyDirection("--direction"); }},
    {ControlFailure::tabIsNotSplit, "Active tab is not split", say<texts::tabIsNotSplit>},
    {ControlFailure::missingRatio, "Specify --split <UUID> and --ratio <0.15..0.85>",
     [](std::string_view) { return texts::specifySplitAndRatio("--split", "--ratio"); }},
    {ControlFailure::unknownSplit, "Unknown split ID", say<texts::unknownSplit>},
    {ControlFailure::missingDockArguments, "Specify --source, --target, and --zone",
     [](std::string_view) { return texts::specifyDockArguments("--source", "--target", "--zone"); }},
    {ControlFailure::dockFailed, "Unable to dock panes", say<texts::dockFailed>},
    {ControlFailure::invalidPane, "Invalid pane ID", say<texts::invalidPane>},
    {ControlFailure::cannotDetachLastItem, "Cannot tear out single remaining tab or pane",
     say<texts::cannotDetachLastItem>},
    {ControlFailure::sidebarToggleUnavailable, "Sidebar toggle unavailable in this scene", nullptr},
    {ControlFailure::missingSidebarIndex, "Specify --index <row> for scroll-sidebar", nullptr},
    {ControlFailure::malformedPayload, "Malformed request payload", say<texts::malformedRequest>},
    {ControlFailure::missingArrangement, "Specify --state two-columns|grid|main-stack", nullptr},
};

// Row 0 must be the enum's value 0 and so on; two swapped rows stop the build. It looks at the
// rows that are there, so a value added at the end of the enum needs its row added along with it.
constexpr bool eachInItsPlace()
{
    for (std::size_t place = 0; place < std::size(entries); ++place)
        if (static_cast<std::size_t>(entries[place].failure) != place)
            return false;
    return true;
}
static_assert(eachInItsPlace());

const Entry& entryOf(ControlFailure failure)
{
    return entries[static_cast<std::size_t>(failure)];
}

} // namespace

std::string_view wireWords(ControlFailure failure)
{
    return entryOf(failure).words;
}

std::optional<ControlFailure> controlFailureOf(std::string_view wireWords)
{
    // Compares the whole text. A message with an action appended is therefore not found; the bare
    // words, with their colon, are.
    const auto* entry = std::ranges::find(entries, wireWords, &Entry::words);
    return entry == std::end(entries) ? std::nullopt : std::optional(entry->failure);
}

// The action counts for `unsupportedAction` alone and is ignored for the others. An empty one
// still leaves the space after the colon.
std::string wireMessage(ControlFailure failure, std::string_view action)
{
    std::string message(wireWords(failure));
    if (failure == ControlFailure::unsupportedAction)
        (message += ' ') += action;
    return message;
}

std::string explain(ControlFailure failure, std::string_view action)
{
    const Entry& entry = entryOf(failure);
    // The fallback goes through `wireMessage` so that an action would be named there as well.
    return entry.explain ? entry.explain(action) : wireMessage(failure, action);
}

} // namespace korvo
