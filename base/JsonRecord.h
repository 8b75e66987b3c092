#pragma once

#include "base/JsonValue.h"
#include "base/JsonWriter.h"
#include "base/Record.h"

#include <memory>
#include <vector>

// Reading JSON straight into a type, and writing it, after the table of its members (base/Record.h).
//
//     const auto rename = TRY(json::read<Rename>(text, arena));
//     const std::string reply = TRY(json::toText(rename));
//
// | type                                      | in JSON                                                              |
// |-------------------------------------------|----------------------------------------------------------------------|
// | bool, integers, double                    | as themselves; an integer may be written 2.0 or 1.2e2                |
// | std::string_view, (pmr::)string           | string; the view points into the text read, or into the arena        |
// | std::array<char, n>                       | string of exactly n bytes                                            |
// | std::array<Byte, n>, Identifier           | string of lower-case hexadecimal digits                              |
// | enumeration with names                    | its name                                                             |
// | std::optional                             | as what it holds; null and absence are the same                      |
// | std::span<const T>, (pmr::)vector         | array; the span's entries lie in the arena                           |
// | type with a member table                  | object                                                               |
// | json::Value, json::Raw                    | anything, as a tree or as its unchanged text                         |
//
// A type that fits none of these brings its own pair, found beside it:
//
//     Outcome readJson(const json::Input& input, Shape& into);
//     void writeJson(json::Writer& writer, const Shape& shape);
//
// The first fault ends the reading: `UnexpectedToken` (another kind of value), `UnknownField`, `DuplicateField`,
// `MissingField`, `InvalidNumber` (not whole), `Overflow`, `InvalidCharacter` (in a number given as text),
// `InvalidEnumTag`, `LengthMismatch`, `ValueTooLong`, `OutOfMemory`, or what json::Reader finds malformed.
namespace korvo::json {

// A value that is carried, not understood: well-formed, and written back byte for byte.
struct Raw {
    std::string_view text = "null";
};

// Where a reading failed.
struct Fault {
    std::string_view member; // the innermost one concerned; without data when the fault lies in no member
    std::size_t position = 0;
};

struct ReadOptions {
    Accept accept = Accept::EnumerationNumbers;
    Limits limits = {};
    Error somethingLeft = Error::SyntaxError; // what text after the value is called
    Fault* fault = nullptr;                   // filled when the reading fails
};

// The whole text as one `Type`. Views in it live as long as the text and the arena.
template <class Type>
Result<Type> read(std::string_view text, Arena& arena, const ReadOptions& options = {});

// The same into a value that exists. After a failure it holds what was read until then, so that a refusal can still
// name the request that it answers.
template <class Type>
Outcome readInto(Type& into, std::string_view text, Arena& arena, const ReadOptions& options = {});

template <class Type>
Result<std::string> toText(const Type& value, const WriteOptions& options = {});

// A record's members without the braces, into an object that holds more than them.
template <RecordType Type>
void writeMembers(Writer& writer, const Type& record);

// What a value's reader is given: where to read, and what holds there.
struct Input {
    Reader& reader;
    Fault* fault;
    Accept accept;
    std::size_t atMost = unlimited; // bytes of a text, entries of a list

    Input entry() const { return {reader, fault, accept}; }
};

Outcome readJson(const Input& input, bool& into);
Outcome readJson(const Input& input, double& into);
Outcome readJson(const Input& input, std::string_view& into);
Outcome readJson(const Input& input, Raw& into);
Outcome readJson(const Input& input, Value& into);
void writeJson(Writer& writer, const Raw& raw);

} // namespace korvo::json

namespace korvo {

// The text of a value of any of these types, in the arena, or `ResponseTooLarge` when it has more than `limit` bytes.
template <class Type>
Result<std::string_view> stringifyJsonLimited(Arena& arena, const Type& value, json::WriteOptions options,
                                              std::size_t limit)
{
    options.limit = limit;
    json::Writer writer(arena, options);
    writer.value(value);
    return writer.finish();
}

} // namespace korvo

#include "base/JsonRecordTypes.h"
