/*
 * These tests check the JSON line that buildAcpPrompt makes of a text and its files, the errors
 * that stop it, and the queue that PromptBuilder puts in front of it. The fixture writes real
 * files to a temporary folder and describes each with its true size and SHA-256, which a test then
 * falsifies to provoke one error. The queue test holds the builder up through its clock, so the
 * order of events doesn't depend on how fast a thread runs.
 */
#include "host/live/input/PromptBuilder.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "base/testing/SettableClock.h"
#include "base/testing/TemporaryFolder.h"
#include "base/EventLoop.h"

#include <fstream>
#include <gtest/gtest.h>
#include <latch>

namespace korvo::host {
namespace {

class PromptBuilderTest : public ::testing::Test {
protected:
    AttachedFile addFile(std::string_view name, std::string_view mime, std::string content)
    {
        const std::string path = folder.path() / name;
        // The stream is a temporary that closes at the end of this statement, so the whole content
        // is on disk before anyone reads it.
        std::ofstream(path) << content;
        return {.name = std::string(name),
                .mime = std::string(mime),
                .size = content.size(),
                .sha256 = digest<Sha256>(content),
                .path = path};
    }

    // Gives the line or the name of the error, so a test can compare either with a plain string.
    std::string build(const PromptOrder& order)
    {
        const auto line = buildAcpPrompt(order, clock, cancelled);
        return line ? *line : std::string(errorName(line.error()));
    }

    static PromptOrder order(std::vector<AttachedFile> files)
    {
        return {.command = "7", .conversation = "s1", .text = "a \"b\"\n", .files = std::move(files), 
                .deadline = seconds(2)};
    }

    korvo::testing::TemporaryFolder folder;
    korvo::testing::SettableClock clock;
    std::atomic<bool> cancelled = false;
};

TEST_F(PromptBuilderTest, TheLineHoldsTheTextAndEveryFile)
{
    std::string picture(100'000, '\0'); // more than two pieces
    // 7 is odd, so the bytes run through all 256 values, zero and newline included. 100,000 leaves
    // a remainder of 1 when divided by 3, so the base64 text also has to end in padding.
    for (std::size_t place = 0; place < picture.size(); ++place)
        picture[place] = static_cast<char>(place * 7);
    const std::string note = "hello";
    // The head stops inside the prompt array, after the text block. Without files only the closing
    // brackets follow; with files, each adds a comma and its own block.
    const std::string head = R"({"jsonrpc":"2.0","id":"korvo-prompt-7","method":"session/prompt","params":)"
                             R"({"sessionId":"s1","prompt":[{"type":"text","text":"a \"b\"\n"})";
    EXPECT_EQ(build(order({})), head + "]}}\n");
    EXPECT_EQ(build(order({addFile("p", "image/png", picture), addFile("n", "text/plain", note)})),
              head + R"(,{"type":"image","mimeType":"image/png","data":")" + base64Text(asBytes(picture)) +
                  R"("},{"type":"resource","resource":{"uri":"korvo-asset:)" + hexText(digest<Sha256>(note)) +
                  R"(","mimeType":"text/plain","blob":"aGVsbG8="}}]}})" + "\n");
}

TEST_F(PromptBuilderTest, AFileThatIsntTheOneThatWasSentGoesNowhere)
{
    const AttachedFile sound = addFile("sound", "audio/mpeg", "one");
    AttachedFile edited = sound;
    // One flipped bit in the expected digest: the size still fits, so only hashing the content can
    // tell.
    edited.sha256[0] ^= 1;
    AttachedFile shortened = sound;
    shortened.size = 4;
    AttachedFile gone = sound;
    gone.path += "-gone";
    AttachedFile huge = gone; // nobody looks for it
    // In base64 this makes 6,400,000 characters, more than 6 MiB. The path leads nowhere, so
    // getting the limit error and not AssetMissing shows that the size is judged before the file
    // is opened.
    huge.size = 4'800'000;
    EXPECT_EQ(build(order({edited})), "AssetHashMismatch");
    EXPECT_EQ(build(order({shortened})), "AssetContentChanged");
    EXPECT_EQ(build(order({gone})), "AssetMissing");
    EXPECT_EQ(build(order({huge})), "ACPPromptLimit");

    clock.advance(1'000);
    EXPECT_EQ(build(order({sound})), "ACPMediaTimeout");
    // The deadline is still past, so this also shows that cancelling takes precedence over the
    // timeout.
    cancelled = true;
    EXPECT_EQ(build(order({sound})), "ACPMediaCancelled");
}

// Holds up whoever asks for the time, until it's let go.
class HeldClock final : public Clock {
public:
    // A latch stays open once it has counted down, so only builds that ask before the release have
    // to wait.
    std::latch released{1};

    std::int64_t monotonicNanoseconds() override
    {
        released.wait();
        return 0;
    }
    Result<std::int64_t> unixMilliseconds() override { return Error::ClockFailed; }
};

TEST_F(PromptBuilderTest, TwoAreBuiltOneAfterTheOther)
{
    const auto loop = EventLoop::open(clock).value();
    HeldClock held;
    PromptBuilder builder(*loop, held);
    std::vector<std::string> lines;
    const auto start = [&](std::string_view command) {
        PromptOrder prompt = order({});
        prompt.command = command;
        return builder.start(std::move(prompt), [&](Result<std::string> line) { lines.push_back(line.value()); });
    };
    const auto waitForLines = [&](std::size_t count) {
        while (lines.size() < count)
            loop->pass(seconds(10)).value();
    };

    // Both handles are kept in variables because a Build that is destroyed cancels its job.
    auto unwanted = start("unwanted").value();
    auto second = start("second").value();
    // No build can get past the held clock, so both places are certain to be taken here.
    EXPECT_EQ(start("third").error(), Error::ACPMediaBusy);
    // Cancelled before the release, so the first line to arrive has to be that of the second
    // order.
    unwanted.cancel();
    held.released.count_down();
    waitForLines(1);
    EXPECT_TRUE(lines[0].contains("korvo-prompt-second"));

    auto last = start("last").value(); // there is room again
    waitForLines(2);
    EXPECT_TRUE(lines[1].contains("korvo-prompt-last"));
}

} // namespace
} // namespace korvo::host
