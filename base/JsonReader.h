#pragma once

#include "base/Arena.h"

#include <optional>
#include <string_view>

// Taking JSON apart in one pass, value by value, without building anything. Readers of records and of trees stand on
// this; use it directly only where neither fits, such as a list too long to be held at once.
//
//     json::Reader reader(text, arena);
//     TRY(reader.beginObject());
//     while (auto name = TRY(reader.nextName()))
//         *name == "size" ? read(TRY(reader.number())) : read(TRY(reader.skip()));
//     TRY(reader.finish());
//
// Malformed text is `SyntaxError`, text that ends too early `UnexpectedEndOfInput`, a value of another kind than asked
// for `UnexpectedToken`. A string that isn't UTF-8, or that escapes half a surrogate pair, is malformed.
namespace korvo::json {

inline constexpr std::size_t unlimited = static_cast<std::size_t>(-1);
inline constexpr std::size_t deepestNesting = 256;

struct Limits {
    std::size_t bytes = unlimited;        // of the whole text, else `ValueTooLong`; a bare Reader doesn't check it
    std::size_t nesting = deepestNesting; // of objects and arrays, else `NestingLimit`; can't be set any higher
    std::size_t value = unlimited;        // of one string, unescaped, or one number, else `ValueTooLong`
};

enum class Token : std::uint8_t { Null, Boolean, Number, String, Array, Object };

// A number as it is written. Only plain digits behind an optional minus sign are `whole`; 1.0, 1e3 and -0 are not.
struct Number {
    std::string_view text;
    bool whole;
};

class Reader {
public:
    // The text has to outlive what is read from it: strings without escapes point into it, the others into the arena.
    Reader(std::string_view text, Arena& arena, const Limits& limits = {});

    // What comes next; takes nothing.
    Result<Token> peek();

    Outcome beginObject();
    Result<std::optional<std::string_view>> nextName(); // none once the object is closed; take its value next
    Outcome beginArray();
    Result<bool> nextElement(); // false once the array is closed

    Result<bool> takeNull(); // false, and nothing taken, when something else comes next
    Result<bool> boolean();
    Result<Number> number();
    Result<std::string_view> string();

    // Any value, checked but not looked into (its objects may repeat names): its text exactly as it stands.
    Result<std::string_view> skip();

    // Nothing but white space may be left.
    Outcome finish(Error somethingLeft = Error::SyntaxError);

    std::size_t position() const { return static_cast<std::size_t>(next_ - begin_); }
    Arena& arena() const { return arena_; }

private:
    struct Quoted;

    void skipSpace();
    Outcome open(Token token);
    Result<bool> another(char closing);
    Outcome colon();
    Outcome word(std::string_view word);
    bool digits();
    Result<Quoted> quoted();
    Outcome skipValue();
    Error malformed() const;

    const char* begin_;
    const char* next_;
    const char* end_;
    Arena& arena_;
    Limits limits_;
    std::size_t depth_ = 0;
    bool opened_ = false; // right behind an opening bracket, where no comma belongs
};

// The nearest double; none for what is too large to be one.
std::optional<double> toDouble(std::string_view number);

} // namespace korvo::json
