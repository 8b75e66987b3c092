#pragma once

#include "core/protocol/Method.h"
#include "host/request/JsonSchema.h"

// What clients are told about each method's request and result. Some methods have a request schema of their own; the
// others share that of the whole record, which can't say what a single one of them needs.
namespace korvo::host {

using namespace protocol;

enum class SchemaKind : std::uint8_t { OwnWithResult, OwnOfContacts, Shared };

struct PublishedSchema {
    SchemaKind kind;
    std::span<const schema::Member> request; // behind `id` and `op`, which every request has
    std::span<const schema::Member> result;  // empty where nothing is published
};

PublishedSchema publishedSchema(Method method);

void describeRequest(json::Writer& writer, Method method);

} // namespace korvo::host
