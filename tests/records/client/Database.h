#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

// Just enough of SQLite for a client's few tables. Whatever fails ends the program.
class Database {
public:
    using Bytes = std::vector<std::uint8_t>;

    explicit Database(const char* path)
    {
        check(sqlite3_open(path, &database_));
        run("PRAGMA synchronous=OFF"); // what is killed is this program, not the computer
        run("CREATE TABLE IF NOT EXISTS state(name TEXT PRIMARY KEY, value BLOB)");
        run("CREATE TABLE IF NOT EXISTS item(id BLOB PRIMARY KEY, request TEXT, entry BLOB, metadata BLOB, words BLOB, "
            "text BLOB)");
    }
    ~Database() { sqlite3_close(database_); }
    Database(const Database&) = delete;

    // Runs a statement with these values, and hands over each row that it gives.
    template <class Row>
    void query(const char* statement, std::initializer_list<Bytes> values, Row row)
    {
        sqlite3_stmt* prepared = nullptr;
        check(sqlite3_prepare_v2(database_, statement, -1, &prepared, nullptr));
        int place = 0;
        for (const Bytes& value : values)
            check(sqlite3_bind_blob(prepared, ++place, value.empty() ? "" : static_cast<const void*>(value.data()),
                                    static_cast<int>(value.size()), SQLITE_TRANSIENT));
        int step;
        while ((step = sqlite3_step(prepared)) == SQLITE_ROW)
            row([&](int column) {
                const auto* const bytes = static_cast<const std::uint8_t*>(sqlite3_column_blob(prepared, column));
                return Bytes(bytes, bytes + sqlite3_column_bytes(prepared, column));
            });
        check(step == SQLITE_DONE ? SQLITE_OK : step);
        check(sqlite3_finalize(prepared));
    }

    void run(const char* statement, std::initializer_list<Bytes> values = {})
    {
        query(statement, values, [](auto) {});
    }

    // One value, empty when there is none.
    Bytes find(const char* statement, const Bytes& key)
    {
        Bytes found;
        query(statement, {key}, [&](auto column) { found = column(0); });
        return found;
    }

private:
    void check(int result)
    {
        if (result == SQLITE_OK)
            return;
        std::fprintf(stderr, "%s\n", sqlite3_errmsg(database_));
        std::exit(1);
    }

    sqlite3* database_ = nullptr;
};
