/*
 * Builds a tree of JSON values in two passes over the same text. The survey counts brackets,
 * commas and colons outside strings, which bounds the number of entries and lets the tree take a
 * single block from the arena. TreeBuilder then reads the text for real and fills that block,
 * leaving the grammar to the reader. parse is the general way in, and readJsonObject adds fixed
 * limits and its own errors for documents from outside. The accessors look at kind_ before they
 * touch the union, and answer with nothing when the kind doesn't fit.
 */
#include "base/JsonValue.h"

#include "base/JsonScan.h"
#include "base/Text.h"

#include <algorithm>
#include <cassert>
#include <charconv>

namespace korvo::json {

std::optional<bool> Value::boolean() const
{
    return kind_ == Kind::Boolean ? std::optional(boolean_) : std::nullopt;
}

std::optional<std::int64_t> Value::integer() const
{
    return kind_ == Kind::Integer ? std::optional(integer_) : std::nullopt;
}

std::optional<std::uint64_t> Value::unsignedInteger() const
{
    if (kind_ == Kind::Integer && integer_ >= 0)
        return static_cast<std::uint64_t>(integer_);
    std::uint64_t number = 0;
    const std::string_view text = raw();
    if (kind_ != Kind::NumberText || std::from_chars(text.begin(), text.end(), number).ec != std::errc())
        return std::nullopt;
    // from_chars stops at the first character that is no digit and still succeeds, so 1e400 would
    // come out as 1 without this check. A minus sign or a number above 18446744073709551615 has
    // already failed in from_chars.
    return text.find_first_not_of("0123456789") == text.npos ? std::optional(number) : std::nullopt;
}

// Integers beyond 53 bits can be rounded: 9007199254740993 comes back as 9007199254740992.
std::optional<double> Value::real() const
{
    if (kind_ == Kind::Integer)
        return static_cast<double>(integer_);
    if (kind_ == Kind::Real)
        return real_;
    return kind_ == Kind::NumberText ? toDouble(raw()) : std::nullopt;
}

std::optional<std::string_view> Value::string() const
{
    return kind_ == Kind::String ? std::optional(std::string_view(string_, size_)) : std::nullopt;
}

std::span<const Value> Value::elements() const
{
    // size_ also counts the bytes of a string, so the kind has to be known before pointer and size
    // are put together.
    return isArray() ? std::span(elements_, size_) : std::span<const Value>();
}

std::span<const Member> Value::members() const
{
    return isObject() ? std::span(members_, size_) : std::span<const Member>();
}

const Value* Value::find(std::string_view name) const
{
    const auto all = members();
    // Takes time in proportion to the number of members. Repeated names are refused when the tree
    // is built, so the first match is the only one.
    const auto found = std::ranges::find(all, name, &Member::name);
    return found == all.end() ? nullptr : &found->value;
}

namespace {

// What a text can hold at most, found before anything is built.
struct Survey {
    // Starts at one for the root. Each opening bracket adds one for a first entry and each comma
    // one for the next: [1,2] gives 3, and [] gives 2 although it holds nothing.
    std::size_t values = 1;
    std::size_t names = 0;
};

// An unclosed bracket or a pair such as [} gets through, as only the depth is followed; the reader
// refuses it later. `nothingOpen` lets each caller name its own error for a closing bracket too
// many.
Result<Survey> survey(std::string_view text, std::size_t nesting, Error nothingOpen)
{
    Survey found;
    std::size_t depth = 0;
    const char* const end = text.data() + text.size();
    for (const char* next = text.data(); next != end; ++next) {
        switch (*next) {
        case '"':
            // Passes over the whole string, so that brackets and commas inside it aren't counted.
            // At a backslash it also steps over the next character, so the escaped quotation mark
            // in "a\"b" doesn't end the string. A control character is passed, and a string
            // without an end stops the survey, both left to the reader.
            for (std::uint64_t seen = 0; (next = findSpecial(next + 1, end, seen)) != end && *next != '"';)
                next += *next == '\\' && end - next > 1;
            if (next == end)
                return found;
            break;
        case '[':
        case '{':
            if (++depth > nesting)
                return Error::NestingLimit;
            ++found.values;
            break;
        case ']':
        case '}':
            if (depth-- == 0)
                return nothingOpen;
            break;
        case ',': ++found.values; break;
        case ':': ++found.names; break;
        default: break;
        }
    }
    return found;
}

// Few names are compared with one another. Many are sorted where they stand and put back in the order of the text,
// which needs no memory and no time that an ill-meant object could stretch.
bool repeatsName(std::span<Member> members)
{
    constexpr std::size_t few = 16;
    // Each name is looked for among those before it, which takes at most 120 comparisons for 16
    // members.
    if (members.size() <= few) {
        for (auto member = members.begin(); member != members.end(); ++member)
            if (std::ranges::find(members.begin(), member, member->name, &Member::name) != member)
                return true;
        return false;
    }
    std::ranges::sort(members, {}, &Member::name);
    const bool repeats = std::ranges::adjacent_find(members, {}, &Member::name) != members.end();
    // Each value's raw text starts further on in the text than that of the member before it, so
    // sorting by address restores the written order that members() promises. This relies on read
    // setting raw_ for every value, null included.
    std::ranges::sort(members, {}, [](const Member& member) { return member.value.raw().data(); });
    return repeats;
}

} // namespace

// Builds the whole tree in one piece of memory that the survey found large enough. Entries whose list isn't closed yet
// stand at its front; a closed list moves to its back. Together they never need more room than there are entries.
class TreeBuilder {
public:
    TreeBuilder(std::string_view text, Arena& arena, const Limits& limits) : text_(text), reader_(text, arena, limits)
    {
    }

