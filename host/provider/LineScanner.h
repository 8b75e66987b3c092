#pragma once

#include "base/Hash.h"
#include "host/provider/LineCopy.h"
#include "host/provider/LineHead.h"

// Reads a line that is too long to be held, piece by piece as it comes, with at most some 2 MiB however long it is.
//
//     scanner.add(bytes)...; TRY(scanner.finish());
//     translateLongLine(scanner, context, state, arena)      (LineTranslator.h)
namespace korvo::host {

class LineScanner {
public:
    static constexpr std::uint64_t longestLine = 268'435'456;
    static constexpr std::size_t longestString = 65'536; // of which the copy keeps as much, unescaped

    LineScanner() : arena_(std::pmr::new_delete_resource()) {}

    // `ReaderClosed` after the end. A fault in the line shows at `finish`.
    Outcome add(std::string_view bytes);

    // The line feed has come. `ProviderLineLimit` when the line is too long, or what has to stay of it doesn't fit;
    // `NestingLimit`, `InvalidProviderMessage` (no object), `DuplicateField`, `InvalidUtf8`, `SyntaxError` and
    // `UnexpectedEndOfInput` when it is malformed.
    Outcome finish();

    std::uint64_t size() const { return size_; }
    std::array<Byte, 32> digest() const { return Sha256(hash_).finish(); } // of the whole line

    // All of them only after `finish`, and as long as the scanner lives. The head is there for a line that failed, too.
    const LineHead& head() const { return head_; }
    std::string_view copy() const { return copy_.text(); }
    std::span<const TruncatedValue> truncatedValues() { return copy_.truncatedValues(); }

private:
    enum class Next : std::uint8_t { Value, ValueOrEnd, Name, NameOrEnd, Colon, CommaOrEnd, Nothing };
    enum class Token : std::uint8_t { None, String, Word }; // a word is a number, true, false or null

    std::size_t step(std::string_view rest);
    void takeStructure(char character);
    void beginString();
    std::size_t takeString(std::string_view rest);
    void takeRun(std::string_view run, bool isAscii, bool isEnd);
    std::size_t takeEscape(char character);
    void endEscape();
    void keepHalf();
    void takeCharacters(std::string_view characters);
    void keep(std::string_view raw, std::size_t decoded);
    void endString();
    std::size_t takeWord(std::string_view rest);
    void endWord();
    void endName();
    void endValue();
    void close(char bracket);
    bool capturesValue() const;
    void capture(std::string_view json);
    void fail(Error error);

    Sha256 hash_;
    std::uint64_t size_ = 0; // of all that was added
    std::uint64_t at_ = 0;   // where the current byte stands
    std::optional<Error> failure_;
    bool closed_ = false;

    Next next_ = Next::Value;
    Token token_ = Token::None;
    bool isName_ = false;
    bool isKept_ = false;         // the string so far fits its limit
    std::uint64_t start_ = 0;     // of the token
    std::uint64_t decoded_ = 0;   // bytes of the string, unescaped
    std::uint64_t keptBytes_ = 0; // of them
    std::string escape_;          // one that is under way
    std::string character_;       // one that is cut by the end of a piece
    std::string word_;            // the beginning of a token, for names and identifiers

    LineCopy copy_;
    Arena arena_; // what the head points to
    LineHead head_;
};

} // namespace korvo::host
