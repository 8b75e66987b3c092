/*
 * Reads one JSON text from front to back, at the caller's request: `peek` tells the kind of the
 * next value from its first character, and the caller then takes it, skips it or opens it and asks
 * for its entries one by one. All methods move the same `next_`, while `depth_` and `opened_` keep
 * track of what is open. Strings come out as views of the text, or of the arena if they had
 * escapes, so both must outlive them. `finish` has to come last, as nothing else notices what is
 * left over.
 */
#include "base/JsonReader.h"

#include "base/JsonScan.h"
#include "base/Text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace korvo::json {

namespace {

constexpr std::uint8_t noToken = 0xff;

// By first character; quicker than a switch, whose jumps can't be foreseen.
constexpr std::array<std::uint8_t, 256> tokenBegunBy = [] {
    std::array<std::uint8_t, 256> tokens;
    tokens.fill(noToken);
    const auto begin = [&](std::string_view characters, Token token) {
        for (const char character : characters)
            tokens[static_cast<Byte>(character)] = static_cast<std::uint8_t>(token);
    };
    begin("n", Token::Null);
    begin("tf", Token::Boolean);
    begin("-0123456789", Token::Number);
    begin("\"", Token::String);
    begin("[", Token::Array);
    begin("{", Token::Object);
    return tokens;
}();

struct Escape {
    char32_t value;
    std::size_t length; // of the escape itself, backslash included
};

std::optional<char32_t> codeUnit(std::string_view escape)
{
    if (!escape.starts_with("\\u") || escape.size() < 6)
        return std::nullopt;
    std::uint16_t unit = 0;
    const char* const end = escape.data() + 6;
    // Fewer than four hexadecimal digits stop the parse early, so its end has to be checked and
    // not only its success.
    if (std::from_chars(escape.data() + 2, end, unit, 16).ptr != end)
        return std::nullopt;
    return unit;
}

// The escape that `text` begins with; none when there is no such escape.
std::optional<Escape> firstEscape(std::string_view text)
{
    if (text.size() < 2)
        return std::nullopt;
    switch (text[1]) {
    case '"':
    case '\\':
    case '/': return Escape{static_cast<Byte>(text[1]), 2};
    case 'b': return Escape{'\b', 2};
    case 'f': return Escape{'\f', 2};
    case 'n': return Escape{'\n', 2};
    case 'r': return Escape{'\r', 2};
    case 't': return Escape{'\t', 2};
    default: break;
    }
    const auto first = codeUnit(text);
    if (!first)
        return std::nullopt;
    // Outside this range a unit is a character by itself. Inside it, a first half must be followed
    // at once by a second half, or the escape is refused.
    if (*first < 0xd800 || *first > 0xdfff)
        return Escape{*first, 6};
    const auto second = codeUnit(text.substr(6));
    if (*first > 0xdbff || !second || *second < 0xdc00 || *second > 0xdfff)
        return std::nullopt;
    return Escape{0x10000 + ((*first - 0xd800) << 10) + (*second - 0xdc00), 12};
}

// Only for text that `quoted` has accepted, into room for its unescaped size. An unknown escape
// would never be passed, and the loop would not end.
void unescape(std::string_view text, char* to)
{
    while (!text.empty()) {
        const std::size_t plain = std::min(text.find('\\'), text.size());
        to = std::ranges::copy(text.substr(0, plain), to).out;
        text.remove_prefix(plain);
        if (const auto escape = firstEscape(text)) {
            to += writeUtf8(escape->value, to);
            text.remove_prefix(escape->length);
        }
    }
}

// The library calls 1e400 and 1e-400 both out of range. The place of the first digit that counts tells them apart.
bool isBelowOne(std::string_view number)
{
    const std::size_t e = std::min(number.find_first_of("eE"), number.size());
    const std::string_view digits = number.substr(0, e);
    int exponent = 0;
    if (e != number.size()) {
        const char* from = number.data() + e + 1;
        // `from_chars` takes no plus sign, so it is skipped. An exponent too large even for an int
        // is decided by its sign alone.
        if (std::from_chars(from + (*from == '+'), number.end(), exponent).ec != std::errc())
            return *from == '-';
    }
    const auto point = static_cast<std::ptrdiff_t>(std::min(digits.find('.'), digits.size()));
    // For 1e-400 this is -400 + 1 - 0 = -399, below one; for 1e400 it is 401.
    return exponent + point - static_cast<std::ptrdiff_t>(digits.find_first_of("123456789")) < 0;
}

} // namespace