    Result<Value> build(const Survey& survey)
    {
        // A member takes the room of a value and a little more, so each name adds just the
        // difference. For {"a":1} the survey finds 2 values and 1 name, which makes room for one
        // Value and one Member; the root itself is held outside the block.
        const std::size_t room = survey.values * sizeof(Value) + survey.names * (sizeof(Member) - sizeof(Value));
        front_ = static_cast<Byte*>(reader_.arena().tryAllocate(room, alignof(Member)));
        if (!front_)
            return Error::OutOfMemory;
        back_ = front_ + room;
        Value root;
        TRY(read(root));
        TRY(reader_.finish());
        return root;
    }

private:
    // Its depth is bounded by the reader's limit.
    Outcome read(Value& into)
    {
        const Token token = TRY(reader_.peek());
        const std::size_t start = reader_.position();
        switch (token) {
        case Token::Null: TRY(reader_.takeNull()); break;
        case Token::Boolean:
            into.boolean_ = TRY(reader_.boolean());
            into.kind_ = Kind::Boolean;
            break;
        case Token::Number: readNumber(into, TRY(reader_.number())); break;
        case Token::String: {
            const std::string_view string = TRY(reader_.string());
            into.string_ = string.data();
            into.size_ = static_cast<std::uint32_t>(string.size());
            into.kind_ = Kind::String;
            break;
        }
        case Token::Array: TRY(readArray(into)); break;
        case Token::Object: TRY(readObject(into)); break;
        }
        // Set for every kind. A NumberText has no other content, so unsignedInteger and real work
        // from this text.
        into.raw_ = text_.data() + start;
        into.rawLength_ = static_cast<std::uint32_t>(reader_.position() - start);
        return {};
    }

    void readNumber(Value& into, const Number& number)
    {
        const std::string_view text = number.text;
        // A whole number that doesn't fit, such as 9223372036854775808, ends as NumberText even
        // though a double could come near it, so that no digits are lost. 1.5 becomes Real.
        if (number.whole && std::from_chars(text.begin(), text.end(), into.integer_).ec == std::errc()) {
            into.kind_ = Kind::Integer;
        } else if (const auto real = toDouble(text); real && !number.whole) {
            into.real_ = *real;
            into.kind_ = Kind::Real;
        } else {
            into.kind_ = Kind::NumberText;
        }
    }

