/*
 * Feeds arbitrary bytes to the JSON reader as a free tree, as a strict record and as a loosely
 * read one, and aborts when a promise is broken. Each accepted text is written, read and written
 * again, then read once more with little memory. Finally the results are compared, since what one
 * way of reading accepts, another must accept too.
 */
#include "base/JsonRecord.h"

#include "base/Identifier.h"
#include "base/Text.h"

#include <cstdlib>

// Whatever is read must come out as JSON that reads as the same again, and a small arena only ever means `OutOfMemory`.
namespace korvo {
namespace {

enum class Colour : std::int8_t { Red = 1, Green = -2 };
constexpr auto names(Enumeration<Colour>)
{
    return enumeration<Colour>({{"red", Colour::Red}, {"green", Colour::Green}});
}

// Only `b` is required, so `{"b":0}` is the smallest text that reads. `i` holds shapes again and
// so brings in nesting.
struct Shape {
    std::optional<bool> a;
    std::int8_t b = 0;
    std::optional<std::uint64_t> c;
    std::optional<double> d;
    std::string e;
    std::optional<std::array<char, 2>> f;
    std::optional<std::array<Byte, 2>> g;
    std::optional<Colour> h;
    std::vector<Shape> i;
    std::span<const std::string_view> j;
    json::Raw k;
    json::Value l;
};
constexpr auto members(Record<Shape>)
{
    return record(optional("a", &Shape::a), required("b", &Shape::b), optional("c", &Shape::c, quotedWhenLarge),
                  optional("d", &Shape::d), optional("e", &Shape::e), optional("f", &Shape::f),
                  optional("g", &Shape::g), optional("h", &Shape::h), optional("i", &Shape::i),
                  optional("j", &Shape::j), optional("k", &Shape::k), optional("l", &Shape::l));
}

void check(bool holds)
{
    // Not an assert, which would vanish from a build with NDEBUG; the fuzzer reports an abort as a
    // crash.
    if (!holds)
        std::abort();
}

template <class Type>
bool survivesTheRoundTrip(std::string_view text, const json::ReadOptions& options)
{
    Arena arena;
    const auto first = json::read<Type>(text, arena, options);
    if (!first)
        return false;
    const std::string written = json::toText(*first).value();
    check(isUtf8(written));
    const auto second = json::read<Type>(written, arena, options);
    // Compared with the first written text and not with the input, whose white space, for one,
    // need not come back.
    check(second && json::toText(*second) == written);

    std::array<Byte, 200> memory;
    Arena small(memory);
    const auto cramped = json::read<Type>(text, small, options);
    check(cramped || cramped.error() == Error::OutOfMemory);
    return true;
}

} // namespace
} // namespace korvo

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    const std::string_view text = asText({data, size});
    const bool isTree = survivesTheRoundTrip<json::Value>(text, {});
    const bool isRecord = survivesTheRoundTrip<Shape>(text, {});
    const Accept everything = Accept::UnknownMembers | Accept::EnumerationNumbers | Accept::NumbersAsText |
                              Accept::BytesAsText | Accept::NullAsAbsent;
    const bool isLooselyRecord = survivesTheRoundTrip<Shape>(text, {.accept = everything});
    // Accepting more must not lose anything: a text that reads strictly has to read loosely as
    // well, but not the other way round.
    check(isLooselyRecord || !isRecord);

    Arena arena;
    check(!readJsonObject(text, arena) || isTree);
    return 0;
}
