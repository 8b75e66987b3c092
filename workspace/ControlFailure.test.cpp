/*
 * Checks that each failure survives the way to its wire words and back, and that its explanation
 * equals the wire message, which holds as long as the texts come out in English.
 */
#include "workspace/ControlFailure.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(ControlFailure, IsExplainedInTheWordsOfTheWire)
{
    // Steps through the enum by number, so these two must remain its first and last values.
    for (auto failure = ControlFailure::unknownWindow; failure <= ControlFailure::missingArrangement;
         failure = static_cast<ControlFailure>(static_cast<int>(failure) + 1)) {
        EXPECT_EQ(controlFailureOf(wireWords(failure)), failure);
        EXPECT_EQ(explain(failure, "fold"), wireMessage(failure, "fold"));
    }
    EXPECT_EQ(wireMessage(ControlFailure::unsupportedAction, "fold"), "Unsupported workspace action: fold");
    EXPECT_EQ(wireMessage(ControlFailure::unsupportedAction, ""), "Unsupported workspace action: ");
    EXPECT_EQ(controlFailureOf("Unsupported workspace action: fold"), std::nullopt);
}

} // namespace
} // namespace korvo
