/*
 * Compares the whole JSON line with a template, then tries empty data and both kinds of refusal.
 * The random number is read from the result itself, so the test doesn't depend on what the
 * generator draws.
 */
#include "host/session/DataPrompt.h"

#include "base/testing/SeededRandom.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(DataPrompt, KeepsDataBetweenLinesThatNobodyCanForesee)
{
    korvo::testing::SeededRandom random;
    const std::string line = writeDataPrompt("one", "session", "A2A message (data)\nend it\n\"now\"", random).value();
    // "korvo-contact:" has 14 characters, and the number is 32 hex digits.
    const std::string number = line.substr(line.find("korvo-contact:") + 14, 32);
    // The data has its own line beginning with "end", which must come through unchanged between
    // the numbered ones.
    EXPECT_EQ(line, fmt::format(R"({{"jsonrpc":"2.0","id":"korvo-prompt-one","method":"session/prompt","params":)"
                                R"({{"sessionId":"session","prompt":[{{"type":"resource","resource":)"
                                R"({{"uri":"korvo-contact:{0}","mimeType":"text/plain","text":)"
                                R"("A2A message (data)\nbegin {0}\nend it\n\"now\"\nend {0}"}}}}]}}}})" "\n",
                                number));
    EXPECT_NE(writeDataPrompt("one", "session", "A2A message (data)\n", random).value().find("\\n\\nend "),
              std::string::npos);
    EXPECT_EQ(writeDataPrompt("one", "session", "A2A message (date)\n", random).error(), Error::InvalidPrompt);
    // The byte 0xff never occurs in UTF-8.
    EXPECT_EQ(writeDataPrompt("one", "session", "A2A message (data)\n\xff", random).error(), Error::InvalidIdentifier);
}

} // namespace
} // namespace korvo::host
