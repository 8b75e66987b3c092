#include "core/redaction/LooseTokens.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::size_t commitHashLength = 40;

} // namespace

std::size_t LooseTokens::endAt(std::size_t begin)
{
    if (begin >= end_) {
        const std::size_t end = runEnd(text_, begin, base64Part);
        if (end - begin < shortestCode)
            return 0;
        count(begin, end);
    }
    if (text_[begin] == '/' || end_ - begin < shortestCode)
        return 0;
    forgetUpTo(isCommitHash(begin) ? begin + commitHashLength : begin);
    return isSecret() ? end_ : 0;
}

void LooseTokens::count(std::size_t begin, std::size_t end)
{
    runBegin_ = begin_ = begin;
    end_ = end;
    mixture_ = {};
    counts_ = {};
    std::uint8_t last = 0;
    for (std::size_t place = begin; place < end; ++place) {
        if (isLeftOut(place)) {
            place += commitHashLength - 1;
            continue;
        }
        ++mixture_.length;
        if (text_[place] != '/')
            endsPadded_ = text_[place] == '=';
        if (const std::uint8_t kind = kindOf(text_[place]) & alphanumeric; kind != 0) {
            mixture_.changes += last != 0 && last != kind;
            ++counts_[kind];
            last = kind;
        }
    }
}

void LooseTokens::forgetUpTo(std::size_t begin)
{
    while (begin_ < begin) {
        if (isLeftOut(begin_)) {
            begin_ += commitHashLength;
            continue;
        }
        --mixture_.length;
        const std::uint8_t kind = kindOf(text_[begin_++]) & alphanumeric;
        if (kind == 0)
            continue;
        --counts_[kind];
        const std::size_t next = nextCounted(begin_);
        mixture_.changes -= next < end_ && !is(kind, text_[next]);
    }
}

// The next capital, small letter or digit.
std::size_t LooseTokens::nextCounted(std::size_t place) const
{
    while (place < end_) {
        if (isLeftOut(place))
            place += commitHashLength;
        else if (is(alphanumeric, text_[place]))
            break;
        else
            ++place;
    }
    return place;
}

bool LooseTokens::isCommitHash(std::size_t begin) const
{
    const std::size_t end = begin + commitHashLength;
    return end <= end_ && (end == end_ || text_[end] == '/') && runEnd(text_.substr(0, end), begin, hexDigit) == end;
}

bool LooseTokens::isLeftOut(std::size_t place) const
{
    return (place == runBegin_ || text_[place - 1] == '/') && isCommitHash(place);
}

bool LooseTokens::isSecret() const
{
    const bool hasDigit = counts_[digit] != 0;
    const bool hasBothCases = counts_[upperCase] != 0 && counts_[lowerCase] != 0;
    if (mixture_.length < shortestCode || counts_[upperCase] + counts_[lowerCase] == 0)
        return false;
    return (hasDigit && mixture_.isRandom()) || (mixture_.length >= Mixture::longLength && hasBothCases && endsPadded_);
}

} // namespace korvo::core
