/*
 * Keeps three objects in memory, the replica, the history and the screen, in step with two SQLite
 * tables. The constructor of Client rebuilds them from what was last committed, follow asks for
 * page after page, and take puts each page into one transaction with the new cursor and both
 * checkpoints. The history and the replica are told that a page is settled only after COMMIT. A
 * client killed before that leaves the old cursor with the old checkpoints, so the next one asks
 * for the same page again. show runs last, when nothing new is left.
 */
#include "core/korvo_core.h"
#include "tests/records/client/Database.h"
#include "tests/records/client/HostSocket.h"

#include <array>
#include <memory>
#include <span>
#include <string>

// A client made of nothing but the exported C functions and a SQLite file:
//
//     session-client SOCKET SESSION DATABASE
//
// It asks the host for whatever is new of one session, which it is told as the 96 digits of its target. Each page goes
// through the replica, into the history and to the screen, and all that is stored of it is stored at once. It says
// "step" wherever it might be killed. When it has everything it lists what is on the screen, from top to bottom, and
// what is in the database: "shown ID DESCRIPTION|TEXT", "stored ID DESCRIPTION|TEXT".

namespace {

using Bytes = Database::Bytes;

// Leaves without unwinding, so an open transaction is never committed and the next run starts from
// the one before.
void must(korvo_status status, const char* what)
{
    if (status == KORVO_SUCCESS)
        return;
    std::fprintf(stderr, "%s: status %u\n", what, status);
    std::exit(1);
}

void step()
{
    std::puts("step");
    // Output to a pipe is buffered, so without this the test would read the word long after the
    // place that it stands for.
    std::fflush(stdout);
}

// The bytes as they lie in memory, to be copied back into the same type. This suits plain values
// without pointers that have to outlive the process.
template <class Value>
Bytes bytesOf(const Value& value)
{
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&value);
    return {bytes, bytes + sizeof value};
}

void* allocate(void*, std::size_t size, std::size_t alignment)
{
    // aligned_alloc wants a multiple of the alignment: 20 bytes aligned to 16 become (20 + 15) /
    // 16 * 16 = 32, while 32 stay 32.
    return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}
void release(void*, void* memory, std::size_t, std::size_t)
{
    std::free(memory);
}

// Room for an object whose size is known only when the library is asked. It is made of 64-bit
// words for the sake of alignment, and turns into the plain pointer that the C functions take.
struct State {
    explicit State(std::size_t size) : size(size), memory(std::make_unique<std::uint64_t[]>(size / 8)) {}
    operator void*() const { return memory.get(); }

    std::size_t size;
    std::unique_ptr<std::uint64_t[]> memory;
};

// All that a person may see of an item, but for its text: "kind=2 role=0 … turn=command-1 …".
Bytes describe(const korvo_projection_item& item)
{
    // The tests look for these names with their numbers, so a name changed here has to be changed
    // there as well.
    const std::pair<const char*, std::int64_t> codes[] = {
        {"kind", item.kind},       {"role", item.role},           {"phase", item.phase},
        {"risk", item.risk},       {"step", item.step_state},     {"tool_status", item.tool_status},
        {"outcome", item.outcome}, {"exit_code", item.exit_code}, {"request_state", item.request_state},
    };
    const std::pair<const char*, korvo_text> texts[] = {
        {"turn", item.turn_id},  {"name", item.name},     {"path", item.path},
        {"diff", item.diff},     {"output", item.output}, {"command", item.command},
        {"answer", item.answer}, {"detail", item.detail}, {"risk_reason", item.risk_reason},
    };
    std::string words;
    for (const auto& [name, code] : codes)
        words.append(name).append("=").append(std::to_string(code)).append(" ");
    // A text comes with its length and is added by it. An empty one still leaves its name, as in
    // "diff= ", so all descriptions have the same fields in the same order.
    for (const auto& [name, text] : texts)
        words.append(name).append("=").append(text.bytes, text.length).append(" ");
    return {words.begin(), words.end()};
}

class Client {
public:
    Client(const char* database, const korvo_target& target) : database_(database), target_(target)
    {
        // No saved cursor means a new database, and the cursor stays 0.
        if (const Bytes saved = load("cursor"); !saved.empty())
            std::memcpy(&cursor_, saved.data(), sizeof cursor_);
        // The replica has no checkpoint of its own; the cursor is all that it is given to go on
        // from.
        must(korvo_replica_init(replica_, replica_.size), "replica");
        must(korvo_replica_bind(replica_, &target_, cursor_), "binding");

        const korvo_history_config historyConfig{1, 0, nullptr, allocate, release, 33'554'432};
        // Empty on the first run, and then handed over with a length of 0.
        const Bytes history = load("history");
        must(korvo_history_init(history_, history_.size, &historyConfig, &target_, history.data(), history.size()),
             "history");

        const korvo_projection_config screenConfig{nullptr, allocate, release, 67'108'864, 512};
        const Bytes screen = load("screen");
        must(korvo_projection_init(screen_, screen_.size, &screenConfig), "projection");
        // The checkpoint was saved in the same transaction as the cursor, so the two belong
        // together. Without one the screen starts out empty at 0.
        must(screen.empty() ? korvo_projection_reset(screen_, &target_, 0)
                            : korvo_projection_restore(screen_, &target_, cursor_, screen.data(), screen.size()),
             "restoring the screen");
    }

