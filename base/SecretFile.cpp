/*
 * Reads a passphrase from a file or standard input, or makes a random one. Both end up in
 * SecretBytes.
 */
#include "base/SecretFile.h"

#include "base/PrivateFile.h"
#include "base/Text.h"

#include <fcntl.h>
#include <unistd.h>

namespace korvo {
namespace {

Result<SecretBytes> readText(int file)
{
    constexpr std::size_t longest = 4096;
    // One byte over the limit: 4097 bytes read mean that the text is too long.
    SecretBytes text(longest + 1);
    text.shorten(TRY(readUpTo(file, text.mutableBytes())));
    if (text.size() > longest)
        return Error::BackupPassphraseFile;
    // "word\r\n" gives 3 + 1 = 4. With nothing but line ends, npos + 1 wraps to 0 and the text is
    // empty.
    text.shorten(text.text().find_last_not_of("\r\n") + 1);
    if (text.empty())
        return Error::BackupPassphraseFile;
    return text;
}

} // namespace

Result<SecretBytes> readSecretFile(const std::string& path)
{
    if (path == "-")
        return readText(STDIN_FILENO);
    // With O_NONBLOCK, opening a FIFO doesn't wait for a writer.
    const FileDescriptor file = openEntry(AT_FDCWD, path, O_RDONLY | O_NONBLOCK);
    if (!file)
        return Error::BackupPassphraseFile;
    TRY(privateFileSize(file.get()));
    return readText(file.get());
}

Result<SecretBytes> generatePassphrase(RandomSource& random)
{
    Secret<24> drawn;
    TRY(random.fill(drawn.mutableBytes()));
    std::string text = base64UrlText(drawn);
    SecretBytes passphrase(asBytes(text));
    // A std::string doesn't clear its memory when it goes.
    wipe({reinterpret_cast<Byte*>(text.data()), text.size()});
    return passphrase;
}

} // namespace korvo
