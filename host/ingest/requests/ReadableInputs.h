#pragma once

#include "core/SessionTarget.h"

#include <string_view>

namespace korvo {
class Store;
}

// A client reads no status reply of more than 1 MiB or 32 levels. So of the inputs that wait for a person's word, those
// go out whole that leave room for the rest of the reply; any other is shown as `{}`. What nobody could read, nobody
// may approve: the status, the attention lists and the delivery of approvals all ask here.
namespace korvo::host {

// A session's waiting inputs, one after the other in the order of their rows.
class ReadableInputs {
public:
    static constexpr std::size_t mostBytes = 786'432; // of all together
    static constexpr std::size_t deepest = 29;

    // Whether the next one goes out whole. `CorruptStorage` for what is no JSON.
    Result<bool> take(std::string_view input);

private:
    std::size_t left_ = mostBytes;
};

// The same for one request. False also for one that doesn't wait.
Result<bool> isInputReadable(Store& store, const core::SessionTarget& session, std::string_view request);

} // namespace korvo::host
