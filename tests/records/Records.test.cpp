#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/records/EventExport.h"
#include "core/testing/RandomSession.h"
#include "core/testing/TestProjection.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <set>

// A client that is killed over and over, in front of what a host has told of a session.
namespace korvo::core {
namespace {

using testing::builtProgram;
using testing::Program;
using testing::TemporaryFolder;

std::string answerTo(std::uint64_t after, std::span<const SessionEvent> events, bool binary)
{
    const ByteVector batch = buildBatch(events);
    const SessionTarget& target = events.front().target;
    const std::uint64_t cursor = events.back().sequence;
    if (!binary)
        return fmt::format(R"({{"id":"sync","ok":true,"target":{{"host":"{}","session":"{}","incarnation":"{}"}},)"
                           R"("cursor":{},"has_more":true,"batch_base64":"{}"}})",
                           target.host.text(), target.session.text(), target.incarnation.text(), cursor,
                           base64Text(batch));
    ByteVector page{'K', 'R', 'V', 'F', 1, 0};
    append(page, target.bytes());
    appendBigEndian(page, after);
    appendBigEndian(page, cursor);
    append(page, batch);
    return std::string(asText(page));
}

// Pages of up to four events, in both forms that hosts answer in.
void writeAnswers(const std::string& path, std::span<const SessionEvent> events)
{
    std::ofstream file(path, std::ios::binary);
    const auto write = [&](Bytes bytes) { file << asText(bytes); };
    write(events.front().target.bytes());
    for (std::uint64_t after = 0; after < events.size(); after += 4) {
        const auto page = events.subspan(after, std::min<std::size_t>(4, events.size() - after));
        const std::string answer = answerTo(after, page, after % 8 == 0);
        for (const std::uint64_t number : {after, std::uint64_t{answer.size()}})
            write({reinterpret_cast<const Byte*>(&number), sizeof number});
        write(asBytes(answer));
    }
}

// What the client shows in the end.
std::string resultOf(Program& client)
{
    std::string result;
    while (const auto line = client.readLine())
        if (*line != "step")
            result += *line + "\n";
    EXPECT_EQ(client.wait(), 0) << client.errors();
    return result;
}

TEST(Records, ComeThroughEveryCrashOnce)
{
    const RecordEvents events = RandomSession(11).events(300);
    const TemporaryFolder folder;
    const std::string answers = folder / "answers";
    writeAnswers(answers, events.all());

    Program undisturbed({builtProgram("session-client"), answers, folder / "undisturbed"});
    const std::string expected = resultOf(undisturbed);

    TestProjection projection;
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    std::set<std::string> ids;
    for (const SeenItem& item : projection.visit()) {
        EXPECT_TRUE(ids.insert(item.id).second);
        EXPECT_TRUE(expected.contains("\nshown " + item.id + " " + item.text)) << item.id;
    }

    // Each time it gets a little further than the time before, and dies somewhere else.
    for (int steps = 1;; ++steps) {
        Program client({builtProgram("session-client"), answers, folder / "killed"});
        std::optional<std::string> line;
        for (int step = 0; step < steps % 17 + 1 && (line = client.readLine()) == "step"; ++step) {
        }
        if (line != "step")
            break;
        client.signal(SIGKILL);
        EXPECT_EQ(client.wait(), 128 + SIGKILL);
    }
    Program last({builtProgram("session-client"), answers, folder / "killed"});
    EXPECT_EQ(resultOf(last), expected);
}

} // namespace
} // namespace korvo::core
