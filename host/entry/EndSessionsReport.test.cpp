/*
 * Checks the exact bytes that the program running end-sessions gets, through a pipe, and the error
 * when the output takes none.
 */
#include "host/entry/EndSessionsReport.h"

#include "base/FileDescriptor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

TEST(EndSessionsReport, IsOneLineForEachResult)
{
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const FileDescriptor reading(ends[0]);
    FileDescriptor writing(ends[1]);
    // The quotes in the path show that strings are escaped. Fields left out here still appear in
    // the line, with their defaults.
    EXPECT_TRUE(writeEndSessionsSummary(writing.get(), {.stateDirectory = "/a \"b\"",
                                                        .host = "h",
                                                        .publicKey = "k",
                                                        .counts = {.receipts = 2, .unresolvedReceipts = 1}}));
    EXPECT_TRUE(writeRecoveredLine(writing.get(), "h"));
    // With the last writing end closed, reading meets the end of the file instead of waiting to
    // fill all 1,024 bytes.
    writing.reset();

    std::array<Byte, 1'024> text;
    const std::size_t length = readUpTo(reading.get(), text).value();
    EXPECT_EQ(asText(Bytes(text).first(length)),
              R"({"version":1,"state_directory":"/a \"b\"","host":"h","public_key":"k","clean":false,"counts":)"
              R"({"sessions":0,"receipts":2,"unresolved_receipts":1,"paired_devices":0,"attachments":0}})"
              "\n"
              R"({"recovered":true,"host":"h"})"
              "\n");
}

TEST(EndSessionsReport, TellsWhenItCantBeWritten)
{
    const FileDescriptor full = openEntry(AT_FDCWD, "/dev/full", O_WRONLY);
    // Linux fails each write to /dev/full with ENOSPC, which has to arrive as StorageFull.
    EXPECT_EQ(writeRecoveredLine(full.get(), "h").error(), Error::StorageFull);
}

} // namespace
} // namespace korvo::host