// A string as it stands between its quotation marks, and its length once unescaped.
struct Reader::Quoted {
    std::string_view text;
    std::size_t size;
};

Reader::Reader(std::string_view text, Arena& arena, const Limits& limits)
    : begin_(text.data()), next_(begin_), end_(begin_ + text.size()), arena_(arena), limits_(limits)
{
    // Whatever the caller allows, this cap holds, because `skipValue` calls itself once per level.
    limits_.nesting = std::min(limits_.nesting, deepestNesting);
}

void Reader::skipSpace()
{
    // Most often there is none.
    while (next_ != end_ && static_cast<Byte>(*next_) <= ' ' &&
           (*next_ == ' ' || *next_ == '\n' || *next_ == '\r' || *next_ == '\t'))
        ++next_;
}

Error Reader::malformed() const
{
    return next_ == end_ ? Error::UnexpectedEndOfInput : Error::SyntaxError;
}

Result<Token> Reader::peek()
{
    skipSpace();
    if (next_ == end_)
        return Error::UnexpectedEndOfInput;
    // The first character is all that is looked at: `trap` passes as a Boolean here and fails in
    // `word`.
    const std::uint8_t token = tokenBegunBy[static_cast<Byte>(*next_)];
    if (token == noToken)
        return Error::SyntaxError;
    return static_cast<Token>(token);
}

Outcome Reader::open(Token token)
{
    if (TRY(peek()) != token)
        return Error::UnexpectedToken;
    if (depth_ == limits_.nesting)
        return Error::NestingLimit;
    ++next_;
    ++depth_;
    opened_ = true;
    return {};
}

// Whether another entry follows in what is open, behind the comma that has to come first.
Result<bool> Reader::another(char closing)
{
    skipSpace();
    if (next_ == end_)
        return Error::UnexpectedEndOfInput;
    // One flag is enough for all levels. It is set by opening and cleared by the first question,
    // so when an inner list closes, the outer one already expects a comma.
    const bool first = std::exchange(opened_, false);
    if (*next_ == closing) {
        ++next_;
        --depth_;
        return false;
    }
    if (!first && *next_ != ',')
        return Error::SyntaxError;
    // In `[1,]` the comma promises another entry, and reading that entry then fails at the
    // bracket. `[,1]` fails likewise, since no comma is taken before the first entry.
    next_ += !first;
    return true;
}

Outcome Reader::beginObject()
{
    return open(Token::Object);
}

Result<std::optional<std::string_view>> Reader::nextName()
{
    if (!TRY(another('}')))
        return std::nullopt;
    // The caller must take or skip the value before asking for the next name. Names that come
    // twice are given twice.
    const std::string_view name = TRY(string());
    TRY(colon());
    return name;
}

Outcome Reader::colon()
{
    skipSpace();
    if (next_ == end_ || *next_ != ':')
        return malformed();
    ++next_;
    return {};
}

Outcome Reader::beginArray()
{
    return open(Token::Array);
}

Result<bool> Reader::nextElement()
{
    return another(']');
}

Outcome Reader::word(std::string_view word)
{
    const std::string_view rest(next_, end_);
    // `tru` at the end of the text is merely cut short, while `trap` is wrong.
    if (!rest.starts_with(word))
        return word.starts_with(rest) ? Error::UnexpectedEndOfInput : Error::SyntaxError;
    next_ += word.size();
    return {};
}

Result<bool> Reader::takeNull()
{
    // Any other value stays where it is, so the caller can go on to read it.
    if (TRY(peek()) != Token::Null)
        return false;
    TRY(word("null"));
    return true;
}

Result<bool> Reader::boolean()
{
    if (TRY(peek()) != Token::Boolean)
        return Error::UnexpectedToken;
    const bool value = *next_ == 't';
    TRY(word(value ? "true" : "false"));
    return value;
}

// At least one digit.
bool Reader::digits()
{
    const char* const start = next_;
    while (next_ != end_ && *next_ >= '0' && *next_ <= '9')
        ++next_;
    return next_ != start;
}

