/*
 * Runs a script in a transaction and commits only if `user_version` then matches; an early return
 * leaves it uncommitted, which undoes the script.
 */
#include "database/SchemaStep.h"

namespace korvo {

Outcome applySchemaStep(Store& store, const char* script, std::int64_t version)
{
    auto transaction = TRY(Transaction::begin(store));
    TRY(store.runScript(script));
    if (TRY(store.queryInteger("PRAGMA user_version")) != version)
        return Error::StorageFailed;
    return transaction.commit();
}

} // namespace korvo
