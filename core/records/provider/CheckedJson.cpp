/*
 * Walks through a value recursively and cuts its text out of the input between the reader's
 * positions before and after. The open objects share one stack of names: each object pushes its
 * own and drops them at its end.
 */
#include "core/records/provider/CheckedJson.h"

#include <algorithm>

namespace korvo::core {
namespace {

bool hasRepeats(std::span<std::string_view> names)
{
    constexpr std::size_t few = 12;
    if (names.size() > few) {
        // From 13 names on, sorting brings equal ones side by side. It reorders the caller's span,
        // so that order must not matter afterwards.
        std::ranges::sort(names);
        return std::ranges::adjacent_find(names) != names.end();
    }
    for (auto name = names.begin(); name != names.end(); ++name)
        if (std::find(name + 1, names.end(), *name) != names.end())
            return true;
    return false;
}

} // namespace

Result<std::string_view> CheckedJson::value(json::Reader& reader, std::string_view text)
{
    TRY(reader.peek()); // stands at the value now, past the blanks
    const std::size_t begin = reader.position();
    TRY(take(reader));
    return text.substr(begin, reader.position() - begin);
}

Outcome CheckedJson::take(json::Reader& reader)
{
    switch (TRY(reader.peek())) {
    case json::Token::Object: return takeObject(reader);
    case json::Token::Array:
        TRY(reader.beginArray());
        while (TRY(reader.nextElement()))
            TRY(take(reader));
        return {};
    default: TRY(reader.skip()); return {};
    }
}

Outcome CheckedJson::takeObject(json::Reader& reader)
{
    const std::size_t outer = names_.size();
    TRY(reader.beginObject());
    while (const auto name = TRY(reader.nextName())) {
        names_.push_back(*name);
        TRY(take(reader));
    }
    // Inner objects have dropped their names by now, so only this object's own are compared:
    // {"a":{"a":1}} passes.
    if (hasRepeats(std::span(names_).subspan(outer)))
        return Error::DuplicateField;
    names_.resize(outer);
    return {};
}

} // namespace korvo::core
