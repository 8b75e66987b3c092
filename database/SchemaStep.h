#pragma once

#include "database/Store.h"

namespace korvo {

// One step of a schema, in a transaction of its own or in the open one. The script ends with setting `user_version`, and
// one that leaves behind another version than this is undone and fails with `StorageFailed`.
Outcome applySchemaStep(Store& store, const char* script, std::int64_t version);

} // namespace korvo
