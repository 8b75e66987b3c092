/*
 * Reads JSON text into typed values, as far as that works without knowing the type, which comes in
 * as tables and reader functions. readWhole sets up the Reader and the fault and calls the
 * function for the outermost value; for an object this leads to readObject, which looks up names
 * and hands the values on through readMemberAt. Integers pass through wholeFrom, which yields sign
 * and magnitude, before their range is checked. An error returns along the same path, and the
 * first readObject it reaches notes the member.
 */
#include "base/JsonRecord.h"

#include "base/Text.h"

#include <charconv>
#include <cmath>

namespace korvo::json {

namespace {

// Sign and magnitude stay apart because no 64-bit type holds both 18446744073709551615 and
// -9223372036854775808; the range is checked once the target is known.
struct Whole {
    std::uint64_t magnitude;
    bool negative;
};

// Digits behind an optional minus sign; an underscore may stand between two of them.
Result<Whole> wholeFromDigits(std::string_view text)
{
    Whole number{0, text.starts_with('-')};
    text.remove_prefix(number.negative);
    bool digitBefore = false;
    for (const char character : text) {
        // In "1__2" the second underscore has no digit before it, so it falls through to the digit
        // test and is refused.
        const bool gap = character == '_' && digitBefore;
        digitBefore = !gap;
        if (gap)
            continue;
        if (character < '0' || character > '9')
            return Error::InvalidCharacter;
        const auto digit = static_cast<std::uint64_t>(character - '0');
        // For 18446744073709551616 the multiplication still fits, giving 18446744073709551610;
        // adding the 6 overflows.
        if (__builtin_mul_overflow(number.magnitude, 10, &number.magnitude) ||
            __builtin_add_overflow(number.magnitude, digit, &number.magnitude))
            return Error::Overflow;
    }
    // False after an empty text, a lone minus sign or a trailing underscore.
    if (!digitBefore)
        return Error::InvalidCharacter;
    return number;
}

Result<double> realFrom(std::string_view text, Arena& arena)
{
    // Text out of a string needn't be a number, so a second Reader checks it, and the number has
    // to fill it: "1.2.3" and " 1.0" don't pass.
    const auto number = Reader(text, arena).number();
    if (!number || number->text.size() != text.size())
        return Error::InvalidCharacter;
    const auto real = toDouble(text);
    if (!real)
        return Error::Overflow;
    return *real;
}

Result<Whole> wholeFromReal(double real)
{
    // 2^64, which a double holds exactly. The test has to precede the cast below, which is
    // undefined for such values; 18446744073709551615.0 fails it too, as its nearest double is
    // 2^64.
    constexpr double beyond64Bits = 18446744073709551616.0;
    if (std::abs(real) >= beyond64Bits)
        return Error::Overflow;
    if (std::trunc(real) != real)
        return Error::InvalidNumber;
    return Whole{static_cast<std::uint64_t>(std::abs(real)), real < 0};
}

// A number as it is written, or a string where numbers may come as one; that can spell anything.
Result<std::string_view> spelledNumber(const Input& input)
{
    if (has(input.accept, Accept::NumbersAsText) && TRY(input.reader.peek()) == Token::String)
        return input.reader.string();
    return TRY(input.reader.number()).text;
}

Result<Whole> wholeFrom(const Input& input)
{
    const std::string_view text = TRY(spelledNumber(input));
    // Plain digits avoid the detour through a double, which would turn 9007199254740993 into
    // 9007199254740992.
    if (text.find_first_of(".eE") == text.npos)
        return wholeFromDigits(text);
    return wholeFromReal(TRY(realFrom(text, input.reader.arena())));
}

} // namespace

Outcome readJson(const Input& input, bool& into)
{
    into = TRY(input.reader.boolean());
    return {};
}

Outcome readJson(const Input& input, double& into)
{
    into = TRY(realFrom(TRY(spelledNumber(input)), input.reader.arena()));
    return {};
}

Outcome readJson(const Input& input, std::string_view& into)
{
    // The input goes on whole, so that its atMost reaches the list's reader; the length check
    // below is for strings.
    if (has(input.accept, Accept::BytesAsText) && TRY(input.reader.peek()) == Token::Array) {
        Bytes bytes;
        TRY(readJson(input, bytes));
        into = asText(bytes);
        return {};
    }
    into = TRY(input.reader.string());
    if (into.size() > input.atMost)
        return Error::ValueTooLong;
    return {};
}

Outcome readJson(const Input& input, Raw& into)
{
    into.text = TRY(input.reader.skip());
    return {};
}

Outcome readJson(const Input& input, Value& into)
{
    // skip moves the reader behind the value before the tree is built, so a failure in parse is
    // reported with that position.
    into = TRY(parse(TRY(input.reader.skip()), input.reader.arena()));
    return {};
}

void writeJson(Writer& writer, const Raw& raw)
{
    writer.raw(raw.text);
}

namespace detail {

namespace {

// Keeps the innermost member's name, since the failure passes through the outer ones too.
Error failedAt(const Input& input, std::string_view member, Error error)
{
    // Tests data, not size, so that an empty name counts as a name already noted.
    if (input.fault && !input.fault->member.data())
        input.fault->member = member;
    return error;
}

Outcome readMemberAt(const Input& input, const RecordShape& shape, std::size_t place, void* record)
{
    const MemberRules& rules = shape.rules[place];
    // Refusals are applied last and win over what the caller or the member itself accepts.
    const Accept accept = without(input.accept | rules.accepting, rules.refusing);
    // takeNull consumes the null, so it has to be tested last. The member then keeps its value:
    // "version":null leaves a default of 1.
    if (!rules.required && has(accept, Accept::NullAsAbsent) && TRY(input.reader.takeNull()))
        return {};
    return shape.readers[place]({input.reader, input.fault, accept, rules.atMost}, record);
}

} // namespace

Outcome readObject(const Input& input, const RecordShape& shape, void* record)
{
    MemberSet seen;
    TRY(input.reader.beginObject());
    while (const auto name = TRY(input.reader.nextName())) {
        const std::size_t place = shape.names.find(*name);
        if (place == NameIndex::none) {
            if (!has(input.accept, Accept::UnknownMembers))
                return failedAt(input, *name, Error::UnknownField);
            TRY(input.reader.skip());
            continue;
        }
        // Tested before the value is read, so the first value stays and a repeated "inode":null is
        // a duplicate, not a wrong kind.
        if (seen.has(place))
            return failedAt(input, *name, Error::DuplicateField);
        seen.add(place);
        if (const Outcome outcome = readMemberAt(input, shape, place, record); !outcome)
            return failedAt(input, shape.names.names[place], outcome.error());
    }
    // Known only once the object is closed; of several missing members the first in the table is
    // named.
    if (const std::size_t missing = shape.required.firstNotIn(seen); missing != NameIndex::none)
        return failedAt(input, shape.names.names[missing], Error::MissingField);
    return {};
}

Outcome readWhole(std::string_view text, Arena& arena, const ReadOptions& options, ReadValue read, void* into)
{
    Fault unused;
    Fault& fault = options.fault ? *options.fault : unused;
    // A name left from an earlier reading would keep failedAt from noting the new one.
    fault = {};
    if (text.size() > options.limits.bytes)
        return Error::ValueTooLong;
    Reader reader(text, arena, options.limits);
    const auto readAll = [&]() -> Outcome {
        try {
            TRY(read({reader, &fault, options.accept}, into));
            return reader.finish(options.somethingLeft);
        } catch (const std::bad_alloc&) { // from a container in the record
            return Error::OutOfMemory;
        }
    };
    const Outcome outcome = readAll();
    // Taken here because every way out of readAll, the caught exception included, passes this
    // line.
    fault.position = reader.position();
    return outcome;
}

Outcome readUnsigned(const Input& input, std::uint64_t most, std::uint64_t& into)
{
    const Whole number = TRY(wholeFrom(input));
    // A negative number may only be zero: -0 reads as 0, -1 overflows.
    if (number.magnitude > (number.negative ? 0 : most))
        return Error::Overflow;
    into = number.magnitude;
    return {};
}

Outcome readSigned(const Input& input, std::int64_t least, std::int64_t most, std::int64_t& into)
{
    const Whole number = TRY(wholeFrom(input));
    // Negating after the cast avoids signed overflow: -128 gives 128, and the least 64-bit integer
    // gives 2^63.
    if (number.magnitude > (number.negative ? -static_cast<std::uint64_t>(least) : static_cast<std::uint64_t>(most)))
        return Error::Overflow;
    into = static_cast<std::int64_t>(number.negative ? -number.magnitude : number.magnitude);
    return {};
}

Result<std::optional<std::int64_t>> readEnumeration(const Input& input, const EnumerationTable& table)
{
    const bool numbers = has(input.accept, Accept::EnumerationNumbers);
    const bool isNumber = numbers && TRY(input.reader.peek()) == Token::Number;
    const std::string_view text = isNumber ? TRY(input.reader.number()).text : TRY(input.reader.string());
    // Names go first, so a name made of digits would win over the number.
    if (const auto named = table.numberNamed(text))
        return named;
    std::int64_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    // from_chars stops at the point of "1.0", leaving text over, and would read "-0" as 0, hence
    // the separate test.
    if (numbers && error == std::errc() && end == text.end() && text != "-0" && table.has(number))
        return number;
    // Covers strings alone; a bare number outside the table stays an error. The empty result tells
    // the caller that no value was found.
    if (has(input.accept, Accept::UnknownWords) && !isNumber)
        return std::optional<std::int64_t>();
    return Error::InvalidEnumTag;
}

Outcome readFixedText(const Input& input, std::span<char> into)
{
    std::string_view text;
    TRY(readJson(input, text));
    // Compared before copying, so a mismatch leaves the target untouched.
    if (text.size() != into.size())
        return Error::LengthMismatch;
    std::ranges::copy(text, into.begin());
    return {};
}

Outcome readHexText(const Input& input, MutableBytes into)
{
    return readHex(TRY(input.reader.string()), into);
}

void writeHexText(Writer& writer, Bytes bytes)
{
    writer.value(hexText(bytes));
}

} // namespace detail

} // namespace korvo::json