Result<Number> Reader::number()
{
    if (TRY(peek()) != Token::Number)
        return Error::UnexpectedToken;
    const char* const start = next_;
    const auto take = [this](auto... characters) {
        const bool is = next_ != end_ && ((*next_ == characters) || ...);
        next_ += is;
        return is;
    };

    take('-');
    // A leading zero stands alone: of `012` only the `0` is taken, and the rest is an error for
    // whoever reads on.
    if (!take('0') && !digits())
        return malformed();
    const bool fraction = take('.');
    if (fraction && !digits())
        return malformed();
    const bool exponent = take('e', 'E');
    if (exponent) {
        take('+', '-');
        if (!digits())
            return malformed();
    }

    const std::string_view text(start, next_);
    if (text.size() > limits_.value)
        return Error::ValueTooLong;
    // True for whole numbers written plainly, such as 10, but not for 1.0 or 1e2. `-0` is excepted
    // because an integer can't keep its sign.
    return Number{text, !fraction && !exponent && text != "-0"};
}

Result<Reader::Quoted> Reader::quoted()
{
    if (TRY(peek()) != Token::String)
        return Error::UnexpectedToken;
    const char* const start = ++next_;
    std::uint64_t seen = 0;
    std::size_t saved = 0;
    // Stops that are not backslashes end the loop, and of those only the closing quotation mark is
    // accepted below.
    while ((next_ = findSpecial(next_, end_, seen)) != end_ && *next_ == '\\') {
        const auto escape = firstEscape({next_, end_});
        if (!escape)
            return Error::SyntaxError;
        char unused[4];
        saved += escape->length - writeUtf8(escape->value, unused);
        next_ += escape->length;
    }
    if (next_ == end_ || *next_ != '"')
        return malformed();

    const std::string_view text(start, next_++);
    // Pure ASCII is valid UTF-8 already, so the slower check runs only when a high bit was seen.
    if ((seen & highBits) != 0 && !isUtf8(text))
        return Error::SyntaxError;
    // The limit is for the string as the caller gets it, not for its longer escaped form.
    if (text.size() - saved > limits_.value)
        return Error::ValueTooLong;
    return Quoted{text, text.size() - saved};
}

Result<std::string_view> Reader::string()
{
    const Quoted quoted = TRY(this->quoted());
    // Every escape is longer than its character, so equal sizes mean that there is none and the
    // text can be used as it stands.
    if (quoted.size == quoted.text.size())
        return quoted.text;
    char* const place = arena_.tryArray<char>(quoted.size);
    if (!place)
        return Error::OutOfMemory;
    unescape(quoted.text, place);
    return std::string_view(place, quoted.size);
}

Outcome Reader::skipValue()
{
    // Checks the syntax as strictly as reading does but takes nothing from the arena. That is why
    // names go through `quoted` here and not through `nextName`, which would unescape them.
    switch (TRY(peek())) {
    case Token::Null: return word("null");
    case Token::Boolean: return word(*next_ == 't' ? "true" : "false");
    case Token::Number: TRY(number()); return {};
    case Token::String: TRY(quoted()); return {};
    case Token::Array:
        TRY(beginArray());
        while (TRY(nextElement()))
            TRY(skipValue());
        return {};
    case Token::Object:
        TRY(beginObject());
        while (TRY(another('}'))) {
            TRY(quoted());
            TRY(colon());
            TRY(skipValue());
        }
        return {};
    }
    return Error::SyntaxError;
}

Result<std::string_view> Reader::skip()
{
    TRY(peek()); // goes past white space
    const char* const start = next_;
    TRY(skipValue());
    return std::string_view(start, next_);
}

Outcome Reader::finish(Error somethingLeft)
{
    skipSpace();
    if (next_ != end_)
        return somethingLeft;
    return {};
}

std::optional<double> toDouble(std::string_view number)
{
    double value = 0;
    const auto [end, error] = std::from_chars(number.begin(), number.end(), value);
    // Too small a number becomes a zero with its sign, so -1e-400 gives -0.0; too large a one
    // gives nothing.
    if (error == std::errc::result_out_of_range && isBelowOne(number))
        return number.starts_with('-') ? -0.0 : 0.0;
    if (error != std::errc() || end != number.end())
        return std::nullopt;
    return value;
}

} // namespace korvo::json