    // This body runs before the members are destroyed, so the memory of all three objects is still
    // there while they are taken down.
    ~Client()
    {
        korvo_projection_deinit(screen_);
        korvo_history_deinit(history_);
        korvo_replica_deinit(replica_);
    }

    // Every other page in the other form of answers.
    void follow(HostSocket& host, std::string_view session)
    {
        // The 96 digits are three ids of 32, starting at 0, 32 and 64: host, session and
        // incarnation.
        const auto id = [&](int number) { return std::string(session.substr(number * 32, 32)); };
        const std::string target =
            R"({"host":")" + id(0) + R"(","session":")" + id(1) + R"(","incarnation":")" + id(2) + "\"}";
        // The loop flips this before it asks: a cursor of 4 begins with the binary form and one of
        // 5 with the other. Clients that start again at different places thus vary the form too,
        // even if they live for one page only.
        bool binary = cursor_ % 2 == 1;
        do
            binary = !binary;
        // The request is put together anew each time, since take has moved the cursor. A page
        // without anything new ends the loop.
        while (take(host.ask(R"({"id":"sync","op":"session.sync","after":)" + std::to_string(cursor_) +
                             R"(,"binary_sync":)" + (binary ? "true" : "false") + R"(,"target":)" + target + "}")));
    }

    void show()
    {
        // An item opens a line and its text is added behind it. Turns are left out.
        const korvo_projection_visitor visitor{
            .context = nullptr,
            .turn = [](void*, const korvo_projection_turn*) {},
            .item = [](void*, const korvo_projection_item* item) {
                beginLine("shown", item->id, describe(*item));
            },
            .text = [](void*, std::uint32_t, const std::uint8_t* text, std::size_t length) { print({text, length}); },
        };
        const auto reused = [](void*, std::uint32_t, std::uint64_t, std::uint32_t) {};
        korvo_projection_changes changes;
        must(korvo_projection_visit_changes(screen_, {}, &visitor, reused, &changes), "screen");
        // Sorted by id, so that two databases with the same items give the same list whatever
        // order they were written in.
        database_.query("SELECT id, words, text FROM item ORDER BY id", {}, [](auto column) {
            beginLine("stored", column(0).data(), column(1)), print(column(2));
        });
        // Ends the last line, as lines begin with their line break and don't end with one. The
        // listing therefore starts with a blank line, by which the test knows that no more steps
        // come.
        std::puts("");
    }

