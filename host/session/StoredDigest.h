#pragma once

#include "base/Identifier.h"

namespace korvo::json {
struct Input;
class Writer;
} // namespace korvo::json

namespace korvo::host {

// A digest of 32 bytes that names something in the store. In stored JSON it isn't hexadecimal but the bytes themselves:
// a text where they are UTF-8, an array of numbers elsewhere. `text()` is the hexadecimal form that stands in keys.
using StoredDigest = Identifier<struct StoredDigestTag, 32>;

Outcome readJson(const json::Input& input, StoredDigest& into);
void writeJson(json::Writer& writer, const StoredDigest& digest);

// Names an attention: something in a session that wants the person. For a request of an agent both are the request's
// digest.
using AttentionKey = StoredDigest;

} // namespace korvo::host
