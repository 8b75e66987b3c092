/*
 * Checks which refusals dispatch marks as telling of the store: trouble with the store itself is
 * marked false, another error from a handler true.
 */
#include "host/serve/Dispatcher.h"

#include "host/request/testing/TestCall.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(Dispatcher, OnlyTroubleWithTheStoreIsToldBeforeChangesAreOnDisk)
{
    Dispatcher dispatcher(systemClock());
    Error error{};
    // Captures `error` by reference, so this one handler gives each case's refusal in turn.
    dispatcher.serve(Method::HostStatus, [&](Call&) -> Result<Answer> { return error; });
    for (const auto& [refusal, waits] : {std::pair(Error::StorageFull, false),
                                         std::pair(Error::PublicationPending, false),
                                         std::pair(Error::CommandConflict, true)}) {
        error = refusal;
        testing::TestCall call(R"({"id":"a","op":"host.status"})");
        EXPECT_EQ(dispatcher.dispatch(call)->tellsOfStore, waits) << errorName(refusal);
    }
}

} // namespace
} // namespace korvo::host
