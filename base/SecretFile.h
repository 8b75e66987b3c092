#pragma once

#include "base/Random.h"
#include "base/Secret.h"

#include <string>

// Secrets that people hand to the command line.
namespace korvo {

// A passphrase or key as text, without the line ends behind it, from a private file or, for "-", from standard input.
// `BackupPassphraseFile` when there is no text in it or more than 4096 bytes, `UnsafeStateFile` when others can read it.
Result<SecretBytes> readSecretFile(const std::string& path);

// 32 letters, digits, "-" and "_", from 24 random bytes.
Result<SecretBytes> generatePassphrase(RandomSource& random);

} // namespace korvo
