#include "client/store/AppSchema.h"

#include "base/FileDescriptor.h"
#include "database/Database.h"
#include "database/SchemaStep.h"

#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo {
namespace {

struct Text {
    std::string_view name;
    const char* text;
};

constexpr Text texts[] = {
#include "AppSchemaTexts.inc"
};

// The text of schema/NAME.sql; a name that no file has doesn't compile.
consteval const char* script(std::string_view name)
{
    for (const Text& text : texts) {
        if (text.name == name)
            return text.text;
    }
    throw "no such script";
}

constexpr std::int64_t applicationId = 0x4b525643; // "KRVC"
constexpr std::int64_t currentVersion = 3;

constexpr Sql selectFormat = "SELECT user_version,application_id,(SELECT COUNT(*) FROM sqlite_schema) "
                             "FROM pragma_user_version,pragma_application_id";

// 0 for a file without tables; `IncompatibleStorage` for one that isn't ours.
Result<std::int64_t> readVersion(Store& store)
{
    auto row = TRY(store.prepare(selectFormat));
    if (!TRY(row.step()))
        return Error::StorageFailed;
    const std::int64_t version = row.columnInteger(0);
    const std::int64_t application = row.columnInteger(1);
    const bool isNew = version == 0 && application == 0 && row.columnInteger(2) == 0;
    if (!isNew && (version < 1 || version > currentVersion || application != applicationId))
        return Error::IncompatibleStorage;
    return version;
}

// Opens a folder, and makes it for this user alone if it is missing.
Result<FileDescriptor> openFolder(const std::filesystem::path& path)
{
    if (::mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
        return storageError(errno, Error::InvalidPath);
    FileDescriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        return Error::InvalidPath;
    return folder;
}

// The size of the file, 0 if there is none. It is closed to others if it wasn't. Never opened here: closing it would
// drop the locks that another connection of this process has on it.
Result<std::int64_t> closeToOthers(int folder, const std::string& name)
{
    struct stat status;
    if (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? Result<std::int64_t>(0) : Error::StorageFailed;
    if (!S_ISREG(status.st_mode) || status.st_uid != ::getuid() || status.st_nlink != 1)
        return Error::UnsafeStateFile;
    if ((status.st_mode & 07777) != 0600 && ::fchmodat(folder, name.c_str(), 0600, 0) != 0)
        return Error::UnsafeStateFile;
    return status.st_size;
}

// Opening for writing already changes a file, and closing it copies its log back. So look first.
Outcome inspect(Database& database)
{
    const auto store = TRY(Store::open(database, Store::Access::readOnly));
    TRY(readVersion(*store));
    return {};
}

Outcome bringUpToDate(Store& store)
{
    const std::int64_t found = TRY(readVersion(store));
    if (found == 0) {
        auto creation = TRY(Transaction::begin(store));
        TRY(applySchemaStep(store, script("2-new"), 2));
        TRY(applySchemaStep(store, script("3-voice-calls"), 3));
        return creation.commit();
    }
    if (found == 1)
        TRY(applySchemaStep(store, script("2-from-1"), 2));
    if (found < currentVersion)
        TRY(applySchemaStep(store, script("3-voice-calls"), 3));
    return {};
}

} // namespace

Result<std::unique_ptr<Store>> openAppStore(Database& database)
{
    const std::filesystem::path path(database.path());
    const FileDescriptor folder = TRY(openFolder(path.parent_path()));
    // One process at a time: it is let go with the descriptor.
    if (::flock(folder.get(), LOCK_EX) != 0)
        return Error::StorageFailed;

    const std::int64_t size = TRY(closeToOthers(folder.get(), path.filename()));
    constexpr std::int64_t pageSize = 4096;
    const bool hasJournal = TRY(closeToOthers(folder.get(), path.filename().string() + "-journal")) != 0;
    if (hasJournal && size <= pageSize) // its creation was cut short
        TRY(Store::settleJournal(database));
    if (size != 0)
        TRY(inspect(database));
    auto store = TRY(Store::open(database, size == 0 ? Store::Access::create : Store::Access::readWrite));
    TRY(bringUpToDate(*store));
    return store;
}

} // namespace korvo
