#pragma once

#include "database/Database.h"
#include "host/store/HostIdentity.h"
#include "host/store/Schema.h"
#include "host/store/StoreKeyStatus.h"

namespace korvo::host {

// The host's store, open and ready. Other threads open connections of their own on `database`.
struct HostStore {
    StoreKeyStatus keyStatus;
    StoreKeyMaterial keys;
    std::unique_ptr<Database> database;
    std::unique_ptr<Store> connection; // the event loop's, whose commits never wait for the disk
    HostIdentity identity;
    bool searchable; // whether messages can be searched
};

// Looks at the database when its keys are there and before anything is changed: how thoroughly it has to be checked, or
// why it must not be used. No connection to it is open then.
using InspectStore = std::function<Result<SchemaCheck>(Database& database, const StoreKeyMaterial& keys)>;

struct HostStoreSettings {
    StoreKeyRequest storeKey = StoreKeyRequest::File;
    InspectStore inspect = [](Database&, const StoreKeyMaterial&) { return SchemaCheck::full; };
    RunStoreKeyHelper runHelper;
    std::function<void(std::string_view)> announce = [](std::string_view) {}; // tells a person about a new key
    std::function<void()> wake; // see Durability::start
    std::function<void(const SchemaFormat&)> refuse = [](const SchemaFormat&) {}; // gets a format that isn't known here
};

// Everything between a locked state directory and a store that can be used, in the one order that is right: the key,
// the schema, the secrets that older hosts left in clear, the host's identity, and the thread that brings commits to
// disk. On a new directory each part is made. A start that fails leaves a store that it didn't understand as it was.
Result<HostStore> openHostStore(const StateFolder& state, const HostStoreSettings& settings,
                                RandomSource& random = systemRandom());

} // namespace korvo::host
