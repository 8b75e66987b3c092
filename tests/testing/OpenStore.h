#pragma once

#include "host/store/Database.h"
#include "host/store/Store.h"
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
          store_(host::Store::open(database_, host::Store::Access::readWrite).value())
    {
    }

    host::Store& operator*() { return *store_; }
    host::Store* operator->() { return store_.get(); }

private:
    const host::StateFolder folder_;
    host::Database database_;
    const std::unique_ptr<host::Store> store_;
};

} // namespace korvo::testing
