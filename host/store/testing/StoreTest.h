#pragma once

#include "database/testing/StoreTest.h"

namespace korvo::host::testing {

using korvo::testing::pageKey;
using korvo::testing::StoreTest;

} // namespace korvo::host::testing
