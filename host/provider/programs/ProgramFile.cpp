/*
 * Turns a path into an open regular file and a text by which a later change of that file can be
 * noticed. nativeProgram settles which file is meant, then openProgram opens it and takes type,
 * script mark and identity from the one descriptor. The checks after the open therefore speak of
 * the very file that the caller receives.
 */
#include "host/provider/programs/ProgramFile.h"

#include "host/provider/programs/ProgramPath.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

#if defined(__x86_64__)
constexpr std::string_view codexPackage = "codex-linux-x64";
constexpr std::string_view codexTarget = "x86_64-unknown-linux-musl";
#elif defined(__aarch64__)
constexpr std::string_view codexPackage = "codex-linux-arm64";
constexpr std::string_view codexTarget = "aarch64-unknown-linux-musl";
#endif
constexpr std::string_view codexLauncher = "/@openai/codex/bin/codex.js";

// npm puts the package with the native program beside the launcher's, or into any folder above.
std::string codexPackageFolder(std::string_view launcher)
{
    // The nearest folder wins. From /a/node_modules/@openai/codex/bin/codex.js the walk tries bin,
    // codex and @openai, passes over node_modules itself, then tries /a.
    for (std::string_view folder = folderOf(launcher); !folder.empty(); folder = folderOf(folder)) {
        if (lastPart(folder) == "node_modules")
            continue;
        const auto manifest =
            realPath(fmt::format("{}/node_modules/@openai/{}/package.json", folder, codexPackage));
        if (manifest)
            return std::string(folderOf(*manifest));
    }
    // Falls back to the launcher's own package. The subtraction can't wrap, since the caller
    // passes only paths that end in codexLauncher.
    return std::string(launcher.substr(0, launcher.size() - std::string_view("/bin/codex.js").size()));
}

Result<std::string> nativeProgram(const std::string& path)
{
    auto real = realPath(path);
    if (real && real->ends_with(codexLauncher))
        real = realPath(fmt::format("{}/vendor/{}/bin/codex", codexPackageFolder(*real), codexTarget));
    if (!real)
        return Error::ProviderNotReady;
    return real;
}

std::int64_t nanoseconds(const timespec& time)
{
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

std::string signedHex(std::int64_t number)
{
    // Negating after the cast keeps even the smallest number defined; -255 gives "-ff".
    const auto size = number < 0 ? -static_cast<std::uint64_t>(number) : static_cast<std::uint64_t>(number);
    return fmt::format("{}{:x}", number < 0 ? "-" : "", size);
}

std::string identityOf(const struct stat& status)
{
    return fmt::format("{:x}-{:x}-{}-{}", status.st_ino, status.st_size, signedHex(nanoseconds(status.st_mtim)),
                       signedHex(nanoseconds(status.st_ctim)));
}

} // namespace

Result<ProgramFile> openProgram(const std::string& path, Scripts scripts)
{
    ProgramFile program{.path = TRY(nativeProgram(path)), .identity = {}, .file = {}};
    // O_NONBLOCK keeps a FIFO from blocking the open, and O_NOFOLLOW refuses a link that took the
    // resolved file's place.
    program.file = FileDescriptor(::open(program.path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!program.file || ::fstat(program.file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return Error::ProviderNotReady;
    char head[2] = {};
    // A file shorter than two bytes doesn't count as a script.
    if (scripts == Scripts::refused && ::pread(program.file.get(), head, sizeof head, 0) == sizeof head &&
        std::string_view(head, sizeof head) == "#!")
        return Error::ProviderNativeExecutableRequired;
    program.identity = identityOf(status);
    return program;
}

} // namespace korvo::host
