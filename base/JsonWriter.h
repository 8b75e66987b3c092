#pragma once

#include "base/Arena.h"
#include "base/JsonReader.h"

#include <concepts>
#include <string>
#include <string_view>

namespace korvo::json {

class Value;

template <class Number>
concept WholeNumber = std::integral<Number> && !std::same_as<Number, bool> && !std::same_as<Number, char>;

struct WriteOptions {
    std::size_t limit = unlimited;            // in bytes, of what this writer writes
    Error tooLarge = Error::ResponseTooLarge; // what passing the limit, or filling a fixed buffer, is called
    bool nullWhenAbsent = false;              // members without a value: null instead of left out
    bool quoteLargeIntegers = false;          // those beyond 53 bits as strings, for readers that know only doubles
    std::uint8_t indentation = 0;             // blanks a level, one element a line; 0 writes everything on one line
    std::string_view colon = ":";             // between name and value, with the blanks that the layout wants
};

// Writes JSON piece by piece and sets the commas itself:
//
//     std::string text;
//     json::Writer writer(text);
//     writer.beginObject().member("ok", true).key("sizes").beginArray().value(1).value(2).endArray().endObject();
//     TRY(writer.finish());
//
// Strings are escaped no more than JSON demands: \" \\ \b \f \n \r \t, other control characters as \u00 with lower-case
// digits, everything else as it is. Text that isn't UTF-8 is written as an array of its bytes' values.
//
// The first failure silences the writer and shows at `finish`: the limit's error, `OutOfMemory`, or `InvalidNumber` for
// an infinity or a NaN, which JSON can't say. Without a `finish` that succeeds, a string appended to stays as it was.
class Writer {
public:
    explicit Writer(std::string& into, const WriteOptions& options = {}); // appends
    explicit Writer(Arena& into, const WriteOptions& options = {});
    explicit Writer(MutableBytes into, const WriteOptions& options = {});
    ~Writer();
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    Writer& beginObject() { return open('{'); }
    Writer& endObject() { return close('}'); }
    Writer& beginArray() { return open('['); }
    Writer& endArray() { return close(']'); }
    Writer& key(std::string_view name); // UTF-8, or `InvalidUtf8`

    Writer& null() { return literal("null"); }
    Writer& value(std::same_as<bool> auto boolean) { return literal(boolean ? "true" : "false"); }
    Writer& value(std::string_view text);
    Writer& value(const char* text) { return value(std::string_view(text)); }
    Writer& value(std::floating_point auto number) { return real(number); }
    Writer& value(WholeNumber auto number)
    {
        if constexpr (std::signed_integral<decltype(number)>)
            return integer(static_cast<std::int64_t>(number));
        else
            return integer(static_cast<std::uint64_t>(number));
    }
    Writer& value(const Value& tree);

    // Everything else that has a writer: records, enumerations, lists and the like with base/JsonRecord.h, and types
    // with a function `void writeJson(json::Writer&, const Type&)` beside them.
    template <class Any>
        requires(!std::is_arithmetic_v<Any> && !std::convertible_to<const Any&, std::string_view>)
    Writer& value(const Any& any)
    {
        writeJson(*this, any);
        return *this;
    }

    // JSON that is known to be well-formed, put in as it stands.
    Writer& raw(std::string_view json) { return literal(json); }

    template <class Any>
    Writer& member(std::string_view name, const Any& any)
    {
        return key(name).value(any);
    }

    const WriteOptions& options() const { return options_; }
    void quoteLargeIntegers(bool quote) { options_.quoteLargeIntegers = quote; }

    void fail(Error error);

    // What this writer wrote, once every bracket is closed.
    Result<std::string_view> finish();

private:
    Writer& open(char bracket);
    Writer& close(char bracket);
    Writer& literal(std::string_view text);
    Writer& integer(std::int64_t number);
    Writer& integer(std::uint64_t number);
    Writer& digits(bool negative, std::uint64_t number);
    Writer& real(double number);
    void separate();
    void newLine();
    void quoted(std::string_view text);
    void escape(char character);
    void put(char character);
    void put(std::string_view text);
    bool makeRoom(std::size_t more);
    char* grownText(std::size_t room);

    WriteOptions options_;
    std::string* text_ = nullptr; // one of the two grows; with neither, the buffer is fixed
    Arena* arena_ = nullptr;
    std::size_t offset_ = 0; // where in `text_` this writer began
    char* begin_ = nullptr;
    char* next_ = nullptr;
    char* end_ = nullptr;
    std::size_t depth_ = 0;
    bool first_ = true;  // of its object or array, so no comma before it
    bool keyed_ = false; // a name was written and waits for its value
    std::optional<Error> failure_;
};

} // namespace korvo::json
