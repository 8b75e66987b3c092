/*
 * Builds the JSON command that cancels one login attempt and offers it as a C function. That
 * function checks the caller's memory, lays an arena over the scratch buffer, has the command
 * written there and copies the finished text to the output. Errors on the way are turned into
 * status codes by one table.
 */
#include "core/commands/AccountCommands.h"

#include "base/Text.h"
#include "core/CallFrame.h"
#include "core/commands/CommandWriter.h"

#include <algorithm>

namespace korvo::core {

Result<std::string_view> writeAccountCancelRequest(Arena& scratch, std::string_view id, std::string_view account,
                                                   std::string_view attempt)
{
    // Names that pass need no escaping, so the length is easy to foresee: 88 fixed bytes plus the
    // identifiers, with `id` counted twice. One-letter identifiers give 92 bytes, 64-letter ones
    // 344.
    if (!std::ranges::all_of(std::array{id, account, attempt}, isSafeName))
        return Error::InvalidAccount;
    json::Writer writer(scratch, commandOptions);
    writer.beginObject()
        .member("id", id)
        .member("command_id", id)
        .member("op", "host.accounts.cancel")
        .member("account_id", account)
        .member("login_attempt", attempt)
        .endObject();
    return writer.finish();
}

namespace {

// `InvalidAccount` has no rule here and reaches the caller as `KORVO_INVALID_ARGUMENT`.
constexpr auto accountRules = std::to_array<StatusRule>({
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::OutOfMemory, KORVO_TOO_SHORT},
    {Error::ResponseTooLarge, KORVO_TOO_LARGE},
});
constexpr StatusMap accountStatuses{accountRules};

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_native_account_cancel_for_attempt(const uint8_t* id, size_t id_length, const uint8_t* account,
                                                     size_t account_length, const uint8_t* attempt,
                                                     size_t attempt_length, uint8_t* scratch, size_t scratch_length,
                                                     uint8_t* output, size_t capacity, size_t* written)
{
    // This has to come before `*written` is set, because it also covers that pointer. A refusal
    // here leaves `*written` as it was.
    if (!areSeparate({{scratch, scratch_length}, {output, capacity}, memoryOf(written)},
                     {{id, id_length}, {account, account_length}, {attempt, attempt_length}}))
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    return answer(accountStatuses, [&]() -> Outcome {
        Arena arena({scratch, scratch_length});
        const std::string_view command =
            TRY(writeAccountCancelRequest(arena, asText({id, id_length}), asText({account, account_length}),
                                          asText({attempt, attempt_length})));
        return copyOut(asBytes(command), {output, capacity}, *written);
    });
}
