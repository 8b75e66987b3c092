/*
 * Keeps a map of keys to raw JSON texts in one file that several processes change. A change takes
 * a lock, reads what the file holds at that moment, puts the changes in, and replaces the file by
 * a rename. Readers need no lock, because a rename shows them either the old file or the new one
 * whole.
 */
#include "client/defaults/DefaultsFile.h"

#include "base/FileDescriptor.h"
#include "base/JsonRecord.h"

#include <chrono>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

namespace korvo {
namespace {

// 16 MiB, or 16,777,216 bytes. A longer file counts as damaged, so the next change sets it aside.
constexpr std::size_t longestFile = 16 << 20;

Result<std::string> readText(const std::filesystem::path& path)
{
    // A missing file reads as an empty object, so a first start is no error.
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file)
        return errno == ENOENT ? Result<std::string>("{}") : Error::StorageFailed;
    // Asks the open file and not the path, so what is checked is what is read.
    struct stat status;
    if (::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return Error::StorageFailed;
    if (static_cast<std::size_t>(status.st_size) > longestFile)
        return Error::SyntaxError;
    std::string text(static_cast<std::size_t>(status.st_size), '\0');
    // The file may have become shorter since its size was taken.
    text.resize(TRY(readUpTo(file.get(), MutableBytes(reinterpret_cast<Byte*>(text.data()), text.size()))));
    return text;
}

Result<DefaultsFile::Values> parse(const std::string& text)
{
    Arena arena;
    const auto tree = json::parse(text, arena);
    if (!tree || !tree->isObject())
        return Error::SyntaxError;
    DefaultsFile::Values values;
    // The values are copied out as text, since the tree lives in the arena, which ends here. Were
    // a name to come twice, the first would stay.
    for (const json::Member& member : tree->members())
        values.emplace(member.name, member.value.raw());
    return values;
}

// A key a line, for people who look into it.
Result<std::string> write(const DefaultsFile::Values& values)
{
    std::string text = "{";
    // Only the first key finds a text of one character, so the comma goes before each later one.
    // Values are JSON already and go in as they are; only the key is quoted.
    for (const auto& [key, value] : values)
        text += fmt::format("{}\n  {}: {}", text.size() > 1 ? "," : "", TRY(json::toText(std::string_view(key))), value);
    return text + "\n}\n";
}

Outcome replace(const std::filesystem::path& path, const std::string& text)
{
    const std::string unfinished = path.string() + ".new"; // whoever has the lock is alone
    // What an interrupted write left is emptied first, a link in this place is refused, and a new
    // file is for its owner alone.
    const FileDescriptor file(::open(unfinished.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file)
        return storageError(errno, Error::StorageFailed);
    TRY(writeAll(file.get(), Bytes(reinterpret_cast<const Byte*>(text.data()), text.size())));
    if (::rename(unfinished.c_str(), path.c_str()) != 0)
        return storageError(errno, Error::StorageFailed);
    return {};
}

} // namespace

std::filesystem::path configurationFolder()
{
    const auto variable = [](const char* name) {
        const char* value = std::getenv(name);
        return std::string(value ? value : "");
    };
    if (const std::string own = variable("KORVO_CONFIG_DIR"); !own.empty())
        return std::filesystem::absolute(own);
    // A relative path is passed over, and HOME decides.
    if (const std::string common = variable("XDG_CONFIG_HOME"); common.starts_with('/'))
        return std::filesystem::path(common) / "korvo";
    return std::filesystem::path(variable("HOME")) / ".config/korvo";
}

// Some people keep their settings elsewhere and have a link here, which then stays one.
DefaultsFile::DefaultsFile(const std::filesystem::path& folder)
{
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    // Follows links to the real file, or else the rename in replace would put a plain file where
    // the link was. It also works before the file exists.
    path_ = std::filesystem::weakly_canonical(folder / "defaults.json", ignored);
    if (path_.empty())
        path_ = folder / "defaults.json";
}

Result<DefaultsFile::Values> DefaultsFile::read() const
{
    return parse(TRY(readText(path_)));
}

Outcome DefaultsFile::change(const Changes& changes) const
{
    // The lock has a file of its own, because defaults.json is another file after each rename and
    // a lock on the old one would keep nobody out.
    const std::string lockName = path_.string() + ".lock";
    const FileDescriptor lock(::open(lockName.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!lock || ::flock(lock.get(), LOCK_EX) != 0)
        return storageError(errno, Error::StorageFailed);

    auto found = read();
    // Only damage goes on from here. A file that can't be read may be whole, and must not be
    // replaced as if it were empty.
    if (!found && found.error() != Error::SyntaxError)
        return found.error();
    if (!found) {
        const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(
            std::chrono::system_clock::now().time_since_epoch());
        const auto aside = path_.parent_path() / fmt::format("defaults.damaged-{}.json", time.count());
        if (::rename(path_.c_str(), aside.c_str()) != 0)
            return Error::StorageFailed;
    }
    const Values old = found ? *std::move(found) : Values();
    Values values = old;
    for (const auto& [key, value] : changes) {
        if (value)
            values.insert_or_assign(key, *value);
        else
            values.erase(key);
    }
    // Nothing is written when nothing differs, such as for a key removed that wasn't there.
    return values == old ? Outcome() : replace(path_, TRY(write(values)));
}

} // namespace korvo
