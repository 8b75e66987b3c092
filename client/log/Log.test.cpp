/*
 * Plays the journal with a datagram socket in a temporary folder and checks the bytes that logging
 * sends there. Logging is then flooded while nobody reads.
 */
#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"
#include "client/log/Log.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace korvo {
namespace {

TEST(Log, TellsTheJournalWithoutWaitingForIt)
{
    const testing::TemporaryFolder folder;
    const std::string path = folder / "journal";
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const FileDescriptor journal(::socket(AF_UNIX, SOCK_DGRAM, 0));
    ASSERT_EQ(::bind(journal.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const auto next = [&] {
        std::string entry(4096, '\0');
        // With nothing waiting, `recv` returns -1, which becomes an empty entry instead of a huge
        // size.
        entry.resize(std::max<ssize_t>(0, ::recv(journal.get(), entry.data(), entry.size(), MSG_DONTWAIT)));
        return entry;
    };

    logs::useJournal(path);
    // Goes out at debug level, so the test needs `KORVO_LOG` not to be `debug`.
    logs::storage.failure("Save draft", Error::Canceled); // not told
    logs::storage.failure("Save draft", Error::StorageFull);
    logs::interface.info("two\n{}", "lines");
    const std::string failure = next();
    EXPECT_NE(failure.find("\nKORVO_CATEGORY=storage\nPRIORITY=3\n"), std::string::npos) << failure;
    EXPECT_TRUE(failure.ends_with("Save draft failed: StorageFull\n")) << failure;
    const std::string text = next();
    // The message has 9 bytes, line break included. The length 26 is given because the text
    // contains zeros: 8 for the name and its line break, 8 for the size, 9 for the message, 1 for
    // the end.
    EXPECT_TRUE(text.ends_with(std::string_view("MESSAGE\n\x09\0\0\0\0\0\0\0two\nlines\n", 26))) << text;
    EXPECT_EQ(next(), "");

    // There is nothing to expect here: a send that waited would hang the test.
    for (int count = 0; count < 10'000; ++count) // more than a socket holds
        logs::interface.info("nobody reads this");
}

} // namespace
} // namespace korvo
