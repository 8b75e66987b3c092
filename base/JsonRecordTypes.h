/*
 * Reads JSON text straight into typed C++ values and writes such values back, with overloads of
 * readJson and writeJson chosen by type. Reading starts at read or readInto, which hand readWhole
 * a plain function pointer so that the parsing loop needs no templates. A record goes to
 * readObject with a shape built at compile time, and each member's reader calls readJson again for
 * the member's own type. Lists and strings that accept a memory resource, and all spans, take
 * their memory from the reader's arena, so they must not outlive it. Writing starts at toText, and
 * records are written in the order of their member table.
 */
#pragma once

// How each type that a record's member can have is read and written; base/JsonRecord.h is the manual.
#include "base/JsonRecord.h"

#include <limits>
#include <string>

namespace korvo::json {

namespace detail {

using ReadValue = Outcome (*)(const Input& input, void* into);

// Members by their place in the table.
class MemberSet {
public:
    // The place divided by 64 picks the word and the remainder picks the bit: place 70 is bit 6 of
    // words_[1]. Nothing checks the place here, so it has to come from a table.
    constexpr void add(std::size_t place) { words_[place / 64] |= std::uint64_t{1} << place % 64; }
    constexpr bool has(std::size_t place) const { return (words_[place / 64] >> place % 64 & 1) != 0; }

