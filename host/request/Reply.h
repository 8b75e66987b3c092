#pragma once

#include "base/JsonRecord.h"
#include "core/protocol/Sizes.h"
#include "host/request/Call.h"

// How requests are answered: JSON in the call's arena that begins with the request's id and whether it succeeded. One
// beyond `largestReply` is `ResponseTooLarge`.
namespace korvo::host {

// The answer to a request that succeeded.
//
//     return Reply(call).member("name", name).member("paused", paused).finish();
//
// Records stand under a name of their own, or spread their members over the reply itself: `.members(status)`. For lists
// too long to be held at once, go on with the `writer`.
class Reply {
public:
    explicit Reply(const Call& call, json::WriteOptions options = {});

    template <class Any>
    Reply& member(std::string_view name, const Any& value)
    {
        writer_.member(name, value);
        return *this;
    }

    template <RecordType Type>
    Reply& members(const Type& record)
    {
        json::writeMembers(writer_, record);
        return *this;
    }

    json::Writer& writer() { return writer_; }

    Result<Answer> finish();

private:
    json::Writer writer_;
};

// The answer to a request that was refused or failed. `notDispatched` tells the client that nothing was done, so that
// it may send the same command again.
Result<std::string_view> writeErrorReply(Arena& arena, std::string_view id, Error error, bool notDispatched,
                                         const ErrorDetail& detail = {});

// The answer to what never became a request of the host's: it couldn't be read (then it has no id), or there was no
// room.
Result<std::string_view> writeErrorReply(Arena& arena, std::optional<std::string_view> id, Error error);

} // namespace korvo::host
