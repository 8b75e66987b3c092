#include "core/redaction/GroupedCodes.h"

#include <algorithm>
#include <limits>

namespace korvo::core {
namespace {

constexpr std::size_t longestGroup = 4;
constexpr unsigned bitsPerLevel = 7;
constexpr std::size_t parts = std::size_t{1} << bitsPerLevel;

} // namespace

std::size_t GroupedCodes::endAt(std::size_t begin)
{
    constexpr std::size_t reach = 2 * Mixture::longLength; // of a short code, with a space behind each character
    if (begin < chainEnd_) {
        moveTo(begin);
        if (firstMixedPlace() > begin + reach)
            return findLateEnd(begin, begin);
    }

    std::size_t code = 0;
    std::size_t end = 0;
    Mixture mixture;
    std::uint8_t kinds = 0;
    std::uint8_t last = 0;
    for (std::size_t place = begin; mixture.length < Mixture::longLength; ++place) {
        end = groupEnd(place);
        if (end == 0)
            return code;
        for (; place < end; ++place) {
            const std::uint8_t kind = kindOf(text_[place]) & alphanumeric;
            mixture.changes += last != 0 && last != kind;
            ++mixture.length;
            last = kind;
            kinds |= kind;
        }
        if (mixture.length >= shortestCode && (kinds & letter) != 0 && (kinds & digit) != 0 && mixture.isRandom())
            code = end;
        if (end == text_.size() || text_[end] != ' ')
            return code;
    }
    return std::max(code, findLateEnd(begin, end));
}

// 0 when no group begins here.
std::size_t GroupedCodes::groupEnd(std::size_t begin) const
{
    const std::size_t end = runEnd(text_.substr(0, begin + longestGroup + 1), begin, alphanumeric);
    const std::size_t length = end - begin;
    if (length == 0 || length > longestGroup)
        return 0;
    const bool isWord = length >= 3 && std::ranges::none_of(text_.substr(begin, length), [](char character) {
        return is(digit, character);
    });
    return isWord ? 0 : end;
}

// The last end of the code behind `after`, where it is so long that only the number of changes counts.
std::size_t GroupedCodes::findLateEnd(std::size_t begin, std::size_t after)
{
    if (begin >= chainEnd_)
        openChain(begin);
    moveTo(begin);
    Walk start = walk_;
    start.pass(text_[begin]);
    const std::size_t end = lastEndAt(start.height + 1); // a change into the first character is none of the code's
    return end > std::max(after, firstMixedPlace()) ? end : 0;
}

void GroupedCodes::openChain(std::size_t begin)
{
    chainBegin_ = place_ = begin;
    walk_ = {};
    for (std::size_t end = groupEnd(begin); end != 0; end = text_.substr(end).starts_with(' ') ? groupEnd(end + 1) : 0)
        chainEnd_ = end;
    levels_ = 1;
    while ((chainEnd_ - chainBegin_) >> (levels_ * bitsPerLevel) != 0)
        ++levels_;
    for (std::size_t level = 0; level < levels_; ++level) {
        surveys_[level].partBits = static_cast<unsigned>(levels_ - 1 - level) * bitsPerLevel;
        fill(surveys_[level]);
    }
}

void GroupedCodes::moveTo(std::size_t place)
{
    while (place_ < place) {
        walk_.pass(text_[place_++]);
        for (std::size_t level = levels_ - 1; level > 0; --level) {
            const std::size_t length = parts << surveys_[level].partBits;
            if (((place_ - chainBegin_) & (length - 1)) != 0)
                break;
            fill(surveys_[level]);
        }
    }
}

// Surveys what begins at `place_`.
void GroupedCodes::fill(Survey& survey) const
{
    constexpr auto lowest = std::numeric_limits<std::int64_t>::min();
    survey.begin = place_;
    Walk walk = walk_;
    std::size_t place = place_;
    for (std::size_t part = 0; part < parts; ++part) {
        survey.starts[part] = walk;
        std::int64_t highest = lowest;
        const std::size_t end = std::min(chainEnd_, survey.begin + ((part + 1) << survey.partBits));
        for (; place < end; ++place) {
            walk.pass(text_[place]);
            if (walk.height > highest && endsGroup(place))
                highest = walk.height;
        }
        survey.highestEndFrom[part] = highest;
    }
    survey.highestEndFrom[parts] = lowest;
    for (std::size_t part = parts; part-- > 0;)
        survey.highestEndFrom[part] = std::max(survey.highestEndFrom[part], survey.highestEndFrom[part + 1]);
}

inline void GroupedCodes::Walk::pass(char character)
{
    const std::uint8_t kind = kindOf(character) & alphanumeric;
    if (kind == 0)
        return;
    height += last != 0 && last != kind ? 4 : -1;
    last = kind;
}

bool GroupedCodes::endsGroup(std::size_t place) const
{
    return text_[place] != ' ' && (place + 1 == chainEnd_ || text_[place + 1] == ' ');
}

// The end of the last group behind `place_` that ends at this height or above, or 0.
std::size_t GroupedCodes::lastEndAt(std::int64_t least) const
{
    for (const Survey& survey : std::span(surveys_).first(levels_)) {
        const std::size_t next = ((place_ - survey.begin) >> survey.partBits) + 1;
        std::size_t part = next;
        while (part < parts && survey.highestEndFrom[part] >= least)
            ++part;
        if (part == next)
            continue;
        --part;
        std::size_t found = 0;
        Walk walk = survey.starts[part];
        std::size_t place = survey.begin + (part << survey.partBits);
        const std::size_t end = std::min(chainEnd_, place + (std::size_t{1} << survey.partBits));
        for (; place < end; ++place) {
            walk.pass(text_[place]);
            if (walk.height >= least && endsGroup(place))
                found = place + 1;
        }
        return found;
    }
    return 0;
}

// Up to where both a letter and a digit have come, from `place_` on.
std::size_t GroupedCodes::firstMixedPlace()
{
    const auto next = [this](std::uint8_t kind, std::size_t& known) {
        known = std::max(known, place_);
        while (known < chainEnd_ && !is(kind, text_[known]))
            ++known;
        return known;
    };
    return std::max(next(letter, nextLetter_), next(digit, nextDigit_));
}

} // namespace korvo::core
