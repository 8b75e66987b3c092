/*
 * Writes the replies to `api.list` and `api.describe` from the same tables and predicates that the
 * host has for its methods. Both put a method through describe(), so the list and the single
 * description can't disagree about it. The JSON is streamed straight into the Reply, which means
 * that keys, values and closing brackets must come in the order in which they are to appear.
 */
#include "host/request/ApiDescription.h"

#include "core/protocol/HostRequest.h"
#include "core/protocol/MethodNames.h"
#include "host/request/PublishedSchemas.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

// Sent in both replies, so a client can tell which revision of the description it holds.
constexpr int revision = 1;

struct MethodDescription {
    Method name;
    MethodClass access;
    bool durableReceipt;
    bool recoverableRead;
    std::string_view ambiguousFailure; // what a client does that can't know whether the request took effect
};

constexpr auto members(Record<MethodDescription>)
{
    return record(required("name", &MethodDescription::name), required("access", &MethodDescription::access),
                  required("durable_receipt", &MethodDescription::durableReceipt),
                  required("recoverable_read", &MethodDescription::recoverableRead),
                  required("ambiguous_failure", &MethodDescription::ambiguousFailure));
}

// The durable receipt and the advice on a lost answer both hang on isCommand: a command is looked
// up by its command_id, and anything else gets the advice about the connection.
MethodDescription describe(Method method)
{
    return {method, methodClass(method), isCommand(method), isRecoverableRead(method),
            isCommand(method) ? "Query command.receipt with the original command_id; never replay automatically."
                              : "Follow the operation's connection lifecycle; recoverable_read permits reacquiring "
                                "the same host only."};
}

std::string_view schemaNote(SchemaKind kind)
{
    switch (kind) {
    case SchemaKind::OwnWithResult:
        return "The result schema describes successful host replies. Provider, principal and session state determine "
               "additional requirements and fields.";
    case SchemaKind::OwnOfContacts:
        return "The host checks contact identities, exchange state and any required owner confirmation.";
    case SchemaKind::Shared:
        return "The schema describes the typed envelope, not all method-specific required fields or host-state "
               "preconditions.";
    }
    // A new SchemaKind needs a case above; reaching this point is undefined behavior, not an error
    // reply.
    std::unreachable();
}

} // namespace

Result<Answer> listApi(Call& call)
{
    Reply reply(call);
    json::Writer& writer = reply.member("api_revision", revision).writer();
    writer.key("methods").beginArray();
    // The cast needs the values of Method to run from 0 to methodCount - 1 without gaps.
    for (std::size_t number = 0; number < methodCount; ++number)
        writer.value(describe(static_cast<Method>(number)));
    writer.endArray();
    return reply.finish();
}

Result<Answer> describeApi(Call& call)
{
    // A request without a method and one with an unknown name are told apart, and both are refused
    // before a Reply is begun.
    if (!call.request.method)
        return Error::InvalidRequest;
    const auto method = methodNamed(*call.request.method);
    if (!method)
        return Error::MethodNotFound;
    const PublishedSchema schema = publishedSchema(*method);

    Reply reply(call);
    json::Writer& writer = reply.member("api_revision", revision).member("method", describe(*method)).writer();
    writer.key("input_schema");
    describeRequest(writer, *method);
    // Without a known result the key is left out altogether, so a client must not count on
    // `result_schema`.
    if (!schema.result.empty()) {
        writer.key("result_schema");
        schema::describeObject(writer, schema.result, schema::Others::Welcome);
    }
    // OwnWithResult and OwnOfContacts both count as "method_request"; just Shared tells the client
    // that the schema covers no more than the envelope.
    reply.member("schema_scope", schema.kind == SchemaKind::Shared ? "typed_request_envelope" : "method_request");
    // The array stays open over the next writes: first the note that depends on the schema's kind,
    // then three that hold for every method.
    writer.key("validation_notes").beginArray().value(schemaNote(schema.kind));
    writer.value("Authorization, immutable target, provider, command fingerprint and permission confirmations are "
                 "validated by the host.");
    writer.value("Discovery grants no permission. admin is local only; generation identity and enrollment have "
                 "additional rules.");
    writer.value("Application negotiation cannot change the authenticated Noise protocol or disable encryption.");
    writer.endArray();
    return reply.finish();
}

} // namespace korvo::host
