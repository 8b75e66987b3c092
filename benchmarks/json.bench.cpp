/*
 * Measures reading and writing JSON in bytes per second, with a small request and with a large
 * reply. Overloads of members() and names() describe which JSON member belongs to which field, and
 * json::read and the writers work on the records so described. Texts and records are prepared
 * before the loops. Strings in the records are views, so what they point into has to outlive the
 * record.
 */
#include "base/JsonRecord.h"

#include <benchmark/benchmark.h>

// A request of some 200 bytes, read into a record as wide as the host's own, and a reply of 2 MiB.
namespace korvo {
namespace {

enum class Method : std::uint8_t { List, Input, Stop };
constexpr auto names(Enumeration<Method>)
{
    return enumeration<Method>(
        {{"session.list", Method::List}, {"session.input", Method::Input}, {"session.stop", Method::Stop}});
}

struct Target {
    std::string_view host, session, incarnation;
};
constexpr auto members(Record<Target>)
{
    return record(required("host", &Target::host), required("session", &Target::session),
                  required("incarnation", &Target::incarnation));
}

constexpr std::size_t unused = 130;

// Many members of which a request uses few; `wide` stands for those left out.
struct Request {
    std::string_view id;
    Method op;
    std::optional<std::string_view> command;
    std::optional<Target> target;
    std::optional<std::string_view> data;
    std::uint16_t columns = 80;
    std::optional<std::string_view> wide;
};

// The names run from member_aa to member_ez: 27 gives bb, as 27 / 26 and 27 % 26 are both 1. Nine
// characters are used and the tenth stays zero. The array has static storage, so views of the
// names remain valid.
constexpr auto wideNames = [] {
    std::array<std::array<char, 10>, unused> names{};
    for (std::size_t i = 0; i < unused; ++i)
        names[i] = {'m', 'e', 'm', 'b', 'e', 'r', '_', static_cast<char>('a' + i / 26), static_cast<char>('a' + i % 26)};
    return names;
}();

constexpr auto members(Record<Request>)
{
    // The index sequence unfolds into 130 optional members, which with the six named ones makes
    // 136. They share the field wide, so raising their number widens the description and not the
    // record.
    return []<std::size_t... place>(std::index_sequence<place...>) {
        return record(required("id", &Request::id), required("op", &Request::op),
                      optional("command_id", &Request::command), optional("target", &Request::target),
                      optional("data", &Request::data), optional("columns", &Request::columns),
                      optional(std::string_view(wideNames[place].data(), 9), &Request::wide)...);
    }(std::make_index_sequence<unused>());
}

// Leaves out columns and the 130 extra members, so reading has to cope with many absent ones.
constexpr std::string_view request =
    R"({"id":"17","op":"session.input","command_id":"0f4e1d2c3b4a59687766554433221100","target":{"host":)"
    R"("00112233445566778899aabbccddeeff","session":"ffeeddccbbaa99887766554433221100","incarnation":"3"},"data":"ls -l"})";

struct Event {
    std::uint64_t sequence;
    std::int64_t at;
    std::string_view kind, text;
    std::optional<std::string_view> tool;
};
constexpr auto members(Record<Event>)
{
    return record(required("sequence", &Event::sequence), required("at", &Event::at), required("kind", &Event::kind),
                  required("text", &Event::text), optional("tool", &Event::tool));
}

struct Reply {
    bool ok = true;
    std::vector<Event> events;
};
constexpr auto members(Record<Reply>)
{
    return record(required("ok", &Reply::ok), required("events", &Reply::events));
}

Reply largeReply()
{
    Reply reply;
    // The text holds quotes, a line break and a dash outside ASCII, so strings aren't merely plain
    // characters. Every fourth event names a tool, 2150 of 8600.
    for (std::uint64_t i = 0; i < 8600; ++i)
        reply.events.push_back({i, 1735650000000 + static_cast<std::int64_t>(i), "message",
                                "Three files changed:\n\"reader\", \"writer\" and their tests. All of them pass now, so the next "
                                "step is to measure – and then to tidy up.",
                                i % 4 == 0 ? std::optional<std::string_view>("shell") : std::nullopt});
    return reply;
}

void readRequest(benchmark::State& state)
{
    std::array<Byte, 4096> memory;
    for (auto _ : state) {
        // A new arena in each pass starts over on the same 4096 bytes, so memory use doesn't add
        // up.
        Arena arena(memory);
        benchmark::DoNotOptimize(json::read<Request>(request, arena).value());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(request.size()));
}
BENCHMARK(readRequest);

void writeRequest(benchmark::State& state)
{
    std::array<Byte, 4096> memory;
    // The record may point into this arena, so the arena has to live as long as the loop.
    Arena arena(memory);
    const Request record = json::read<Request>(request, arena).value();
    std::array<Byte, 1024> buffer;
    for (auto _ : state) {
        json::Writer writer(buffer);
        benchmark::DoNotOptimize(writer.value(record).finish().value());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(request.size()));
}
BENCHMARK(writeRequest);

// Run with Reply and with json::Value over the same text, to compare the typed record with the
// generic value.
template <class Type>
void readReply(benchmark::State& state)
{
    const std::string text = json::toText(largeReply()).value();
    for (auto _ : state) {
        Arena arena;
        benchmark::DoNotOptimize(json::read<Type>(text, arena).value());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(readReply<Reply>)->Unit(benchmark::kMillisecond);
BENCHMARK(readReply<json::Value>)->Unit(benchmark::kMillisecond);

void writeReply(benchmark::State& state)
{
    const Reply reply = largeReply();
    std::size_t size = 0;
    for (auto _ : state)
        size = json::toText(reply).value().size();
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(size));
}
BENCHMARK(writeReply)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo
