#pragma once

#include "base/Secret.h"

#include <optional>
#include <string>

// The user's own store for secrets: here the Secret Service of the desktop's keyring. Nothing in this file ever makes
// it show a prompt, as nobody may be there to answer: what would need one is `locked`.
namespace korvo::host {

// An item is found by its service's name and an account's.
inline constexpr const char* storeKeyService = "sh.quib.korvo.host-store.v1";

enum class SecretAnswer {
    done,
    missing, // no such item
    locked,  // it can't be read or written now
    failed,
};

bool korvo_host_secret_available();

// `secret` gets the item's text.
SecretAnswer korvo_host_secret_read(const char* service, const std::string& account, SecretBytes& secret);

// Adds the item or replaces its text.
SecretAnswer korvo_host_secret_write(const char* service, const std::string& account, const SecretBytes& secret);

// An item that was missing already counts as done.
SecretAnswer korvo_host_secret_delete(const char* service, const std::string& account);

} // namespace korvo::host
