#pragma once

#include "core/redaction/Characters.h"

namespace korvo::core {

// Does a code in groups begin here, such as K7 9Q 2X …? Its groups have at most 4 characters and single spaces between
// them. The code goes as far as letters and digits are mixed like chance's; that can show at the end of a long chain.
//
// In a chain such as 0 1 0 1 one could begin at each group. Asking about all of them, from left to right, takes time in
// proportion to the chain: it is surveyed in 128 parts, each part in 128 again when it is reached, and so on.
class GroupedCodes {
public:
    explicit GroupedCodes(std::string_view text) : text_(text) {}

    // Where the code ends, or 0 when there is none. Nothing alphanumeric stands before `begin`.
    std::size_t endAt(std::size_t begin);

private:
    // Each character goes down by 1 and each change of kind up by 5: what ends as high as it began is mixed enough.
    struct Walk {
        std::int64_t height = 0;
        std::uint8_t last = 0;

        void pass(char character);
    };

    struct Survey {
        std::size_t begin;
        unsigned partBits; // a part has 1 << partBits characters
        std::array<Walk, 128> starts;
        std::array<std::int64_t, 129> highestEndFrom; // of the groups that end in this part or a later one
    };

    std::size_t groupEnd(std::size_t begin) const;
    std::size_t findLateEnd(std::size_t begin, std::size_t after);

    void openChain(std::size_t begin);
    void moveTo(std::size_t place);
    void fill(Survey& survey) const;
    bool endsGroup(std::size_t place) const;
    std::size_t lastEndAt(std::int64_t least) const;
    std::size_t firstMixedPlace();

    std::string_view text_;
    std::size_t chainBegin_ = 0;
    std::size_t chainEnd_ = 0;
    std::size_t place_ = 0;
    Walk walk_; // from the chain's beginning to `place_`
    std::size_t nextLetter_ = 0;
    std::size_t nextDigit_ = 0;
    std::size_t levels_ = 0;
    std::array<Survey, 5> surveys_; // of the chain, of the part with `place_`, of the part of that, …
};

} // namespace korvo::core
