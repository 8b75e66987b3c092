#pragma once

#include "base/Bytes.h"

#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <type_traits>

struct sqlite3_stmt;

namespace korvo {

class Store;

// The text of one SQL statement. It is known when the program is built, so nothing from outside can become part of it,
// and looking it up among the cached statements hashes nothing. Name one beside its owner:
//
//     constexpr Sql selectDevice = "SELECT name FROM remote_devices WHERE id=?";
class Sql {
public:
    template <std::size_t size>
    consteval Sql(const char (&text)[size]) : text_(text), length_(size - 1), hash_(hashOf({text, size - 1}))
    {
    }

    const char* text() const { return text_; } // ends with a zero
    std::string_view view() const { return {text_, length_}; }
    std::uint64_t hash() const { return hash_; }

private:
    static consteval std::uint64_t hashOf(std::string_view text)
    {
        std::uint64_t hash = 0xcbf29ce484222325;
        for (const char character : text)
            hash = (hash ^ static_cast<Byte>(character)) * 0x100000001b3;
        return hash;
    }

    const char* text_;
    std::size_t length_;
    std::uint64_t hash_;
};

// A value for one "?" of a statement. Text and bytes are not copied: they must live as long as the statement is used.
class Argument {
public:
    Argument(std::string_view text) : kind_(Kind::text), bytes_(asBytes(text)) {}
    Argument(const std::string& text) : Argument(std::string_view(text)) {}
    Argument(const char* text) : Argument(std::string_view(text)) {}
    Argument(Bytes blob) : kind_(Kind::blob), bytes_(blob) {}
    Argument(const ByteVector& blob) : Argument(Bytes(blob)) {}
    Argument(std::nullopt_t) {}

    // An unsigned number of 64 bits may not fit: its owner says how it is stored.
    template <std::integral Number>
        requires(std::signed_integral<Number> || sizeof(Number) < sizeof(std::int64_t))
    Argument(Number number) : kind_(Kind::integer), integer_(number)
    {
    }

    template <class Value>
    Argument(const std::optional<Value>& value) : Argument(value ? Argument(*value) : Argument(std::nullopt))
    {
    }

private:
    friend class StoreStatement;
    enum class Kind : std::uint8_t { null, text, blob, integer };

    Kind kind_ = Kind::null;
    Bytes bytes_;
    std::int64_t integer_ = 0;
};

// False for a value that takes its bytes along when the expression ends in which it was made.
template <class Value>
constexpr bool outlivesItsExpression = std::is_lvalue_reference_v<Value> ||
    (std::is_trivially_copyable_v<std::remove_cvref_t<Value>> &&
     (!std::ranges::range<std::remove_cvref_t<Value>> || std::ranges::borrowed_range<std::remove_cvref_t<Value>>));

// SQLite's own numbers.
enum class ColumnType : std::uint8_t { integer = 1, real = 2, text = 3, blob = 4, null = 5 };

// A prepared statement with its arguments, lent from the cache of `Store::prepare` and given back when it goes. Let it
// go before the transaction is committed:
//
//     auto devices = TRY(store.prepare(selectDevices, account));
//     while (TRY(devices.step()))
//         names.emplace_back(devices.columnText(0));
class StoreStatement {
public:
    StoreStatement(StoreStatement&& other) noexcept;
    StoreStatement& operator=(StoreStatement&&) = delete;
    ~StoreStatement() { release(); }

    // Whether there is a row. Its columns, counted from 0, can be read until the next step.
    Result<bool> step();

    std::string_view columnText(int column) const; // empty for NULL
    Bytes columnBlob(int column) const;            // empty for NULL
    std::int64_t columnInteger(int column) const;  // 0 for NULL
    bool columnIsNull(int column) const { return columnType(column) == ColumnType::null; }
    ColumnType columnType(int column) const;
    int columnCount() const;

    // Gives it back early.
    void release();

private:
    friend class Store;
    StoreStatement(Store& store, Sql sql, sqlite3_stmt* statement) : store_(&store), sql_(sql), statement_(statement) {}
    Outcome bind(std::span<const Argument> arguments);

    Store* store_;
    Sql sql_;
    sqlite3_stmt* statement_;
};

} // namespace korvo