    // The lowest place that is in this set and not in `other`. With places 1 and 3 here and only 1
    // there, binary 1010 without 0010 leaves 1000, whose three trailing zeros give place 3.
    constexpr std::size_t firstNotIn(const MemberSet& other) const
    {
        for (std::size_t word = 0; word < words_.size(); ++word)
            if (const std::uint64_t rest = words_[word] & ~other.words_[word])
                return word * 64 + static_cast<std::size_t>(std::countr_zero(rest));
        return NameIndex::none;
    }

private:
    std::array<std::uint64_t, NameIndex::mostNames / 64 + 1> words_{};
};

// A record type without its type, so that one loop reads them all.
struct RecordShape {
    NameIndex names;
    MemberSet required;
    // Rules and readers are both indexed by a member's place, the same number that stands for it
    // in `required`.
    std::span<const MemberRules> rules;
    std::span<const ReadValue> readers; // each takes the record
};

Outcome readObject(const Input& input, const RecordShape& shape, void* record);
Outcome readWhole(std::string_view text, Arena& arena, const ReadOptions& options, ReadValue read, void* into);
Outcome readUnsigned(const Input& input, std::uint64_t most, std::uint64_t& into);
Outcome readSigned(const Input& input, std::int64_t least, std::int64_t most, std::int64_t& into);
// The value's number; none for an unknown word that is let through.
Result<std::optional<std::int64_t>> readEnumeration(const Input& input, const EnumerationTable& table);
Outcome readFixedText(const Input& input, std::span<char> into);
Outcome readHexText(const Input& input, MutableBytes into);
void writeHexText(Writer& writer, Bytes bytes);

// Gives every type the one signature that readWhole can call. The cast checks nothing, so `into`
// must really point to a Type.
template <class Type>
Outcome readAny(const Input& input, void* into)
{
    return readJson(input, *static_cast<Type*>(into));
}

// The place is a template argument, so each member gets a function of its own and a plain array of
// pointers can stand for the whole record. `record` must point to a Type.
template <class Type, std::size_t place>
Outcome readMember(const Input& input, void* record)
{
    auto& member = static_cast<Type*>(record)->*memberTable<Type>.template at<place>().place;
    if constexpr (RecordType<std::remove_reference_t<decltype(member)>>)
        member = {}; // what it leaves out comes from its own type, not from the default of the record around it
    return readJson(input, member);
}

template <class Type, class Places = std::make_index_sequence<memberTable<Type>.size>>
struct ShapeOf;

template <class Type, std::size_t... place>
struct ShapeOf<Type, std::index_sequence<place...>> {
    static constexpr std::array<MemberRules, sizeof...(place)> rules{memberTable<Type>.template at<place>().rules...};
    static constexpr std::array<ReadValue, sizeof...(place)> readers{&readMember<Type, place>...};
    // Worked out at compile time from the rules above: of three members with the first and third
    // required, bits 0 and 2 are set.
    static constexpr MemberSet required = [] {
        MemberSet set;
        ((rules[place].required ? set.add(place) : void()), ...);
        return set;
    }();
    // Its spans point at the static arrays above, so it can be passed on by reference without any
    // of them being copied.
    static constexpr RecordShape shape{memberNames<Type>.index(), required, rules, readers};
};

// Containers that can take their memory from elsewhere take it from the arena.
template <class Container>
void useArena(Container& container, Arena& arena)
{
    // Assignment doesn't exchange a polymorphic allocator, so the container is destroyed and made
    // anew in the same place. What it held is lost, so it has to be filled afterwards. Containers
    // with the standard allocator fail this condition and stay as they are.
    if constexpr (std::is_constructible_v<typename Container::allocator_type, std::pmr::memory_resource*>) {
        std::destroy_at(&container);
        std::construct_at(&container, &arena);
    }
}

template <class Type>
concept Hexadecimal = requires(const Type& value, std::string_view text) {
    { Type::fromHex(text) } -> std::same_as<Result<Type>>;
    { value.bytes() } -> std::same_as<Bytes>;
};

// A string has an allocator as well but no emplace_back, which keeps it out of the list overloads.
template <class Type>
concept Vector = requires(Type& list) {
    typename Type::allocator_type;
    list.emplace_back();
};

} // namespace detail

template <WholeNumber Number>
Outcome readJson(const Input& input, Number& into)
{
    using Range = std::numeric_limits<Number>;
    // Read at 64 bits with the limits of the narrower type as bounds, so that the cast below loses
    // nothing. For std::int16_t the bounds are -32768 and 32767.
    std::conditional_t<Range::is_signed, std::int64_t, std::uint64_t> number;
    if constexpr (Range::is_signed)
        TRY(detail::readSigned(input, Range::min(), Range::max(), number));
    else
        TRY(detail::readUnsigned(input, Range::max(), number));
    into = static_cast<Number>(number);
    return {};
}

template <class Allocator>
Outcome readJson(const Input& input, std::basic_string<char, std::char_traits<char>, Allocator>& into)
{
    // The text is read before the string is touched, so a failed read leaves `into` as it was.
    std::string_view text;
    TRY(readJson(input, text));
    detail::useArena(into, input.reader.arena());
    into.assign(text);
    return {};
}

template <std::size_t size>
Outcome readJson(const Input& input, std::array<char, size>& into)
{
    return detail::readFixedText(input, into);
}

// An array of bytes stands in JSON as hexadecimal text, while the array of char above holds the
// text itself.
template <std::size_t size>
Outcome readJson(const Input& input, std::array<Byte, size>& into)
{
    return detail::readHexText(input, into);
}

template <detail::Hexadecimal Type>
Outcome readJson(const Input& input, Type& into)
{
    into = TRY(Type::fromHex(TRY(input.reader.string())));
    return {};
}

template <NamedEnumeration Enum>
Outcome readJson(const Input& input, Enum& into)
{
    // An unknown word that is let through has no number, and `into` then keeps the value it had
    // before.
    if (const auto number = TRY(detail::readEnumeration(input, enumerationTable<Enum>())))
        into = static_cast<Enum>(*number);
    return {};
}

// The general overload below would emplace a value before reading, so an unknown word that is let
// through would look like a present one. Here it leaves `into` empty, as null does.
template <NamedEnumeration Enum>
Outcome readJson(const Input& input, std::optional<Enum>& into)
{
    into.reset();
    if (TRY(input.reader.takeNull()))
        return {};
    if (const auto number = TRY(detail::readEnumeration(input, enumerationTable<Enum>())))
        into = static_cast<Enum>(*number);
    return {};
}

template <class Type>
Outcome readJson(const Input& input, std::optional<Type>& into)
{
    // Emptied first, so that null leaves nothing of an earlier value behind.
    into.reset();
    if (TRY(input.reader.takeNull()))
        return {};
    return readJson(input, into.emplace());
}

template <detail::Vector List>
Outcome readJson(const Input& input, List& into)
{
    detail::useArena(into, input.reader.arena());
    into.clear();
    TRY(input.reader.beginArray());
    while (TRY(input.reader.nextElement())) {
        // Checked before the entry is added: with atMost at 2, the third element is refused and
        // the list still holds two.
        if (into.size() == input.atMost)
            return Error::ValueTooLong;
        TRY(readJson(input.entry(), into.emplace_back()));
    }
    return {};
}

// A span owns nothing, so its entries are built in the arena. `into` is set only after the last
// entry was read, and an empty array gives an empty span.
template <class Type>
Outcome readJson(const Input& input, std::span<const Type>& into)
{
    Type* entries = nullptr;
    std::size_t size = 0;
    std::size_t room = 0;
    TRY(input.reader.beginArray());
    while (TRY(input.reader.nextElement())) {
        if (size == input.atMost)
            return Error::ValueTooLong;
        // Room grows 4, 8, 16 and so on. At the fifth entry size and room are both 4, so room for
        // 8 is taken and the four entries move over; the outgrown array isn't given back to the
        // arena here.
        if (size == room) {
            room = room == 0 ? 4 : room * 2;
            Type* larger = input.reader.arena().template tryArray<Type>(room);
            if (!larger)
                return Error::OutOfMemory;
            std::uninitialized_move_n(entries, size, larger);
            entries = larger;
        }
        TRY(readJson(input.entry(), *std::construct_at(entries + size++)));
    }
    into = {entries, size};
    return {};
}

template <RecordType Type>
Outcome readJson(const Input& input, Type& into)
{
    return detail::readObject(input, detail::ShapeOf<Type>::shape, &into);
}

template <class Type>
Outcome readInto(Type& into, std::string_view text, Arena& arena, const ReadOptions& options)
{
    return detail::readWhole(text, arena, options, &detail::readAny<Type>, &into);
}

template <class Type>
Result<Type> read(std::string_view text, Arena& arena, const ReadOptions& options)
{
    Result<Type> value(std::in_place);
    // A failure replaces the partly filled value with the error. readInto, by contrast, can leave
    // a record half read.
    if (const Outcome outcome = readInto(*value, text, arena, options); !outcome)
        value = Result<Type>(outcome.error());
    return value; // the only one returned, so that a large record is made where the caller wants it
}

// Writes all `size` characters, zero ones included, as no end is searched for.
template <std::size_t size>
void writeJson(Writer& writer, const std::array<char, size>& text)
{
    writer.value(std::string_view(text.data(), size));
}

template <std::size_t size>
void writeJson(Writer& writer, const std::array<Byte, size>& bytes)
{
    detail::writeHexText(writer, bytes);
}

template <detail::Hexadecimal Type>
void writeJson(Writer& writer, const Type& value)
{
    detail::writeHexText(writer, value.bytes());
}

template <NamedEnumeration Enum>
void writeJson(Writer& writer, Enum value)
{
    writer.value(nameOf(value));
}

// Where an optional is written as a value there has to be something, so an empty one becomes null.
// Whether a member is left out altogether is settled earlier, in writeMember.
template <class Type>
void writeJson(Writer& writer, const std::optional<Type>& value)
{
    if (value)
        writer.value(*value);
    else
        writer.null();
}

template <class Type>
void writeJson(Writer& writer, std::span<const Type> list)
{
    writer.beginArray();
    for (const Type& entry : list)
        writer.value(entry);
    writer.endArray();
}

// Goes through the span overload, so the list must keep its entries side by side in memory, as
// std::vector does.
template <detail::Vector List>
void writeJson(Writer& writer, const List& list)
{
    writeJson(writer, std::span<const typename List::value_type>(list));
}

namespace detail {

// Only an optional can be absent, and the more specialised overload below wins for it. An empty
// string or list counts as present.
template <class Type>
bool isAbsent(const Type&)
{
    return false;
}

template <class Type>
bool isAbsent(const std::optional<Type>& value)
{
    return !value;
}

template <class Type>
void writeMember(Writer& writer, std::string_view name, const MemberRules& rules, const Type& value)
{
    // The member's own nullWhenAbsent, where set, goes before the writer's option. An absent
    // member is skipped when the result is false, but a required one is still written, as null.
    if (isAbsent(value) && !rules.required && !rules.nullWhenAbsent.value_or(writer.options().nullWhenAbsent))
        return;
    // A member's rule can turn quoting on but not off. The earlier setting is put back so that the
    // rule doesn't reach the members after it.
    const bool quote = writer.options().quoteLargeIntegers;
    writer.quoteLargeIntegers(quote || rules.quoteLarge);
    writer.key(name).value(value);
    writer.quoteLargeIntegers(quote);
}

} // namespace detail

// Writes no braces, so an object must already be open. A caller can thereby put the members of
// several records into one object.
template <RecordType Type>
void writeMembers(Writer& writer, const Type& record)
{
    forEachMember<Type>([&](const auto& member) {
        detail::writeMember(writer, member.name, member.rules, record.*member.place);
    });
}

template <RecordType Type>
void writeJson(Writer& writer, const Type& record)
{
    writer.beginObject();
    writeMembers(writer, record);
    writer.endObject();
}

template <class Type>
Result<std::string> toText(const Type& value, const WriteOptions& options)
{
    std::string text;
    Writer writer(text, options);
    writer.value(value);
    // Comes before the return, so that an error of the writer reaches the caller in place of the
    // text.
    TRY(writer.finish());
    return text;
}

} // namespace korvo::json
