#pragma once

#include "database/Store.h"
#include "host/store/SchemaSteps.h"

// The tables of the host's database, and how they came to be what they are: step by step, each in a transaction of its
// own, so that a start that was cut short goes on where it stopped.
namespace korvo::host {

// Which schema a database says it has: its `user_version` and the tag in `meta`. Version 0 is one without tables.
struct SchemaFormat {
    std::int64_t version = 0;
    std::string tag;

    // Whether this host has such databases or can bring them up to date.
    bool isKnown() const;

    friend bool operator==(const SchemaFormat&, const SchemaFormat&) = default;
};

Result<SchemaFormat> readVersionAndDigest(Store& store);

// `quick` spares a database of the current version the check of every page; for one that was closed cleanly.
enum class SchemaCheck { full, quick };

// Opens the host's database with today's schema, making or migrating it as needed, and settles what the last run of
// the host left unfinished. A database that this host doesn't know is `IncompatibleStorage`, a damaged one
// `CorruptStorage`; both stay as they are.
Result<std::unique_ptr<Store>> migrateSchema(Database& database, SchemaCheck check);

// The devices and invitations of the host's trust generations.
Outcome createTrustDeviceTables(Store& store);

// The index over the messages of all sessions. Without it the host serves everything but search.
bool createSearchTable(Store& store);

} // namespace korvo::host
