#include "host/store/SealOldSecrets.h"

#include "host/store/Meta.h"
#include "host/store/SealedPlaces.h"

namespace korvo::host {
namespace {

// Rows with a secret in clear, and what becomes of them.
struct OldSecrets {
    Sql select; // the row's name and the secret, some at a time
    Sql update; // the secret of the row of this name
    std::size_t longestName;
    std::string (*context)(std::string_view name);
    Result<SecretBytes> (*read)(std::string_view stored);
};

Result<SecretBytes> readKey(std::string_view stored)
{
    const auto key = decodeHex32Alt(stored);
    return key ? SecretBytes(*key) : Result<SecretBytes>(Error::CorruptStorage);
}

Result<SecretBytes> readText(std::string_view stored)
{
    return SecretBytes(asBytes(stored));
}

const OldSecrets oldSecrets[] = {
    {"SELECT key,value FROM meta WHERE key='remote_secret' AND substr(value,1,6)<>'krvs1:'",
     "UPDATE meta SET value=? WHERE key=?", SIZE_MAX,
     [](std::string_view) { return std::string(remoteSecretContext); }, readKey},

    {"SELECT id,psk FROM remote_invites WHERE length(psk)=64 AND psk NOT GLOB '*[^0-9a-f]*' "
     "AND psk<>'0000000000000000000000000000000000000000000000000000000000000000' ORDER BY id LIMIT 16",
     "UPDATE remote_invites SET psk=? WHERE id=?", 32,
     [](std::string_view invitation) { return invitationContext("remote_invites", invitation); }, readKey},

    {"SELECT id,psk FROM trust_invites WHERE length(psk)=64 AND psk NOT GLOB '*[^0-9a-f]*' "
     "AND psk<>'0000000000000000000000000000000000000000000000000000000000000000' ORDER BY id LIMIT 16",
     "UPDATE trust_invites SET psk=? WHERE id=?", 32,
     [](std::string_view invitation) { return invitationContext("trust_invites", invitation); }, readKey},

    {"SELECT command,result FROM admin_results WHERE substr(result,1,6)<>'krvs1:' "
     "AND instr(result,'\"invitation\":{')>0 ORDER BY command LIMIT 8",
     "UPDATE admin_results SET result=? WHERE command=?", SIZE_MAX, adminResultContext, readText},
};

struct Row {
    std::string name;
    SecretBytes stored;
};

Result<std::vector<Row>> selectRows(Store& store, const OldSecrets& secrets)
{
    std::vector<Row> rows;
    auto found = TRY(store.prepare(secrets.select));
    while (TRY(found.step())) {
        const std::string_view name = found.columnText(0);
        if (found.columnIsNull(0) || name.size() > secrets.longestName)
            return Error::CorruptStorage;
        rows.push_back({std::string(name), SecretBytes(asBytes(found.columnText(1)))});
    }
    return rows;
}

Outcome sealRows(Store& store, const OldSecrets& secrets, const std::vector<Row>& rows, const StoreKeyMaterial& keys,
                 RandomSource& random)
{
    auto transaction = TRY(Transaction::begin(store));
    for (const Row& row : rows) {
        const SecretBytes plain = TRY(secrets.read(row.stored.text()));
        const std::string sealed = TRY(sealText(keys, secrets.context(row.name), random, plain));
        // A row that can't be found by its name would be selected for ever.
        if (TRY(store.execute(secrets.update, sealed, row.name)) != 1)
            return Error::CorruptStorage;
    }
    TRY(writeMetaText(store, "store_scrub", "1"));
    return transaction.commit();
}

// The mark stays until the log is empty, so that a start that was cut short is made up for by the next.
Outcome scrubLog(Store& store)
{
    if (TRY(readMetaText(store, "store_scrub")) != "1")
        return {};
    const bool busy = TRY(store.queryInteger("PRAGMA wal_checkpoint(TRUNCATE)")) != 0;
    if (busy)
        return Error::StorageFailed;
    return writeMetaText(store, "store_scrub", "0");
}

} // namespace

Outcome sealOldSecrets(Store& store, const StoreKeyMaterial& keys, RandomSource& random)
{
    // Zeros take the place of what is replaced, also where SQLite moved a row before.
    TRY(store.runScript("PRAGMA secure_delete=ON"));
    for (const OldSecrets& secrets : oldSecrets) {
        for (auto rows = TRY(selectRows(store, secrets)); !rows.empty(); rows = TRY(selectRows(store, secrets)))
            TRY(sealRows(store, secrets, rows, keys, random));
    }
    TRY(store.runScript("PRAGMA secure_delete=OFF"));
    return scrubLog(store);
}

} // namespace korvo::host
