#pragma once

#include "base/JsonRecord.h"

#include <limits>

// JSON Schema of a type that records have as members, made from the tables that read and write it:
//
//     json::Writer writer(arena);
//     schema::describe<ProviderSettings>(writer);
//
// Records are closed: they take no members besides their own. A type that others should see differently has a
// specialisation of `Description`.
namespace korvo::host::schema {

template <class Type>
void describe(json::Writer& writer);

// A member of an object, whose value's schema comes from its type or stands here as JSON.
struct Member {
    std::string_view name;
    bool required;
    void (*describe)(json::Writer&);
    std::string_view json = {};
};

enum class Others : bool { Refused, Welcome }; // members that the schema doesn't name

void describeObject(json::Writer& writer, std::span<const Member> members, Others others);

template <RecordType Type>
inline constexpr auto membersOf = []<std::size_t... place>(std::index_sequence<place...>) {
    return std::array{[](const auto& member) {
        return Member{member.name, member.rules.required, &describe<typename std::decay_t<decltype(member)>::Type>};
    }(memberTable<Type>.template at<place>())...};
}(std::make_index_sequence<memberTable<Type>.size>());

void describeInteger(json::Writer& writer, std::optional<std::uint64_t> minimum, std::optional<std::uint64_t> maximum);
void describeNames(json::Writer& writer, std::span<const std::string_view> names);

template <class Type>
struct Description;

template <>
struct Description<bool> {
    static void write(json::Writer& writer) { writer.beginObject().member("type", "boolean").endObject(); }
};

template <>
struct Description<std::string_view> {
    static void write(json::Writer& writer) { writer.beginObject().member("type", "string").endObject(); }
};

// Bounds stand only where a type is narrower than what JSON numbers are usually read into.
template <json::WholeNumber Number>
struct Description<Number> {
    static void write(json::Writer& writer)
    {
        constexpr bool isNarrow = sizeof(Number) < sizeof(std::uint64_t);
        static_assert(std::is_unsigned_v<Number> || !isNarrow);
        if constexpr (std::is_signed_v<Number>)
            describeInteger(writer, {}, {});
        else if constexpr (isNarrow)
            describeInteger(writer, 0, std::numeric_limits<Number>::max());
        else
            describeInteger(writer, 0, {});
    }
};

template <NamedEnumeration Enum>
struct Description<Enum> {
    static void write(json::Writer& writer) { describeNames(writer, enumerationTable<Enum>().index.names); }
};

template <class Type>
struct Description<std::optional<Type>> {
    static void write(json::Writer& writer)
    {
        writer.beginObject().key("anyOf").beginArray();
        describe<Type>(writer);
        writer.beginObject().member("type", "null").endObject().endArray().endObject();
    }
};

template <class Type>
struct Description<std::span<const Type>> {
    static void write(json::Writer& writer)
    {
        writer.beginObject().member("type", "array").key("items");
        describe<Type>(writer);
        writer.endObject();
    }
};

// Text of a fixed length is described as its bytes, which is the form that can hold any of them.
template <std::size_t size>
struct Description<std::array<char, size>> {
    static void write(json::Writer& writer)
    {
        writer.beginObject().member("type", "array").key("items");
        describe<std::uint8_t>(writer);
        writer.member("minItems", size).member("maxItems", size).endObject();
    }
};

template <RecordType Type>
struct Description<Type> {
    static void write(json::Writer& writer) { describeObject(writer, membersOf<Type>, Others::Refused); }
};

template <class Type>
void describe(json::Writer& writer)
{
    Description<Type>::write(writer);
}

} // namespace korvo::host::schema
