#pragma once

#include "database/Database.h"
#include "database/Store.h"
#include "host/store/StoreKeyCreation.h"
#include "tests/testing/RunningHost.h"

namespace korvo::testing {

// A host's store, open beside the host that runs: to look at it, or to play somebody who has the host's key.
class OpenStore {
public:
    explicit OpenStore(const RunningHost& host)
        : folder_(host::StateFolder::open(host.state()).value()),
          database_(host.state() + "/host.sqlite",
                    host::ensureStoreKey({folder_, {}, systemRandom()}, host::StoreKeyRequest::File, {})
                        .value()
                        .keys.pageKey.copy()),
          store_(Store::open(database_, Store::Access::readWrite).value())
    {
    }

    Store& operator*() { return *store_; }
    Store* operator->() { return store_.get(); }

private:
    const host::StateFolder folder_;
    Database database_;
    const std::unique_ptr<Store> store_;
};

} // namespace korvo::testing
