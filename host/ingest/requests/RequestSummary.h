#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>

namespace korvo::host {

// A text on one line of at most 160 bytes, without anything that can't be seen. Empty for what isn't UTF-8.
std::string summarizeText(std::string_view text);

// "Edit src/main.c": the record's name and its file, or the one of them that there is. `data` is that of the record.
std::string nameWithPath(const ProviderRecord& record, const json::Value& data);

// What lists, notifications and the request's card say of a question or an approval: the first question, the command,
// or the tool and its file.
std::string summarizeRequest(const ProviderRecord& request, const json::Value& data);

} // namespace korvo::host
