#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvo {

// Words to be found in texts: exactly as they are, or whatever the case of their letters and the marks on them.
class TextQuery {
public:
    TextQuery(std::string_view words, bool ignoresCase);

    struct Match {
        std::size_t begin;
        std::size_t end;
    };
    std::optional<Match> find(std::string_view text) const; // the first one

    // How many bytes a match can have at most, so that whoever reads a text in pieces finds it across two of them.
    std::size_t longestMatch() const;

private:
    std::string words_; // folded, if case is ignored
    bool ignoresCase_;
};

} // namespace korvo