    Outcome readArray(Value& into)
    {
        TRY(reader_.beginArray());
        std::uint32_t size = 0;
        // The pushed entry stays where it is while its contents are read: inner lists are built
        // behind it and are cleared from the front when they close. It moves only when this list
        // settles.
        for (; TRY(reader_.nextElement()); ++size)
            TRY(read(*push<Value>()));
        into.elements_ = settle<Value>(size).data();
        into.size_ = size;
        into.kind_ = Kind::Array;
        return {};
    }

    Outcome readObject(Value& into)
    {
        TRY(reader_.beginObject());
        std::uint32_t size = 0;
        for (; const auto name = TRY(reader_.nextName()); ++size) {
            Member* const member = push<Member>();
            member->name = *name;
            TRY(read(member->value));
        }
        const std::span<Member> members = settle<Member>(size);
        if (repeatsName(members))
            return Error::DuplicateField;
        into.members_ = members.data();
        into.size_ = size;
        into.kind_ = Kind::Object;
        return {};
    }

    // Doesn't grow the block, so the survey must have counted every entry of this same text.
    template <class Entry>
    Entry* push()
    {
        assert(static_cast<std::size_t>(back_ - front_) >= sizeof(Entry));
        Entry* const entry = new (front_) Entry;
        front_ += sizeof(Entry);
        return entry;
    }

    // Moves the last `size` entries from the front to the back, where they stay for good, so
    // pointers to them may be kept. For [1,[2,3]] there is room for 5 values: the inner list moves
    // from slots 2 and 3 to 3 and 4, then the outer one from 0 and 1 to 1 and 2. Old and new place
    // can overlap, hence memmove.
    template <class Entry>
    std::span<Entry> settle(std::size_t size)
    {
        front_ -= size * sizeof(Entry);
        back_ -= size * sizeof(Entry);
        std::memmove(back_, front_, size * sizeof(Entry));
        return {reinterpret_cast<Entry*>(back_), size};
    }

    std::string_view text_;
    Reader reader_;
    Byte* front_ = nullptr;
    Byte* back_ = nullptr;
};

Result<Value> parse(std::string_view text, Arena& arena, const Limits& limits)
{
    constexpr std::size_t longest = std::numeric_limits<std::uint32_t>::max(); // lengths in a Value have 32 bits
    if (text.size() > std::min(limits.bytes, longest))
        return Error::ValueTooLong;
    // A caller may ask for less nesting than deepestNesting but not for more, since building the
    // tree recurses once per level.
    const Survey found = TRY(survey(text, std::min(limits.nesting, deepestNesting), Error::SyntaxError));
    return TreeBuilder(text, arena, limits).build(found);
}

} // namespace korvo::json

namespace korvo {

Result<json::Value> readJsonObject(std::string_view text, Arena& arena)
{
    constexpr std::size_t longest = 1'048'576;
    constexpr std::size_t deepest = 32;
    if (text.empty() || text.size() > longest)
        return Error::ProviderLineLimit;
    if (!isUtf8(text))
        return Error::InvalidUtf8;
    // Runs before the tree is built, so too deep nesting or a stray closing bracket is reported
    // ahead of other mistakes in the grammar. Whether the root is an object is known only after
    // the whole text was read.
    const json::Survey found = TRY(json::survey(text, deepest, Error::InvalidRequest));
    const json::Value root = TRY(json::TreeBuilder(text, arena, {.nesting = deepest}).build(found));
    if (!root.isObject())
        return Error::InvalidProviderMessage;
    return root;
}

Result<json::Value> requiredMember(const json::Value& object, std::string_view name)
{
    if (!object.isObject())
        return Error::InvalidProviderMessage;
    const json::Value* const member = object.find(name);
    if (!member)
        return Error::MissingProviderField;
    return *member;
}

Result<std::string_view> requiredStringMember(const json::Value& object, std::string_view name)
{
    // The view points into the text or the arena and not into the copied Value, so it stays usable
    // after that copy is gone.
    const auto string = TRY(requiredMember(object, name)).string();
    if (!string)
        return Error::InvalidProviderField;
    return *string;
}

} // namespace korvo
