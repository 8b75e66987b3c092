/*
 * Decides whether a host's reply grants or refuses a request, and turns a refusal into a Refusal
 * that owns its texts. When `ok` is true and follows nothing but `id`, that glance is enough;
 * otherwise the head is parsed in full. An empty code stands for success, which is what HostReply
 * tests before it reads the record.
 */
#include "client/host/HostReply.h"

namespace korvo {
namespace {

// Most replies begin with `id` and `ok`, and the rest needn't be looked at twice.
bool beginsWell(std::string_view reply, Arena& arena)
{
    json::Reader reader(reply, arena);
    if (!reader.beginObject())
        return false;
    for (auto name = reader.nextName(); name && *name; name = reader.nextName()) {
        if (**name == "ok")
            return reader.boolean().value_or(false);
        if (**name != "id" || !reader.skip())
            return false;
    }
    return false;
}

} // namespace

Result<Refusal> detail::readRefusal(std::string_view reply, Arena& arena)
{
    if (beginsWell(reply, arena))
        return Refusal();
    const auto head = json::read<protocol::ReplyHead>(reply, arena, {.accept = acceptedInReplies});
    if (!head)
        return Error::WrongResponse;
    if (head->ok)
        return Refusal();
    // If the host doesn't say whether it dispatched the request, a reply without an id counts as
    // harmless, one with an id doesn't.
    Refusal refusal{.code = std::string(head->error.value_or("Unknown")),
                    .isHarmless = head->notDispatched.value_or(!head->id)};
    // An empty code would pass for success.
    if (refusal.code.empty())
        refusal.code = "Unknown";
    // The details below are filled in only for requests that may be sent again.
    if (!refusal.isHarmless)
        return refusal;
    if (refusal.code == "ConfirmationRequired" && head->risk && head->risk->level == "destructive") {
        refusal.reason = head->risk->reason;
        refusal.action = head->risk->action;
        refusal.line = head->line.value_or("");
    }
    if (refusal.code == "RepositoryFilterRefused" && head->detail)
        refusal.filter = head->detail->filter.value_or("");
    return refusal;
}

} // namespace korvo
