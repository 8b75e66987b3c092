#include "host/provider/LineCopy.h"

namespace korvo::host {
namespace {

constexpr std::size_t roomForBrackets = 2 * LineCopy::deepest; // so that closing never needs more room
constexpr std::size_t contentLimit = LineCopy::limit - roomForBrackets;

} // namespace

void LineCopy::put(std::string_view piece)
{
    if (failed_ || emptied_ != nothing)
        return;
    if (text_.size() + piece.size() > contentLimit && !makeRoom())
        return fail();
    if (emptied_ == nothing)
        text_ += piece;
}

void LineCopy::open(bool isArray, std::uint64_t at)
{
    levels_.push_back({at, text_.size(), cuts_.size(), isArray, {}});
    put(isArray ? "[" : "{");
    if (levels_.size() > deepest && !failed_ && emptied_ == nothing && !makeShallow())
        fail();
}

void LineCopy::close(std::uint64_t end)
{
    const Level closed = std::move(levels_.back());
    levels_.pop_back();
    if (emptied_ == levels_.size()) {
        emptied_ = nothing;
        const std::uint64_t size = end - closed.start;
        addCut({.start = closed.start, .end = end, .decodedBytes = size, .keptBytes = 0, .wireBytes = size});
    } else if (emptied_ == nothing && !failed_) {
        text_ += closed.isArray ? ']' : '}';
    }
}

void LineCopy::setName(std::string_view name)
{
    levels_.back().name = name;
}

void LineCopy::cut(TruncatedValue string)
{
    if (!failed_ && emptied_ == nothing)
        addCut(string);
}

void LineCopy::addCut(TruncatedValue value)
{
    if (cuts_.size() == mostCuts)
        return fail();
    const auto named = std::ranges::find_if(levels_.rbegin(), levels_.rend(), [](const Level& level) {
        return !level.isArray;
    });
    cuts_.push_back({value, named == levels_.rend() ? std::string() : named->name});
}

void LineCopy::fail()
{
    failed_ = true;
    text_ = {};
    cuts_ = {};
}

// Empties one of the open containers, with all that was copied of it. The rest of it is passed over.
bool LineCopy::makeRoom()
{
    return empty(findContainerToEmpty());
}

// Empties the container around what is too deep. A tree has many such ends, and not all of them can be listed: then what
// they have in common goes.
bool LineCopy::makeShallow()
{
    std::size_t level = deepest - 1;
    while (levels_[level].cuts == mostCuts)
        --level;
    return empty(level);
}

bool LineCopy::empty(std::size_t level)
{
    if (level == nothing || level == 0 || isNeeded(level))
        return false;
    text_.resize(levels_[level].copied);
    cuts_.resize(levels_[level].cuts);
    text_ += levels_[level].isArray ? "[]" : "{}";
    emptied_ = level;
    return true;
}

// The innermost one that gives enough room back. The line itself, level 0, stays.
std::size_t LineCopy::findContainerToEmpty() const
{
    for (std::size_t level = levels_.size(); level-- > 1;) {
        const std::size_t written = text_.size() - levels_[level].copied;
        const bool isWorthIt = level == 1 || written >= limit / 8;
        if (isWorthIt && levels_[level].cuts < mostCuts && contentLimit - levels_[level].copied >= 2)
            return level;
    }
    return nothing;
}

// Without these a message of Claude Code couldn't be told from another.
bool LineCopy::isNeeded(std::size_t level) const
{
    const std::string_view outer = levels_[0].name;
    const std::string_view inner = levels_[1].name;
    if (outer == "event")
        return level == 1 || (level == 2 && inner == "content_block");
    return outer == "message" && (level == 1 || (level <= 3 && inner == "content"));
}

std::span<const TruncatedValue> LineCopy::truncatedValues()
{
    truncated_.clear();
    for (const Cut& cut : cuts_) {
        truncated_.push_back(cut.value);
        if (!cut.field.empty())
            truncated_.back().field = cut.field;
    }
    return truncated_;
}

} // namespace korvo::host