private:
    // False when there was nothing new.
    bool take(const Bytes& answer)
    {
        Bytes scratch(131'072), batch(16'384);
        korvo_fleet_page_result page;
        // The name and its length of 4 are those of the "id" in the request.
        must(korvo_fleet_page(answer.data(), answer.size(), reinterpret_cast<const std::uint8_t*>("sync"), 4, &target_,
                              cursor_, scratch.data(), scratch.size(), batch.data(), batch.size(), &page),
             "page");
        if (page.length == 0)
            return false;
        std::uint32_t mask = 0;
        korvo_plan_token plan;
        // The plan is prepared here but committed only at the very end, after the database has the
        // page.
        must(korvo_replica_prepare(replica_, target_.host, batch.data(), page.length, &mask, &plan), "batch");
        std::array<korvo_event, 32> events;
        std::size_t count = 0;
        must(korvo_stream_decode(batch.data(), page.length, events.data(), events.size(), &count), "events");
        // Nothing has been written yet, so dying here merely means asking for the page again.
        step();

        // Takes the write lock at once and not at the first write.
        database_.run("BEGIN IMMEDIATE");
        const korvo_history_sink sink{this, lookup, store};
        // Has to come after BEGIN, since the sink reads and writes rows of items while the history
        // takes in the page.
        must(korvo_history_prepare_reporting(history_, events.data(), count, &sink, nullptr), "history page");
        // This changes the screen in memory alone. If the client dies, the change is lost together
        // with the transaction, and the older checkpoint fits the older cursor.
        for (const korvo_event& event : std::span(events).first(count))
            must(korvo_projection_feed(screen_, &event), "event");
        cursor_ = page.cursor;
        // Cursor and checkpoints go in with the rows. A cursor saved without them would skip this
        // page for good, and rows without the cursor would get their text added a second time.
        save("cursor", bytesOf(cursor_));
        save("history", checkpoint([&](auto... room) { return korvo_history_checkpoint(history_, 1, room...); }));
        save("screen", checkpoint([&](auto... room) { return korvo_projection_checkpoint(screen_, room...); }));
        // Everything is written but nothing committed; SQLite rolls it all back when the next
        // client opens the file.
        step();
        database_.run("COMMIT");
        // The page is kept, though the objects in memory haven't heard of it yet. A client that
        // starts after a death here builds them from the committed state and needs no such word.
        step();
        must(korvo_history_resolve(history_, KORVO_STORAGE_COMMITTED), "committed history");
        must(korvo_replica_commit(replica_, &plan), "committed plan");
        return true;
    }

    static void beginLine(const char* where, const std::uint8_t* id, const Bytes& description)
    {
        std::printf("\n%s ", where);
        // Two digits for each of the 32 bytes, the 64 by which the test cuts the line.
        for (int i = 0; i < 32; ++i)
            std::printf("%02x", id[i]);
        std::putchar(' '), print(description), std::putchar('|');
    }

    // A line break comes out as a backslash and an n, so that an item stays on one line however
    // long its text is.
    static void print(std::span<const std::uint8_t> text)
    {
        for (const std::uint8_t byte : text)
            byte == '\n' ? std::fputs("\\n", stdout) : std::putchar(byte);
    }

    // Both kinds of checkpoint tell first how long they are.
    static Bytes checkpoint(auto write)
    {
        // The first call gets no room and is made for the size alone, so its status is ignored.
        // The second has exactly that much room and must succeed.
        std::size_t size = 0;
        write(static_cast<std::uint8_t*>(nullptr), std::size_t{0}, &size);
        Bytes bytes(size);
        must(write(bytes.data(), bytes.size(), &size), "checkpoint");
        return bytes;
    }

    // Empty when nothing was saved under the name, by which the constructor recognizes a first
    // run.
    Bytes load(const char* name) { return database_.find("SELECT value FROM state WHERE name = ?", key(name)); }
    void save(const char* name, const Bytes& value)
    {
        database_.run("REPLACE INTO state VALUES(?, ?)", {key(name), value});
    }
    // Names are bound as blobs, like all values here. SQLite never holds a blob equal to a text,
    // so a name written as text into a statement would not find its row.
    static Bytes key(std::string_view name) { return {name.begin(), name.end()}; }

    // Answers 0 with the entry when there is a row, and 1 when there is none.
    static std::uint32_t lookup(void* client, const korvo_target*, std::uint32_t keyKind, const std::uint8_t* key,
                                std::size_t keyLength, korvo_history_entry* entry, std::uint8_t* metadata,
                                std::size_t capacity, std::uint64_t* length)
    {
        std::uint32_t answer = 1;
        const char* const statement = keyKind == KORVO_HISTORY_ITEM_ID
                                          ? "SELECT entry, metadata FROM item WHERE id = ?"
                                          : "SELECT entry, metadata FROM item WHERE request = ?";
        static_cast<Client*>(client)->database_.query(statement, {Bytes(key, key + keyLength)}, [&](auto column) {
            const Bytes stored = column(1);
            std::memcpy(entry, column(0).data(), sizeof *entry);
            *length = stored.size();
            // The metadata is copied only into room of exactly its size. The length is told in any
            // case, so a caller with other room learns what it needs.
            if (capacity == stored.size())
                std::memcpy(metadata, stored.data(), stored.size());
            answer = 0;
        });
        return answer;
    }

    // Writes the whole row anew, within the transaction that take has opened.
    static std::uint32_t store(void* client, const korvo_history_entry* entry, const korvo_projection_item* fields,
                               const std::uint8_t* metadata, std::size_t length, std::int32_t change,
                               const std::uint8_t* text, std::size_t textLength)
    {
        Database& database = static_cast<Client*>(client)->database_;
        const Bytes id(entry->id, entry->id + 32);
        // Unless the text is replaced, the new piece goes behind what is stored: "1 2" and " 3"
        // become "1 2 3". This is why a page must not be stored twice.
        Bytes said = change == KORVO_TEXT_REPLACE ? Bytes() : database.find("SELECT text FROM item WHERE id = ?", id);
        said.insert(said.end(), text, text + textLength);
        const korvo_text& request = fields->request_id;
        // The request's id is kept only while the entry is pending, so afterwards a lookup by
        // request no longer finds the item.
        database.run("REPLACE INTO item VALUES(?, ?, ?, ?, ?, ?)",
                     {id, entry->pending ? Bytes(request.bytes, request.bytes + request.length) : Bytes(),
                      bytesOf(*entry), Bytes(metadata, metadata + length), describe(*fields), said});
        // A client may die here with some rows of a page written and others not, which the
        // rollback undoes.
        step();
        return 0;
    }

    Database database_;
    korvo_target target_;
    std::uint64_t cursor_ = 0;
    State replica_{korvo_replica_size()};
    State history_{korvo_history_size()};
    State screen_{korvo_projection_size()};
};

} // namespace

int main(int, char** arguments)
{
    const std::string session = arguments[2];
    korvo_target target;
    // Two digits make a byte, so "0a" becomes 10, and the bytes fill the target in the order in
    // which they lie in memory.
    for (std::size_t byte = 0; byte < sizeof target; ++byte)
        reinterpret_cast<std::uint8_t*>(&target)[byte] =
            static_cast<std::uint8_t>(std::stoi(session.substr(byte * 2, 2), nullptr, 16));
    HostSocket host(arguments[1]);
    Client client(arguments[3], target);
    client.follow(host, session);
    client.show();
}
