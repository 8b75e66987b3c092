#pragma once

#include "host/request/Call.h"

#include <functional>

namespace korvo {
class Store;
}

namespace korvo::host {

class CommandJournal;

// What became of the command that the call names, or that there is none: which is also what those are told whom it
// doesn't concern. With `wait_ms` the answer comes when the command is settled, at the latest after three seconds.
//
// `isInFlight` tells of a command by its id whether something of it is still under way.
Result<Answer> replyCommandReceipt(const Call& call, Store& store, CommandJournal& commands,
                                   const std::function<bool(std::string_view)>& isInFlight);

} // namespace korvo::host
