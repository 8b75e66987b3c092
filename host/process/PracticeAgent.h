#pragma once

#include "base/Result.h"

// "korvo-host practice-agent": an agent program to rehearse with. It speaks the line protocol of a stream-JSON agent and
// does no more than write "hello.txt" in its own folder, when that is approved.
namespace korvo::host {

// Returns at the end of the input. `InvalidPracticeInput` for a line that isn't part of the conversation or comes out of
// turn, `ProviderLineLimit` for one of more than a mebibyte, `PracticeWriteFailed` when the file can't be written.
Outcome runPracticeAgent(int input, int output);

} // namespace korvo::host
