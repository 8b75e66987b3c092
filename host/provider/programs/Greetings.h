#pragma once

#include "base/Result.h"

#include <string>
#include <string_view>

// The first line that the host writes to an agent program, with its end. The answer carries the same id.
namespace korvo::host {

Result<std::string> claudeInitializeRequest(std::string_view requestId); // `InvalidIdentifier`, `ResponseTooLarge`
Result<std::string> codexInitializeRequest(std::string_view requestId);  // `ResponseTooLarge`
std::string_view acpInitializeRequest();                                 // with `initializeId` for its id

struct OpenCodeRequest {
    std::string_view method;
    std::string_view path;
    std::string_view requestId;
    std::string_view folder;                 // the project's
    std::string_view authorization = {};     // the whole value of that header
    std::optional<std::string_view> body = {}; // JSON
};

// A whole HTTP request for an OpenCode server on this computer. `InvalidDirectory`, `InvalidIdentifier`.
Result<std::string> openCodeRequest(const OpenCodeRequest& request);

} // namespace korvo::host
