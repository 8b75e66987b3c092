#include "host/request/Reply.h"

#include "host/request/HostRequest.h"

namespace korvo::host {
namespace {

json::WriteOptions limited(json::WriteOptions options)
{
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
    json::Writer writer(arena, limited({}));
    writer.beginObject().member("id", id).member("ok", false).member("error", errorName(error));
    writer.member("not_dispatched", notDispatched);
    if (!detail.isEmpty())
        writer.member("detail", detail);
    return writer.endObject().finish();
}

Result<std::string_view> writeErrorReply(Arena& arena, std::optional<std::string_view> id, Error error)
{
    json::Writer writer(arena, limited({}));
    writer.beginObject().member("id", id).member("ok", false).member("error", errorName(error));
    return writer.endObject().finish();
}

} // namespace korvo::host
