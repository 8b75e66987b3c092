/*
 * Counts what a run of steps did and puts the counts into words. `tallyOf` fills the tally in one
 * pass, `phrases` turns its counts above zero into texts, and `line` joins those.
 */
#include "content/steps/WorkTally.h"

#include "localization/texts/steps.h"

#include <unordered_set>

namespace korvo::content {

WorkTally tallyOf(const Steps& steps)
{
    WorkTally tally;
    std::unordered_set<std::string_view> read, edited;
    for (const StepPointer& step : steps) {
        // A step without a target counts under its id, or else all such steps would merge under
        // one empty name.
        const std::string_view target = step->target.empty() ? step->id : step->target;
        switch (step->kind) {
        case Step::Kind::Read: read.insert(target); break;
        case Step::Kind::Search: ++tally.searched; break;
        // Two edits of one file count as one file, but the lines of both are summed.
        case Step::Kind::Edit:
            edited.insert(target);
            tally.added += step->added;
            tally.removed += step->removed;
            break;
        case Step::Kind::Command: ++tally.commands; break;
        case Step::Kind::Fetch: ++tally.fetched; break;
        case Step::Kind::Other: ++tally.other; break;
        case Step::Kind::Think: break;
        }
    }
    tally.read = static_cast<std::int64_t>(read.size());
    tally.edited = static_cast<std::int64_t>(edited.size());
    return tally;
}

std::vector<std::string> WorkTally::phrases(std::size_t limit) const
{
    if (limit == 1 && edited > 0)
        return {texts::editedFirst(edited)};
    struct Part {
        std::int64_t count;
        std::string (*first)(std::int64_t);
        std::string (*then)(std::int64_t);
    };
    const Part parts[] = {
        {read, texts::readFirst, texts::readThen},         {searched, texts::searchedFirst, texts::searchedThen},
        {edited, texts::editedFirst, texts::editedThen},   {commands, texts::ranFirst, texts::ranThen},
        {fetched, texts::fetchedFirst, texts::fetchedThen}, {other, texts::usedFirst, texts::usedThen},
    };
    std::vector<std::string> phrases;
    // Only the first phrase takes the opening form. With 4 read, 2 searched and nothing else, the
    // result is `readFirst(4)`, then `searchedThen(2)`. The order is that of the table, and a
    // limit of 0 gives no phrases.
    for (const auto& [count, first, then] : parts)
        if (count > 0 && phrases.size() < limit)
            phrases.push_back((phrases.empty() ? first : then)(count));
    return phrases;
}

std::string WorkTally::line(std::size_t limit) const
{
    return fmt::format("{}", fmt::join(phrases(limit), " · "));
}

} // namespace korvo::content
