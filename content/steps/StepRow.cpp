/*
 * Turns a step into the parts of its one-line row and into a title that stands alone. The row's
 * verb and note follow from the step's kind, the title from the kind of the conversation item
 * behind it, so `titleOf` always needs an item. Nothing is kept between calls.
 */
#include "content/steps/StepRow.h"

#include "localization/Duration.h"
#include "localization/texts/steps.h"

namespace korvo::content {
namespace {

std::string verbOf(const Step& step)
{
    switch (step.kind) {
    case Step::Kind::Read: return texts::verbRead();
    case Step::Kind::Search: return texts::verbSearched();
    case Step::Kind::Edit: return texts::verbEdited();
    case Step::Kind::Command: return texts::verbRan();
    case Step::Kind::Fetch: return texts::verbFetched();
    case Step::Kind::Think: return texts::verbThought();
    default: return step.item->name.empty() ? texts::verbUsed() : step.item->name;
    }
}

// The first rule that fits wins: an edit has no note, a non-zero exit code hides the time, and a
// duration is told only above 0. So exit code 1 after 3000 ms gives the exit code alone.
std::string noteOf(const Step& step)
{
    if (step.kind == Step::Kind::Edit)
        return {};
    if (step.exitCode.value_or(0) != 0)
        return texts::exitCode(std::to_string(*step.exitCode));
    if (step.duration.value_or(0) > 0)
        return durations::compact(std::chrono::milliseconds(*step.duration));
    return {};
}

// "src/app/" gives "app". Without a slash `rfind` returns npos, and npos + 1 wraps to 0, so the
// whole path stays; "/" gives an empty view.
std::string_view fileOf(std::string_view path)
{
    while (path.ends_with('/'))
        path.remove_suffix(1);
    return path.substr(path.rfind('/') + 1);
}

} // namespace

StepRow rowOf(const Step& step)
{
    return {.id = step.id(),
            .kind = step.kind,
            .verb = verbOf(step),
            .target = step.target,
            .note = noteOf(step),
            .added = step.kind == Step::Kind::Edit ? step.added : 0,
            .removed = step.kind == Step::Kind::Edit ? step.removed : 0,
            .hasFailed = step.hasFailed()};
}

std::string titleOf(const Step& step)
{
    const ConversationItem& item = *step.item;
    switch (item.kind) {
    case ConversationItem::Kind::Command: return step.target.empty() ? texts::ranCommand() : step.target;
    case ConversationItem::Kind::FileEdit: {
        const std::string_view file = fileOf(item.path);
        return texts::editedFile(file.empty() ? texts::someFile() : std::string(file));
    }
    case ConversationItem::Kind::Reasoning: return texts::verbThought();
    default: break;
    }
    if (item.name.empty() || step.target.empty())
        return !item.name.empty() ? item.name : !step.target.empty() ? step.target : texts::someStep();
    return item.name + " · " + step.target;
}

} // namespace korvo::content
