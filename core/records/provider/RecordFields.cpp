/*
 * Checks and converts single fields of a record for strict reading. Simple fields are judged by
 * their token, while nested ones arrive as parsed values: there the reader first refuses members
 * that the type's table does not name, then fetches each known one and checks its range. The first
 * failure ends the reading, and no partly filled value is returned. Notices report errors of their
 * own that tell missing, malformed and unknown apart; the rest answer mostly with InvalidRecord.
 * Texts in the results are views, and lists are laid out in the caller's arena.
 */
#include "core/records/provider/RecordFields.h"

#include "base/Text.h"

#include <algorithm>
#include <chrono>

namespace korvo::core {
namespace {

constexpr std::size_t mostTokenModels = 64;

// Looks only for names too many. An empty object passes, so the callers have to find out for
// themselves what is missing.
template <class Type>
Outcome refuseOtherMembers(const json::Value& object, Error error)
{
    const auto isKnown = [](const json::Member& member) {
        return memberNames<Type>.index().find(member.name) != NameIndex::none;
    };
    if (!object.isObject() || !std::ranges::all_of(object.members(), isKnown))
        return error;
    return {};
}

// Takes a null pointer, as find gives for a missing member, and refuses it like a wrong type.
// Callers with an optional member have to test for it first.
template <std::integral Number>
Result<Number> wholeMember(const json::Value* member)
{
    if (!member || !member->isNumber())
        return Error::InvalidRecord;
    return wholeNumber<Number>(member->raw());
}

// Only a missing member counts as 0; a null that is written out is refused, since it is not a
// number.
Result<std::uint64_t> countOrZero(const json::Value* member)
{
    return member ? wholeMember<std::uint64_t>(member) : Result<std::uint64_t>(0);
}

// A name as providers give it: one line of text.
Result<std::string_view> printable(const json::Value* member, std::size_t least)
{
    // `least` is 0 where an empty text will do and 1 where it will not. Sizes are in bytes, not
    // characters.
    const auto text = member ? member->string() : std::nullopt;
    // The cast matters where char is signed: the bytes of UTF-8 text beyond ASCII would be
    // negative there, and so pass for control characters.
    const auto isControl = [](char character) { return static_cast<Byte>(character) < 32 || character == 127; };
    if (!text || text->size() < least || text->size() > 256 || std::ranges::any_of(*text, isControl))
        return Error::InvalidRecord;
    return *text;
}

// Checks the form first and then the calendar: "2024-02-29" passes, but "2026-02-29" does not, as
// 2026 is no leap year.
bool isCalendarDay(std::string_view text)
{
    if (text.size() != 10 || text[4] != '-' || text[7] != '-')
        return false;
    const auto digits = [&](std::size_t from, std::size_t count) {
        const std::string_view part = text.substr(from, count);
        // Testing the digits first keeps signs and blanks out, whatever the number parser would
        // make of them.
        return std::ranges::all_of(part, [](char digit) { return digit >= '0' && digit <= '9'; })
                   ? wholeNumber<unsigned>(part)
                   : Result<unsigned>(Error::InvalidRecord);
    };
    const auto year = digits(0, 4), month = digits(5, 2), day = digits(8, 2);
    return year && month && day &&
           std::chrono::year_month_day(std::chrono::year(static_cast<int>(*year)), std::chrono::month(*month),
                                       std::chrono::day(*day))
               .ok();
}

Result<TokenCounts> readCounts(const json::Value& counts)
{
    TRY(refuseOtherMembers<TokenCounts>(counts, Error::InvalidRecord));
    TokenCounts read;
    read.input = TRY(countOrZero(counts.find("input")));
    read.output = TRY(countOrZero(counts.find("output")));
    read.cacheRead = TRY(countOrZero(counts.find("cache_read")));
    read.cacheWrite = TRY(countOrZero(counts.find("cache_write")));
    read.total = TRY(countOrZero(counts.find("total")));
    // Unlike the other counts this one may be null, which means the same as leaving it out: not
    // told, rather than 0.
    if (const json::Value* reasoning = counts.find("reasoning"); reasoning && !reasoning->isNull())
        read.reasoning = TRY(wholeMember<std::uint64_t>(reasoning));
    return read;
}

Result<TruncatedValue> readTruncatedValue(const json::Value& entry, Arena&)
{
    TRY(refuseOtherMembers<TruncatedValue>(entry, Error::InvalidRecord));
    TruncatedValue value;
    value.start = TRY(wholeMember<std::uint64_t>(entry.find("start")));
    value.end = TRY(wholeMember<std::uint64_t>(entry.find("end")));
    value.decodedBytes = TRY(wholeMember<std::uint64_t>(entry.find("decoded_bytes")));
    value.keptBytes = TRY(wholeMember<std::uint64_t>(entry.find("kept_bytes")));
    if (const json::Value* field = entry.find("field"); field && !field->isNull()) {
        value.field = field->string();
        // A field that is there but is no text leaves the optional empty, which would look like a
        // missing one without this test.
        if (!value.field)
            return Error::InvalidRecord;
    }
    if (const json::Value* bytes = entry.find("wire_bytes"); bytes && !bytes->isNull())
        value.wireBytes = TRY(wholeMember<std::uint64_t>(bytes));
    // Start 1 and end 2 with 3 of 3 bytes kept passes; start 2 and end 2 does not.
    if (value.start >= value.end || value.keptBytes > value.decodedBytes)
        return Error::InvalidRecord;
    return value;
}

template <class Entry>
Result<std::span<const Entry>> readList(const json::Value& list, Arena& arena,
                                        Result<Entry> (*read)(const json::Value&, Arena&))
{
    if (!list.isArray())
        return Error::InvalidRecord;
    const std::span<const json::Value> elements = list.elements();
    // Gives bare storage, so each entry is constructed in place below. If one of them fails, the
    // list is given up and the earlier entries simply stay in the arena.
    Entry* const entries = arena.tryArray<Entry>(elements.size());
    if (!entries)
        return Error::OutOfMemory;
    for (std::size_t i = 0; i < elements.size(); ++i)
        std::construct_at(entries + i, TRY(read(elements[i], arena)));
    return std::span<const Entry>(entries, elements.size());
}

// Tells three failures apart: no member, a member that is no text, and a text that names no value
// of the enumeration.
template <NamedEnumeration Word>
Result<Word> noticeWord(const json::Value* member)
{
    if (!member)
        return Error::MissingProviderField;
    const auto text = member->string();
    if (!text)
        return Error::InvalidProviderField;
    const auto word = valueNamed<Word>(*text);
    if (!word)
        return Error::UnsupportedProviderVariant;
    return *word;
}

template <std::integral Number>
Result<std::optional<Number>> noticeTime(const json::Value* member, std::int64_t most)
{
    if (!member || member->isNull())
        return std::nullopt;
    // Read in 64 bits and compared before it is narrowed. A delay of 4294967296 would become 0 in
    // 32 bits, but is refused here instead.
    const auto number = wholeMember<std::int64_t>(member);
    if (!number || *number < 0 || *number > most)
        return Error::InvalidProviderField;
    return static_cast<Number>(*number);
}

} // namespace

Result<bool> readFlag(const RecordField& field)
{
    if (field.token != json::Token::Boolean)
        return Error::InvalidRecord;
    // The token is known to be a boolean, so whatever is not "true" is false.
    return field.text == "true";
}

Result<std::string_view> readText(const RecordField& field)
{
    if (field.token != json::Token::String)
        return Error::InvalidRecord;
    return field.text;
}

Result<std::string_view> readId(const RecordField& field)
{
    const std::string_view id = TRY(readShortText<256>(field));
    if (id.empty())
        return Error::InvalidRecord;
    return id;
}

Result<TokenUsage> readTokenUsage(const json::Value& entry, Arena&)
{
    TRY(refuseOtherMembers<TokenUsage>(entry, Error::InvalidRecord));
    const json::Value* const counts = entry.find("counts");
    if (!counts)
        return Error::InvalidRecord;
    TokenUsage usage;
    usage.counts = TRY(readCounts(*counts));
    // A model may be left out or empty, but a null is refused, because only a missing member skips
    // the check.
    if (const json::Value* model = entry.find("model"))
        usage.model = TRY(printable(model, 0));
    if (const json::Value* day = entry.find("day")) {
        const auto text = day->string();
        // An empty day is let through as it is; the calendar is asked only about the others.
        if (!text || (!text->empty() && !isCalendarDay(*text)))
            return Error::InvalidRecord;
        usage.day = *text;
    }
    usage.nativeSession = TRY(printable(entry.find("native_session"), 1));
    usage.nativeId = TRY(printable(entry.find("native_id"), 1));
    // Read as text first, so a basis given as a number is refused, unlike in lenient reading with
    // enumeration numbers allowed.
    const auto basis = valueNamed<CostBasis>(TRY(printable(entry.find("basis"), 1)));
    if (!basis)
        return Error::InvalidRecord;
    usage.basis = *basis;
    return usage;
}

Result<std::span<const TokenUsage>> readTokenModels(const json::Value& list, Arena& arena)
{
    // Checked before the arena gives any room: 64 entries pass, 65 are refused.
    if (list.elements().size() > mostTokenModels)
        return Error::InvalidRecord;
    return readList(list, arena, readTokenUsage);
}

Result<std::span<const TruncatedValue>> readTruncatedValues(const json::Value& list, Arena& arena)
{
    return readList(list, arena, readTruncatedValue);
}

Result<ProviderNotice> readNotice(const json::Value& notice, Arena&)
{
    // The largest count of seconds whose milliseconds still fit.
    constexpr std::int64_t lastSecond = std::numeric_limits<std::int64_t>::max() / 1000;
    TRY(refuseOtherMembers<ProviderNotice>(notice, Error::InvalidProviderField));
    ProviderNotice read;
    read.reason = TRY(noticeWord<ProviderLimitReason>(notice.find("reason")));
    // Needed here although the table calls it optional; without it the whole notice is refused.
    read.recovery = TRY(noticeWord<NoticeRecovery>(notice.find("recovery")));
    // `lastSecond` is 9223372036854775. One second more, times 1000, would exceed the largest
    // 64-bit value.
    read.resetsAt = TRY(noticeTime<std::int64_t>(notice.find("resets_at"), lastSecond));
    read.retryDelay =
        TRY(noticeTime<std::uint32_t>(notice.find("retry_delay_ms"), std::numeric_limits<std::uint32_t>::max()));
    return read;
}

} // namespace korvo::core
