#pragma once

#include "base/Random.h"
#include "base/Secret.h"

#include <string>

// Secrets that people hand to the command line.
namespace korvo {

// A passphrase or key as text, without the line ends behind it, from a private file or, for "-", from standard input.
// `BackupPassphraseFile` without any text or with more than 4096 bytes, `UnsafeStateFile` when the file isn't private.
Result<SecretBytes> readSecretFile(const std::string& path);

// 32 letters, digits, "-" and "_", from 24 random bytes.
Result<SecretBytes> generatePassphrase(RandomSource& random);

} // namespace korvo
