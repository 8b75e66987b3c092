/*
 * Turns the bytes of a request into a `HostRequest` in the caller's arena and, when that fails,
 * works out how much the answer may tell. `parseHostRequest` checks size, form, id and misplaced
 * members in that order. After a failure the caller passes the same payload and the error to
 * `answerUnreadable`, which reads it again more leniently.
 */
#include "host/request/RequestReader.h"

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "core/protocol/HostRequestMembers.h"
#include "host/request/MisplacedMember.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

constexpr std::size_t deepestNesting = 32;
constexpr std::size_t longestName = 64; // of what a client sent, told back to it

// Checks that aren't a matter of one member's form. `fault` gets the member that is wrong.
Result<const HostRequest*> checkedRequest(std::string_view payload, Arena& arena, json::Fault& fault)
{
    if (payload.size() > largestRequest)
        return Error::InvalidRequest;
    const HostRequest* request = TRY(readHostRequest(payload, arena, &fault));
    // The id goes first: with an unsafe one, the other members aren't looked at and `id` is
    // reported.
    fault.member = isSafeName(request->id) ? misplacedMember(*request) : "id";
    if (!fault.member.empty())
        return Error::InvalidRequest;
    return request;
}

// What can still be told of a request that has a fault elsewhere.
struct Outline {
    // `op` stays raw so that a name which is no known method doesn't fail the outline and can
    // still be told back.
    std::string_view id;
    json::Raw op;
};

constexpr auto members(Record<Outline>)
{
    return record(required("id", &Outline::id), required("op", &Outline::op));
}

} // namespace

Result<const HostRequest*> readHostRequest(std::string_view text, Arena& arena, json::Fault* fault)
{
    constexpr Accept spellings = Accept::EnumerationNumbers | Accept::NumbersAsText | Accept::BytesAsText;
    HostRequest* request = arena.tryArray<HostRequest>(1);
    if (!request)
        return Error::OutOfMemory;
    std::construct_at(request);
    TRY(json::readInto(*request, text, arena,
                       {.accept = spellings, .limits = {.nesting = deepestNesting}, .fault = fault}));
    // Everywhere but in `HostProvider`, a provider has to be one of the kinds. The JSON reader
    // accepts other values, so this is checked once `op` is known.
    if (!request->provider.isKind() && request->op != Method::HostProvider) {
        if (fault)
            fault->member = "provider";
        return Error::InvalidEnumTag;
    }
    return request;
}

Result<const HostRequest*> parseHostRequest(std::string_view payload, Arena& arena)
{
    json::Fault fault;
    return checkedRequest(payload, arena, fault);
}

Result<UnreadableAnswer> answerUnreadable(std::string_view payload, Error error, Arena& arena)
{
    const auto refuse = [&](Error told) -> Result<UnreadableAnswer> {
        return UnreadableAnswer{TRY(writeErrorReply(arena, std::nullopt, told)), told};
    };
    const auto explain = [&](std::string_view id, Error told, const ErrorDetail& detail) -> Result<UnreadableAnswer> {
        return UnreadableAnswer{TRY(writeErrorReply(arena, id, told, true, detail)), told};
    };
    // These errors say nothing about the payload, so it isn't read a second time.
    if (error == Error::OutOfMemory || error == Error::ClockFailed)
        return refuse(error);

    const auto outline = json::read<Outline>(payload, arena, {.accept = Accept::UnknownMembers});
    const auto name = outline ? json::read<std::string_view>(outline->op.text, arena) : outline.error();
    // Without a safe id and an `op` that is a string of 1 to 64 bytes, the answer carries neither
    // back.
    if (!name || !isSafeName(outline->id) || name->empty() || name->size() > longestName)
        return refuse(Error::InvalidRequest);

    const auto method = json::read<Method>(outline->op.text, arena);
    if (!method)
        return explain(outline->id, Error::UnknownOperation, {.method = std::string(*name)});
    // An unknown method was answered with its id above. Of the known ones, only those of
    // `gateway.` get the id and the faulty member; a bad `session.message` gets a plain
    // `InvalidRequest`.
    if (!methodName(*method).starts_with("gateway."))
        return refuse(Error::InvalidRequest);

    json::Fault fault;
    ErrorDetail detail;
    // The error passed in doesn't say which member was wrong, so the full check runs again just to
    // fill `fault`. The member's name may come from the client and is cut to 64 bytes.
    if (!checkedRequest(payload, arena, fault) && !fault.member.empty())
        detail.field = std::string(utf8Prefix(fault.member, longestName));
    return explain(outline->id, Error::InvalidRequest, detail);
}

} // namespace korvo::host
