/*
 * Carries out one keyring action for one account and reports the outcome as an exit status.
 * runStoreKeyHelper checks the arguments, turns off core dumps and calls the function from the
 * action table. Standard output gets a key or nothing, so "read" and "create" print only once the
 * key has passed their checks.
 */
#include "host/store/StoreKeyHelper.h"

#include "base/Random.h"
#include "base/Text.h"
#include "host/platform/SecretStore.h"

#include <sys/resource.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// These numbers are a contract between two processes: StoreKeyProviders.cpp compares the exit
// status with its own constants for 0 and 3.
enum Status { done = 0, wrongArguments = 2, missing = 3, failed = 4, locked = 5 };

constexpr std::size_t keyDigits = 64;

Status statusOf(SecretAnswer answer)
{
    switch (answer) {
    case SecretAnswer::done: return done;
    case SecretAnswer::missing: return missing;
    case SecretAnswer::locked: return locked;
    case SecretAnswer::failed: break;
    }
    return failed;
}

// In one write, so that nobody gets a part of a key.
Status print(const SecretBytes& key)
{
    SecretBytes line(keyDigits + 1);
    std::ranges::copy(key.bytes(), line.mutableBytes().begin());
    line.mutableBytes().back() = '\n';
    // 64 digits and the line feed make 65 bytes. A shorter write counts as failed, and the reader
    // turns down a line without its end.
    const ssize_t written = ::write(STDOUT_FILENO, line.bytes().data(), line.size());
    return written == static_cast<ssize_t>(line.size()) ? done : failed;
}

Status readKey(const std::string& account, SecretBytes& key)
{
    const Status status = statusOf(korvo_host_secret_read(storeKeyService, account, key));
    // An item of another length is a failure, not a missing key, so that nobody takes the place
    // for empty.
    return status == done && key.size() != keyDigits ? failed : status;
}

Status read(const std::string& account)
{
    SecretBytes key;
    const Status status = readKey(account, key);
    return status == done ? print(key) : status;
}

Status create(const std::string& account)
{
    Secret<keyDigits / 2> key;
    if (!systemRandom().fill(key.mutableBytes()))
        return failed;
    SecretBytes text(keyDigits);
    writeHex(key, reinterpret_cast<char*>(text.mutableBytes().data()));
    if (const Status written = statusOf(korvo_host_secret_write(storeKeyService, account, text)); written != done)
        return written;
    // A store is about to be encrypted with it: make sure that it can be had again.
    SecretBytes kept;
    if (const Status found = readKey(account, kept); found != done)
        return found;
    // The write alone isn't trusted: what was read back must equal the digits written, or the new
    // key isn't handed out.
    return kept == text ? print(text) : failed;
}

Status remove(const std::string& account)
{
    return statusOf(korvo_host_secret_delete(storeKeyService, account));
}

// Takes an account only to fit the table; the question is about the keyring as a whole.
Status probe(const std::string&)
{
    return korvo_host_secret_available() ? done : missing;
}

struct Action {
    std::string_view name;
    Status (*run)(const std::string& account);
};

constexpr Action actions[] = {{"read", read}, {"create", create}, {"delete", remove}, {"probe", probe}};

} // namespace

int runStoreKeyHelper(std::span<const std::string_view> arguments)
{
    std::array<Byte, 16> id;
    // The account must read as 16 bytes in hexadecimal. `id` serves only this check; the action
    // gets the text.
    if (arguments.size() != 2 || !readHex(arguments[1], id))
        return wrongArguments;
    const auto action = std::ranges::find(actions, arguments[0], &Action::name);
    if (action == std::end(actions))
        return wrongArguments;

    // Has to come before the action, since a crash with a key in memory could otherwise write it
    // to a core file.
    const rlimit noCoreDump = {0, 0};
    if (::setrlimit(RLIMIT_CORE, &noCoreDump) != 0)
        return failed;
    return action->run(std::string(arguments[1]));
}

} // namespace korvo::host
