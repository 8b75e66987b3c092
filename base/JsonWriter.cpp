/*
 * Turns a chain of calls into JSON text, written between `begin_` and `end_` in a string, an arena
 * or a fixed buffer. Names and values first pass `separate`, which sets commas and line breaks
 * from `first_`, `keyed_` and `depth_`, and then `put`, which calls `makeRoom` when the space is
 * used up. An error closes the buffer, so calls can be chained unchecked until `finish` reports
 * it.
 */
#include "base/JsonWriter.h"

#include "base/JsonScan.h"
#include "base/JsonValue.h"
#include "base/Text.h"

#include <algorithm>
#include <cassert>
#include <charconv>
#include <cmath>

namespace korvo::json {

Writer::Writer(std::string& into, const WriteOptions& options)
    : options_(options), text_(&into), offset_(into.size())
{
}

Writer::Writer(Arena& into, const WriteOptions& options) : options_(options), arena_(&into) {}

Writer::Writer(MutableBytes into, const WriteOptions& options)
    : options_(options), begin_(reinterpret_cast<char*>(into.data())), next_(begin_),
      end_(begin_ + std::min(into.size(), options.limit))
{
}

Writer::~Writer()
{
    // Still set when no `finish` has succeeded. The string's size then includes spare room, and
    // everything behind the caller's own text is cut off.
    if (text_)
        text_->resize(offset_);
}

Writer& Writer::key(std::string_view name)
{
    if (!isUtf8(name))
        fail(Error::InvalidUtf8);
    separate();
    quoted(name);
    put(options_.colon);
    keyed_ = true;
    return *this;
}

Writer& Writer::value(std::string_view text)
{
    if (isUtf8(text)) {
        separate();
        quoted(text);
        return *this;
    }
    beginArray();
    for (const Byte byte : asBytes(text))
        value(byte);
    return endArray();
}

Writer& Writer::value(const Value& tree)
{
    switch (tree.kind()) {
    case Kind::String: return value(*tree.string());
    case Kind::Array:
        beginArray();
        for (const Value& element : tree.elements())
            value(element);
        return endArray();
    case Kind::Object:
        beginObject();
        for (const Member& member : tree.members())
            key(member.name).value(member.value);
        return endObject();
    default: return raw(tree.raw()); // numbers keep their spelling, and with it their kind
    }
}

Writer& Writer::integer(std::int64_t number)
{
    if (number >= 0)
        return integer(static_cast<std::uint64_t>(number));
    // Negated as unsigned, because the magnitude of the smallest value, 2^63, has no signed form.
    return digits(true, -static_cast<std::uint64_t>(number));
}

Writer& Writer::integer(std::uint64_t number)
{
    return digits(false, number);
}

Writer& Writer::digits(bool negative, std::uint64_t number)
{
    // True from 2^53 on: 9007199254740991 stays a number, 9007199254740992 gets quotes. The
    // longest result has 20 digits, or a sign and 19, with two quotes around them, and fits
    // `text`.
    const bool quote = options_.quoteLargeIntegers && number >> 53 != 0;
    char text[24];
    char* next = text;
    if (quote)
        *next++ = '"';
    if (negative)
        *next++ = '-';
    next = std::to_chars(next, std::end(text), number).ptr;
    if (quote)
        *next++ = '"';
    return literal({text, next});
}

Writer& Writer::real(double number)
{
    if (!std::isfinite(number)) {
        fail(Error::InvalidNumber);
        return *this;
    }
    // `to_chars` without a format gives the shortest text that reads back as the same double, at
    // most 24 characters; 1.0 becomes `1`.
    char text[32];
    return literal({text, std::to_chars(text, std::end(text), number).ptr});
}

Writer& Writer::open(char bracket)
{
    // Has to come before `depth_` grows, so that the bracket is indented like its siblings.
    separate();
    put(bracket);
    ++depth_;
    first_ = true;
    return *this;
}

Writer& Writer::close(char bracket)
{
    assert(depth_ > 0 && !keyed_);
    --depth_;
    // If `first_` is still set, nothing was written inside, and the brackets stay together as
    // `{}`.
    if (!first_)
        newLine();
    put(bracket);
    // The enclosing level now has at least this element, which is why one flag serves all levels
    // without a stack.
    first_ = false;
    return *this;
}

Writer& Writer::literal(std::string_view text)
{
    separate();
    put(text);
    return *this;
}

// What stands before a name, or before a value without one.
void Writer::separate()
{
    if (std::exchange(keyed_, false))
        return;
    if (!std::exchange(first_, false))
        put(',');
    if (depth_ > 0)
        newLine();
}

void Writer::newLine()
{
    if (options_.indentation == 0)
        return;
    put('\n');
    for (std::size_t blanks = depth_ * options_.indentation; blanks > 0; --blanks)
        put(' ');
}

void Writer::quoted(std::string_view text)
{
    put('"');
    const char* from = text.data();
    const char* const end = from + text.size();
    // Each round copies the run before the next special character in one piece. `seen` lives
    // outside the body to carry the state of `findSpecial` from one search to the next.
    for (std::uint64_t seen = 0;;) {
        const char* const special = findSpecial(from, end, seen);
        put({from, special});
        if (special == end)
            break;
        escape(*special);
        from = special + 1;
    }
    put('"');
}

void Writer::escape(char character)
{
    constexpr std::string_view characters = "\"\\\b\f\n\r\t";
    constexpr std::string_view letters = "\"\\bfnrt";
    if (const std::size_t place = characters.find(character); place != characters.npos) {
        put('\\');
        put(letters[place]);
        return;
    }
    char digits[2];
    writeHex(asBytes({&character, 1}), digits);
    put("\\u00");
    put({digits, 2});
}

void Writer::put(char character)
{
    if (next_ != end_ || makeRoom(1))
        *next_++ = character;
}

void Writer::put(std::string_view text)
{
    if (text.size() <= static_cast<std::size_t>(end_ - next_) || makeRoom(text.size()))
        next_ = std::ranges::copy(text, next_).out;
}

// Room for `more` bytes behind what is written, at least doubling what there is.
bool Writer::makeRoom(std::size_t more)
{
    constexpr std::size_t smallest = 512;
    if (failure_)
        return false;
    const std::size_t size = static_cast<std::size_t>(next_ - begin_);
    // `size` never exceeds the limit, since `room` is capped by it, so this subtraction can't wrap
    // where `size + more` could.
    if (more > options_.limit - size || (!text_ && !arena_)) {
        fail(options_.tooLarge);
        return false;
    }
    // With 512 bytes full and one more wanted this gives 1024, or 600 under a limit of 600. The
    // cap still leaves enough, as `more` was checked above.
    const std::size_t room = std::min(std::max({smallest, 2 * size, size + more}), options_.limit);
    char* const larger = text_ ? grownText(room) : arena_->tryArray<char>(room);
    if (!larger) {
        fail(Error::OutOfMemory);
        return false;
    }
    // A string keeps its content when it grows; a new block from the arena starts without it.
    if (arena_)
        std::copy(begin_, next_, larger);
    begin_ = larger;
    next_ = begin_ + size;
    end_ = begin_ + room;
    return true;
}

// Returns where this writer's part begins, behind the caller's text; the address can change with
// each call. Null stands for any exception and becomes `OutOfMemory` in `makeRoom`.
char* Writer::grownText(std::size_t room)
{
    try {
        text_->resize_and_overwrite(offset_ + room, [](char*, std::size_t size) { return size; });
        return text_->data() + offset_;
    } catch (const std::exception&) { // no memory, or longer than a string can be
        return nullptr;
    }
}

// Pulling `end_` back sends every later non-empty `put` to `makeRoom`, which refuses while
// `failure_` is set. The quick path thus needs no test of its own.
void Writer::fail(Error error)
{
    if (!failure_)
        failure_ = error;
    end_ = next_; // nothing fits any more
}

Result<std::string_view> Writer::finish()
{
    if (failure_)
        return *failure_;
    assert(depth_ == 0 && !keyed_);
    const std::size_t size = static_cast<std::size_t>(next_ - begin_);
    // Clearing `text_` keeps the destructor from cutting off the result. Shrinking doesn't move
    // the characters, so the returned view can use `begin_`; it lasts until the string is changed.
    if (text_)
        std::exchange(text_, nullptr)->resize(offset_ + size);
    return std::string_view(begin_, size);
}

} // namespace korvo::json
