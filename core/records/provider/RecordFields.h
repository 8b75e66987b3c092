#pragma once

#include "core/records/provider/ProviderRecord.h"

// Values of a record line on their way into the record: how each kind of member is judged. All refuse with
// `InvalidRecord`, but for the notice, which has errors of its own.
namespace korvo::core {

// A top-level member as it was found. A member that is absent looks like one that is null.
struct RecordField {
    json::Token token = json::Token::Null;
    std::string_view text; // a string unescaped, everything else as it stands

    bool isPresent() const { return token != json::Token::Null; }
};

// Digits behind an optional minus sign, in range. 12.0 and 1e3 are no integers here, -0 is 0.
template <std::integral Number>
Result<Number> wholeNumber(std::string_view text)
{
    Number number = 0;
    if (text == "-0")
        return number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size())
        return Error::InvalidRecord;
    return number;
}

template <std::integral Number>
Result<Number> readWhole(const RecordField& field)
{
    if (field.token != json::Token::Number)
        return Error::InvalidRecord;
    return wholeNumber<Number>(field.text);
}

template <NamedEnumeration Word>
Result<Word> readWord(const RecordField& field)
{
    const auto word = valueNamed<Word>(field.text);
    if (field.token != json::Token::String || !word)
        return Error::InvalidRecord;
    return *word;
}

Result<bool> readFlag(const RecordField& field);
Result<std::string_view> readText(const RecordField& field);

// No zero byte, and at most so many bytes.
template <std::size_t most>
Result<std::string_view> readShortText(const RecordField& field)
{
    const std::string_view text = TRY(readText(field));
    if (text.size() > most || text.contains('\0'))
        return Error::InvalidRecord;
    return text;
}

// An identifier: the same with 1 to 256 bytes.
Result<std::string_view> readId(const RecordField& field);

Result<TokenUsage> readTokenUsage(const json::Value& entry, Arena& arena);
Result<std::span<const TokenUsage>> readTokenModels(const json::Value& list, Arena& arena);
Result<std::span<const TruncatedValue>> readTruncatedValues(const json::Value& list, Arena& arena);
Result<ProviderNotice> readNotice(const json::Value& notice, Arena& arena);

} // namespace korvo::core
