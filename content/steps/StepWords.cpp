/*
 * Gives a step its words: `verb` and `note` go by the step's own kind, `title` by that of its
 * item. An edit gets no note, as its line counts stand there instead.
 */
#include "content/steps/Step.h"

#include "localization/Duration.h"
#include "localization/texts/steps.h"

namespace korvo::content {
namespace {

std::string_view fileOf(std::string_view path)
{
    while (path.ends_with('/'))
        path.remove_suffix(1);
    return path.substr(path.rfind('/') + 1);
}

} // namespace

std::string Step::verb() const
{
    switch (kind) {
    case Kind::Read: return texts::verbRead();
    case Kind::Search: return texts::verbSearched();
    case Kind::Edit: return texts::verbEdited();
    case Kind::Command: return texts::verbRan();
    case Kind::Fetch: return texts::verbFetched();
    case Kind::Think: return texts::verbThought();
    default: return item->name.empty() ? texts::verbUsed() : item->name;
    }
}

// A missing exit code counts as 0 and falls through to the duration, and a missing or zero
// duration leaves the note empty.
std::string Step::note() const
{
    if (kind == Kind::Edit)
        return {};
    if (exitCode.value_or(0) != 0)
        return texts::exitCode(std::to_string(*exitCode));
    if (duration.value_or(0) > 0)
        return durations::compact(std::chrono::milliseconds(*duration));
    return {};
}

// A command or an edit without a usable name gets a general text. Other items join name and target
// with a dot, or show whichever one is there.
std::string Step::title() const
{
    switch (item->kind) {
    case ConversationItem::Kind::Command: return target.empty() ? texts::ranCommand() : target;
    case ConversationItem::Kind::FileEdit: {
        const std::string_view file = fileOf(item->path);
        return texts::editedFile(file.empty() ? texts::someFile() : std::string(file));
    }
    case ConversationItem::Kind::Reasoning: return texts::verbThought();
    default: break;
    }
    if (item->name.empty() || target.empty())
        return !item->name.empty() ? item->name : !target.empty() ? target : texts::someStep();
    return item->name + " · " + target;
}

} // namespace korvo::content
