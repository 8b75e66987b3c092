#pragma once

#include <span>
#include <string_view>

namespace korvo::host {

// "korvo-host store-key-helper ACTION ACCOUNT": the only process that touches the store key's item in the keyring, so
// that a keyring that hangs can be given up on. ACCOUNT is the key's id, ACTION one of
//
//     read      prints the key as 64 digits
//     create    makes a new key, replacing one that is there, and prints it
//     delete    removes it; one that is gone already is fine
//     probe     tells whether there is a keyring at all
//
// It tells all else by what it returns, the process's exit status: 0 done, 2 wrong arguments, 3 no such item (probe: no
// keyring), 4 another failure, 5 the keyring is locked. It never makes the keyring ask anyone.
int runStoreKeyHelper(std::span<const std::string_view> arguments);

} // namespace korvo::host
