/*
 * Writes replies into an arena, successful ones step by step and errors in one go from a
 * `ReplyHead`. A `Reply` opens its object when constructed and closes it in `finish`, so members
 * go in between and `finish` comes last, once.
 */
#include "host/request/Reply.h"

#include "core/protocol/HostRequest.h"
#include "core/protocol/ReplyHead.h"

namespace korvo::host {
namespace {

json::WriteOptions limited(json::WriteOptions options)
{
    // Replaces whatever limit the caller's options had.
    options.limit = largestReply;
    return options;
}

} // namespace

Reply::Reply(const Call& call, json::WriteOptions options) : writer_(call.arena, limited(options))
{
    writer_.beginObject().member("id", call.request.id).member("ok", true);
}

Result<Answer> Reply::finish()
{
    return Answer(TRY(writer_.endObject().finish()));
}

Result<std::string_view> writeErrorReply(Arena& arena, std::string_view id, Error error, bool notDispatched,
                                         const ErrorDetail& detail)
{
    ReplyHead head{.id = id, .error = errorName(error), .notDispatched = notDispatched};
    // An empty detail is left unset in the head.
    if (!detail.isEmpty())
        head.detail = detail;
    return stringifyJsonLimited(arena, head, {}, largestReply);
}

Result<std::string_view> writeErrorReply(Arena& arena, std::optional<std::string_view> id, Error error)
{
    return stringifyJsonLimited(arena, ReplyHead{.id = id, .error = errorName(error)}, {}, largestReply);
}

} // namespace korvo::host
