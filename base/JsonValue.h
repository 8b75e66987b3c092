#pragma once

#include "base/JsonReader.h"

#include <span>

// JSON as a tree, for documents whose shape isn't known beforehand. Where it is known, name the members in a table
// (base/Record.h) and read straight into the record (base/JsonRecord.h).
namespace korvo::json {

struct Member;

enum class Kind : std::uint8_t {
    Null,
    Boolean,
    Integer,    // written without fraction or exponent, and fits 64 bits with sign; 1.0 and -0 are no integers
    Real,       // another number, as a double
    NumberText, // a whole number beyond 64 bits, or any that no double can hold
    String,
    Array,
    Object,
};

// Small, copied freely, never changed. It points into the text it was read from and into the arena given then, and
// lives as long as both.
class Value {
public:
    Kind kind() const { return kind_; }
    bool isNull() const { return kind_ == Kind::Null; }
    bool isArray() const { return kind_ == Kind::Array; }
    bool isObject() const { return kind_ == Kind::Object; }
    bool isNumber() const { return kind_ == Kind::Integer || kind_ == Kind::Real || kind_ == Kind::NumberText; }

    // The value as this kind, none when it is of another.
    std::optional<bool> boolean() const;
    std::optional<std::int64_t> integer() const;
    std::optional<std::uint64_t> unsignedInteger() const; // also the upper half, which is NumberText by kind
    std::optional<double> real() const;                   // any number that a double can hold, integers included
    std::optional<std::string_view> string() const;

    std::span<const Value> elements() const; // in order; empty unless an array
    std::span<const Member> members() const; // in the order written; empty unless an object

    // The member of this name, compared byte for byte; nullptr when there is none or this is no object.
    const Value* find(std::string_view name) const;

    // The text it was read from, exactly as it stood: for payloads that must come back unchanged and for numbers.
    std::string_view raw() const { return {raw_, rawLength_}; }

private:
    friend class TreeBuilder;

    union {
        bool boolean_;
        std::int64_t integer_ = 0;
        double real_;
        const char* string_;
        const Value* elements_;
        const Member* members_;
    };
    const char* raw_ = "null";
    std::uint32_t rawLength_ = 4;
    std::uint32_t size_ = 0; // bytes of the string, elements or members
    Kind kind_ = Kind::Null;
};

struct Member {
    std::string_view name;
    Value value;
};

// Reads the whole text as one value. Length and nesting are checked before anything is built. A name that an object
// repeats (compared unescaped) is `DuplicateField`, a full arena `OutOfMemory`.
Result<Value> parse(std::string_view text, Arena& arena, const Limits& limits = {});

} // namespace korvo::json

namespace korvo {

// The first step wherever a document from outside is read: 1 to 1,048,576 bytes (`ProviderLineLimit`), UTF-8
// (`InvalidUtf8`), nested at most 32 deep (`NestingLimit`), no closing bracket too many (`InvalidRequest`),
// well-formed, and an object (`InvalidProviderMessage`).
Result<json::Value> readJsonObject(std::string_view text, Arena& arena);

// `InvalidProviderMessage` when `object` is none, `MissingProviderField` when the member is absent. Null is a value.
Result<json::Value> requiredMember(const json::Value& object, std::string_view name);

// As above, and `InvalidProviderField` when the member is no string.
Result<std::string_view> requiredStringMember(const json::Value& object, std::string_view name);

} // namespace korvo
