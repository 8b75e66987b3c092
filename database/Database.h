#pragma once

#include "base/Secret.h"
#include "database/Durability.h"
#include "database/StatementCache.h"

#include <functional>
#include <mutex>
#include <optional>
#include <string>

namespace korvo {

using PageKey = Secret<32>;

// A database's file and what all connections of the process to it share. It must outlive them. With a key its pages are
// encrypted, without one the file is plain.
//
// While one of them is open, the process must not open and close the file or its "-shm" by other means: closing would
// drop the locks that SQLite holds on it.
class Database {
public:
    explicit Database(std::string path, std::optional<PageKey> key = std::nullopt)
        : path_(std::move(path)), key_(std::move(key)), durability_(path_)
    {
    }

    const std::string& path() const { return path_; }
    const std::optional<PageKey>& key() const { return key_; }

    Durability& durability() { return durability_; }
    StatementCache& statements() { return statements_; }

    // Held by the connection that writes. Readers never take it.
    std::mutex& writer() { return writer_; }

    // Taken before `writer` by those whose commits wait for the disk anyway. So at most one of them is ahead of the
    // event loop, and they can be held up without it.
    std::mutex& patientWriter() { return patientWriter_; }

    // Where the lines go that a transaction leaves to the program's log.
    std::function<void(std::string_view)> log = [](std::string_view) {};

private:
    const std::string path_;
    const std::optional<PageKey> key_;
    std::mutex writer_;
    std::mutex patientWriter_;
    StatementCache statements_;
    Durability durability_;
};

} // namespace korvo
