#pragma once

#include "core/redaction/Characters.h"

namespace korvo::core {

// Does a random token begin here, such as a key in Base64? Path names, long words and commit hashes are none.
//
// In a run such as a/a/a/ or === one could begin at each character. What the rest of a run holds follows from what the
// part before it held, so that asking from left to right reads the run twice, however often one asks.
class LooseTokens {
public:
    explicit LooseTokens(std::string_view text) : text_(text) {}

    // Where the token ends, or 0 when there is none.
    std::size_t endAt(std::size_t begin);

private:
    void count(std::size_t begin, std::size_t end);
    void forgetUpTo(std::size_t begin);
    std::size_t nextCounted(std::size_t place) const;
    bool isCommitHash(std::size_t begin) const;
    bool isLeftOut(std::size_t place) const;
    bool isSecret() const;

    std::string_view text_;
    std::size_t runBegin_ = 0;
    std::size_t end_ = 0;

    // What the run holds from here on, without commit hashes between slashes.
    std::size_t begin_ = 0;
    Mixture mixture_;
    std::array<std::size_t, 8> counts_{}; // of capitals, small letters and digits, by kind
    bool endsPadded_ = false;
};

} // namespace korvo::core
