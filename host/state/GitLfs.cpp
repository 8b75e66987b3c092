/*
 * Installs a private copy of a program after comparing its digest with the pinned one, along with
 * a small shell script that runs it as a filter. The program is read into memory once, and the
 * same bytes are hashed and written, so a change to the installed file in between can't slip in.
 * The returned object owns both files and unlinks them when it ends.
 */
#include "host/state/GitLfs.h"

#include "base/Hash.h"
#include "base/PrivateFile.h"
#include "base/Text.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t largestProgram = 64 << 20;

// Either case, as people copy digests from anywhere.
Result<ByteVector> readDigest(std::string_view text)
{
    std::string digits(text);
    std::ranges::transform(digits, digits.begin(), [](char digit) {
        return digit >= 'A' && digit <= 'F' ? static_cast<char>(digit - 'A' + 'a') : digit;
    });
    // Exactly 64 digits make the 32 bytes of a SHA-256; anything else is an invalid pin.
    auto digest = readHex(digits);
    if (!digest || digest->size() != Sha256::size)
        return Error::InvalidGitLFSPin;
    return digest;
}

Result<ByteVector> readProgram(std::span<const char* const> places)
{
    // Only the first place that can be run counts: if its digest is wrong, later places aren't
    // tried.
    const auto place = std::ranges::find_if(places, [](const char* path) { return ::access(path, X_OK) == 0; });
    if (place == places.end())
        return Error::GitLFSUnavailable;
    // Links are followed, as package managers install programs by them.
    const FileDescriptor file(::open(*place, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return Error::GitLFSUnavailable;
    if (static_cast<std::size_t>(status.st_size) > largestProgram)
        return Error::InvalidGitLFSPin;
    ByteVector program(static_cast<std::size_t>(status.st_size));
    // The file may have become shorter since its size was taken.
    program.resize(TRY(readUpTo(file.get(), program)));
    return program;
}

// A name that the next start removes should this process not get to it.
Result<std::string> writeExecutable(const StateFolder& state, Bytes content, RandomSource& random)
{
    const std::string name = std::string(unfinishedRecordPrefix) + hexText(TRY(random.draw<16>()));
    // The mode lets the owner read and run the file but not write it; this descriptor can still
    // write, as the mode only governs later opens.
    const FileDescriptor file = openEntry(state.folder(), name, O_WRONLY | O_CREAT | O_EXCL, 0500);
    if (!file)
        return storageError(errno, Error::StateRecordWriteFailed);
    // A partly written file is removed at once, since no object owns it yet.
    if (const Outcome written = writeAll(file.get(), content); !written) {
        ::unlinkat(state.folder(), name.c_str(), 0);
        return written.error();
    }
    return state.path() + '/' + name;
}

std::string quotedForShell(const std::string& path)
{
    // A quote inside closes the string, adds an escaped quote and opens it again: a'b becomes
    // 'a'\''b'.
    std::string quoted = "'";
    for (const char character : path)
        quoted += character == '\'' ? std::string("'\\''") : std::string(1, character);
    return quoted + "'";
}

} // namespace

Result<PinnedGitLfs> PinnedGitLfs::install(const StateFolder& state, std::string_view digestText, RandomSource& random,
                                           std::span<const char* const> places)
{
    const ByteVector expected = TRY(readDigest(digestText));
    const ByteVector program = TRY(readProgram(places));
    if (!std::ranges::equal(digest<Sha256>(Bytes(program)), expected))
        return Error::InvalidGitLFSPin;

    // Exists before the files do, so that its destructor removes the program if writing the script
    // fails.
    PinnedGitLfs pinned;
    pinned.program_ = TRY(writeExecutable(state, program, random));
    const std::string script = "#!/bin/sh\nexec " + quotedForShell(pinned.program_) + " filter-process\n";
    pinned.filter_ = TRY(writeExecutable(state, asBytes(script), random));
    return pinned;
}

PinnedGitLfs::~PinnedGitLfs()
{
    // The paths are empty after a move, or where installing stopped early.
    for (const std::string& path : {program_, filter_}) {
        if (!path.empty())
            ::unlink(path.c_str());
    }
}

} // namespace korvo::host
