#include "host/store/HostStore.h"

#include "base/PrivateFile.h"
#include "host/store/SealOldSecrets.h"

#include <fcntl.h>
#include <sys/stat.h>

using namespace std::string_view_literals;

namespace korvo::host {
namespace {

constexpr const char* databaseFile = "host.sqlite";
constexpr std::string_view plainMagic = "SQLite format 3\0"sv;

enum class DatabaseFile { missing, plain, encrypted };

// Only before the first connection is open: closing the file later would drop its locks.
Result<DatabaseFile> inspectDatabase(int folder)
{
    for (const char* name : {"host.sqlite", "host.sqlite-wal", "host.sqlite-shm", "host.sqlite-journal"})
        TRY(requirePrivateOrAbsent(folder, name));
    const FileDescriptor file = openEntry(folder, databaseFile, O_RDONLY);
    if (!file)
        return errno == ENOENT ? Result<DatabaseFile>(DatabaseFile::missing) : Error::UnsafeStateFile;
    std::array<Byte, plainMagic.size()> start;
    const std::size_t length = TRY(readUpTo(file.get(), start));
    if (length == 0)
        return DatabaseFile::missing; // a start that was cut short got no further
    return asText(Bytes(start).first(length)) == plainMagic ? DatabaseFile::plain : DatabaseFile::encrypted;
}

// A new key would not open a database that is there already.
Outcome checkHeaderFits(const StateFolder& state)
{
    const DatabaseFile database = TRY(inspectDatabase(state.folder()));
    const auto header = TRY(loadStoreHeader(state.folder()));
    if (database == DatabaseFile::plain || (header && header->pages == StorePageCipher::None))
        return Error::StorePlaintext;
    if (database == DatabaseFile::encrypted && !header)
        return Error::StoreHeaderMissing;
    return {};
}

// 0 when there is none.
std::uint64_t sizeOf(int folder, const char* name)
{
    struct stat status;
    return ::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
}

// Whether SQLite has to deal with a journal before the database can be read. Only a first start that was cut short
// leaves one, beside a database of a single page. Any other is of another time: SQLite would write its records into
// this database, and cut off all that the other one didn't have yet.
Result<bool> findJournal(int folder)
{
    constexpr std::array<Byte, 8> magic = {0xd9, 0xd5, 0x05, 0xf9, 0x20, 0xa1, 0x63, 0xd7};
    constexpr std::uint64_t pageSize = 4096;
    const FileDescriptor file = openEntry(folder, "host.sqlite-journal", O_RDONLY);
    if (!file)
        return errno == ENOENT ? Result<bool>(false) : Error::UnsafeStateFile;
    std::array<Byte, 28> start{};
    const std::size_t length = TRY(readUpTo(file.get(), start));
    const std::uint64_t size = sizeOf(folder, databaseFile);
    if (length >= 20 && std::ranges::equal(Bytes(start).first<8>(), magic)) {
        const auto number = [&](std::size_t place) { return loadBigEndian<std::uint32_t>(&start[place]); };
        const std::uint64_t records = number(8);
        const std::uint64_t sizeBefore = std::uint64_t{number(16)} * number(24); // pages and their size
        const bool isNew = size <= pageSize && sizeOf(folder, "host.sqlite-wal") == 0;
        if (records != 0 || (sizeBefore < size && !isNew))
            return Error::StrayRollbackJournal;
    }
    return size != 0; // whoever makes the database removes it
}

Result<SchemaFormat> readFormat(Database& database)
{
    return readVersionAndDigest(*TRY(Store::open(database, Store::Access::readOnly)));
}

} // namespace

Result<HostStore> openHostStore(const StateFolder& state, const HostStoreSettings& settings, RandomSource& random)
{
    TRY(checkHeaderFits(state));
    const bool journal = TRY(findJournal(state.folder()));
    const StoreKeyContext context{state, settings.runHelper, random};
    OpenedStoreKey key = TRY(ensureStoreKey(context, settings.storeKey, settings.announce));

    auto database = std::make_unique<Database>(state.path() + '/' + databaseFile, key.keys.pageKey.copy());
    if (journal)
        TRY(Store::settleJournal(*database));
    auto migrated = migrateSchema(*database, TRY(settings.inspect(*database, key.keys)));
    if (!migrated && migrated.error() == Error::IncompatibleStorage)
        settings.refuse(TRY(readFormat(*database)));
    auto connection = TRY(std::move(migrated));
    TRY(createTrustDeviceTables(*connection));
    const bool searchable = createSearchTable(*connection);
    TRY(sealOldSecrets(*connection, key.keys, random));
    HostIdentity identity = TRY(ensureHostIdentity(*connection, key.keys, random));

    TRY(database->durability().start(TRY(Store::open(*database, Store::Access::readWrite)), settings.wake));
    connection->setCommits(Store::Commits::returnAtOnce);
    return HostStore{storeKeyStatus(state, key.header, settings.storeKey), std::move(key.keys), std::move(database),
                     std::move(connection), std::move(identity), searchable};
}

} // namespace korvo::host
