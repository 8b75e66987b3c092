#pragma once

#include "base/Result.h"

// The host describes its own protocol, so that a client can be written from that. Describing grants nothing.
namespace korvo::host {

struct Call;
class Answer;

// `api.list`: every method, who may call it, and what to do when its answer is lost.
Result<Answer> listApi(Call& call);

// `api.describe`: the same for one `method`, with the JSON Schema of its request and, for some, of its result.
// `InvalidRequest` without a method, `MethodNotFound` for a name that is none.
Result<Answer> describeApi(Call& call);

} // namespace korvo::host
