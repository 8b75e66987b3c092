#pragma once

#include "base/FileDescriptor.h"

#include <compare>
#include <fcntl.h>

// The entries of the host's private state directory: opening it, locking it, and asking what lies in it. Nothing here
// follows a link in the last part of a name, waits for a lock, or repairs what it finds: an entry that others can reach
// is `UnsafeStateFile` and stays as it is. Where a disk can be full, that is `StorageFull`.
namespace korvo::host {

// The directory, made for this user alone if it is missing. `InvalidPath` unless the path is absolute,
// `UnsafeStateDirectory` for anything but a private directory.
Result<FileDescriptor> korvo_host_directory(const std::string& path);

// "host.lock": one daemon or offline command at a time, for as long as the descriptor is open. `Busy`.
Result<FileDescriptor> korvo_host_lock(int stateDirectory);
Outcome korvo_host_state_lock(int file);

// Identity of a file or directory, to notice later that it was changed or replaced. The file system is named in a way
// that lasts over restarts, as stamps are kept in records.
struct StateStamp {
    std::uint64_t fileSystem;
    std::uint64_t inode;
    std::uint64_t size;
    std::int64_t modifiedNanoseconds;
    std::int64_t changedNanoseconds;

    bool isSameFile(const StateStamp& other) const { return fileSystem == other.fileSystem && inode == other.inode; }
    friend bool operator==(const StateStamp&, const StateStamp&) = default;
};

enum class StampKind {
    privateDirectory = 1,
    privateFile = 2,
    trustedDirectory = 3, // others can't replace what lies in it: the user's own, or root's with the sticky bit
};

// `UnsafeStateFile` unless the descriptor is of this kind.
Result<StateStamp> korvo_host_state_stamp(int file, StampKind kind);

Result<bool> korvo_host_state_entry(int directory, const std::string& name); // does it exist? `StorageFailed`
Outcome korvo_host_file_safe(int directory, const std::string& name);        // absent or a private file
bool korvo_host_fd_matches_entry(int directory, const std::string& name, int file);

// Makes way for a new listener: removes a socket of this user's, and nothing else.
Outcome korvo_host_state_remove_socket(int directory, const std::string& name);

struct FileMetadata {
    std::uint32_t mode;
    std::uint32_t owner;
    std::uint64_t links;
};
// `FileNotFound` or `StorageFailed`. The flags are those of `fstatat`.
Result<FileMetadata> korvo_host_file_metadata_at(int directory, const std::string& name,
                                                 int flags = AT_SYMLINK_NOFOLLOW);

// Which file a path leads to now, links followed; good while the computer runs.
struct ProgramIdentity {
    std::uint64_t device;
    std::uint64_t inode;
    friend auto operator<=>(const ProgramIdentity&, const ProgramIdentity&) = default;
};
Result<ProgramIdentity> korvo_host_program_identity(const std::string& path); // `FileNotFound`

// Of regular files only; `UnsafeStateFile` for others. The first names the file system as stamps do.
Result<std::uint64_t> korvo_host_file_device(int file);
Result<std::uint64_t> korvo_host_file_size(const std::string& path);

// A database that is only read still needs its log: creates an empty one beside a safe "host.sqlite".
Outcome korvo_host_readonly_wal(int stateDirectory);

// An agent program's credentials, for reading (`FileNotFound` when absent) or to be written anew from the start. Their
// permissions must be exactly 0600.
enum class CredentialsUse : bool { read, write };
Result<FileDescriptor> korvo_host_credentials_file(int directory, const std::string& name, CredentialsUse use);

// The lock of an account's credentials, which programs hold while they use them. It never takes the place of a standard
// stream. `Busy`, `UnsafeStateDirectory`.
Result<FileDescriptor> korvo_host_account_lock(const std::string& accountDirectory);
Result<bool> korvo_host_account_available(const std::string& accountDirectory);

bool korvo_broker_owned_dir(int directory); // a directory of the effective user's

} // namespace korvo::host
