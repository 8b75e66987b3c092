#pragma once

#include "base/FileDescriptor.h"
#include "base/Random.h"
#include "base/Secret.h"

#include <optional>

struct stat;

// The host keeps its secrets and its bookkeeping in small private files: regular ones that belong to the user who runs
// the program, are closed to everyone else, have one name and are never reached through a link. A file that isn't so is
// `UnsafeStateFile`: it is neither read nor replaced nor repaired. All of this goes by what the file's status says, as
// root is never refused an open.
namespace korvo {

bool isPrivateFile(const struct stat& status);
bool isPrivateFolder(const struct stat& status);

// The size of an open file that is private, or `UnsafeStateFile`.
Result<std::size_t> privateFileSize(int file);

// `UnsafeStateFile` when something that isn't a private file has this name.
Outcome requirePrivateOrAbsent(int folder, const std::string& name);

// The whole file, or nothing if there is none. `InvalidStateRecord` when it is empty or longer than `limit`.
Result<std::optional<SecretBytes>> readPrivateStateFile(int folder, const std::string& name, std::size_t limit);

// Whether the record must outlast a power failure from the moment on when it is written.
enum class Durable : bool { no, yes };

// Puts a private file in the place of `name`. After a crash at any moment that name has the old content or the new one,
// whole. `UnsafeStateFile` when something that isn't a private file has that name; `StorageFull`, `AssetFlushFailed` or
// `StateRecordWriteFailed` when it can't be written.
// Until then its name is `unfinished` and 32 hexadecimal digits; after a crash one may be left, and can be removed.
inline constexpr std::string_view unfinishedRecordPrefix = ".korvo-record-";
Outcome writeRecordFile(int folder, const std::string& name, Bytes content, RandomSource& random,
                        Durable durable = Durable::yes, std::string_view unfinished = unfinishedRecordPrefix);

enum class Lock : bool { shared, exclusive };

// Nobody waits for a lock: one that another process holds is `Busy`. It is let go with the last copy of the descriptor.
Outcome lockFile(int file, Lock lock = Lock::exclusive);

// Opens or creates a private file and locks it. `UnsafeStateFile`, `StorageFull` or `Busy`.
Result<FileDescriptor> openLocked(int folder, const std::string& name, Lock lock = Lock::exclusive);

} // namespace korvo
