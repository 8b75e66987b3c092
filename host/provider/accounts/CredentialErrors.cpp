/*
 * Writes an error as a line of JSON and finds such a line again in mixed output. Both directions
 * go through the same table and lineOf(), so reading means comparing each trimmed line with the
 * exact text that writing would give. Several errors can share a word, so the error read may
 * differ from the one written.
 */
#include "host/provider/accounts/CredentialErrors.h"

#include <algorithm>

namespace korvo::host {
namespace {

using enum Error;

struct Word {
    std::string_view word;
    Error error; // that the host reads from it
};
// The first entry is also what credentialErrorLine() falls back to, so "storage" has to stay at
// the top.
constexpr Word words[] = {
    {"storage", AccountStorage},
    {"reconnect", AccountSecureStorageRequired},
    {"uncertain", AccountLoginUnconfirmed},
    {"authentication", AccountReconnectRequired},
    {"permission", AccountPermissionDenied},
    {"rate_limit", AccountRateLimited},
    {"capacity", AccountProviderCapacity},
    {"identity", AccountIdentityChanged},
    {"version", ProviderVersionUnsupported},
    {"executable", ProviderExecutableChanged},
    {"contract", ProviderContractChanged},
    {"provider", AccountMetadataUnavailable},
};

std::string lineOf(std::string_view word)
{
    return fmt::format(R"({{"korvo_credential_error":"{}"}})", word);
}

// Some errors say the same to the host as another one.
Error toldAs(Error error)
{
    switch (error) {
    case ProviderProbeFailed: return AccountMetadataUnavailable;
    case ProviderVersionUnavailable: return ProviderExecutableChanged;
    default: return error;
    }
}

std::string_view trimmed(std::string_view line)
{
    constexpr std::string_view blanks = " \t\r";
    // In a line of blanks only, begin becomes the line's size; below, npos + 1 wraps to 0 and
    // substr() cuts the wrapped length down to nothing, so the result is empty.
    const std::size_t begin = std::min(line.find_first_not_of(blanks), line.size());
    return line.substr(begin, line.find_last_not_of(blanks) + 1 - begin);
}

} // namespace

std::string credentialErrorLine(Error error)
{
    const auto found = std::ranges::find(words, toldAs(error), &Word::error);
    return lineOf(found == std::end(words) ? words[0].word : found->word) + '\n';
}

std::optional<Error> readCredentialError(std::string_view output)
{
    while (!output.empty()) {
        const std::size_t end = std::min(output.find('\n'), output.size());
        const std::string_view line = trimmed(output.substr(0, end));
        const auto found = std::ranges::find_if(words, [=](const Word& each) { return line == lineOf(each.word); });
        if (found != std::end(words))
            return found->error;
        // The last line may lack its line feed: end is then the whole size, and end + 1 would
        // reach past the output.
        output.remove_prefix(std::min(end + 1, output.size()));
    }
    return std::nullopt;
}

} // namespace korvo::host
