/*
 * Follows an agent's tool calls from its output lines to the rows and pages that a person reads. A
 * scripted Claude Code writes calls and results, the daemon stores them as events, and shownSteps
 * fetches those events as a client would and builds the steps from them. The test then compares
 * the short rows, the summary line and the details of each step.
 */
#include "client/conversation/ConversationSnapshot.h"
#include "content/steps/WorkTally.h"
#include "core/records/projection/Projection.h"
#include "tests/testing/RunningHost.h"

#include "base/Text.h"

#include <gmock/gmock.h>

// What an agent did comes through the real daemon to the person who wants to see it.
namespace korvo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::memberOf;
using testing::RunningHost;

// The lines of Claude Code for one step: the call, and its result.
std::string step(int number, std::string_view tool, std::string_view input, std::string_view result, bool failed = false)
{
    // Input and result are inserted as JSON, so a plain text must bring its own quotes. The number
    // links the two lines: for step 2 the call has the id "t2", and the result names the same one.
    return fmt::format(R"(> {{"type":"assistant","session_id":"s1","uuid":"a{0}","message":{{"id":"m{0}","role":"assistant","content":[{{"type":"tool_use","id":"t{0}","name":"{1}","input":{2}}}]}}}}
> {{"type":"user","session_id":"s1","uuid":"b{0}","message":{{"role":"user","content":[{{"type":"tool_result","tool_use_id":"t{0}","content":{3},"is_error":{4}}}]}}}}
)",
                       number, tool, input, result, failed);
}

content::Steps shownSteps(RunningHost& host)
{
    // The projection lives through all pages, since a call and its result may arrive in different
    // batches.
    core::Projection projection{*std::pmr::new_delete_resource()};
    std::string after = "0";
    // The values stay JSON text, so the flag is compared with "true" and the cursor goes back into
    // the next request unchanged.
    for (std::string hasMore = "true"; hasMore == "true";) {
        const std::string page = host.ask(fmt::format(R"("op":"session.sync","target":{},"after":{})", host.target, after));
        const std::string batch = memberOf(page, "batch_base64");
        // Takes off the quotes that memberOf leaves around a string; Base64 has nothing in it that
        // JSON would escape.
        const ByteVector bytes = readBase64(std::string_view(batch).substr(1, batch.size() - 2)).value();
        std::array<core::SessionEvent, core::maximumBatchEvents> room;
        const auto events = core::readEventBatch(bytes, room).value();
        // Only the first request starts at 0. The projection needs its target before the first
        // event, and a reset on a later page would drop what was already fed.
        if (after == "0")
            projection.reset(events.front().target, 0);
        for (const core::SessionEvent& event : events)
            EXPECT_TRUE(projection.feed(event, 256));
        after = memberOf(page, "cursor");
        hasMore = memberOf(page, "has_more");
    }
    return content::stepsOf(takeSnapshot(projection, nullptr, false).items);
}

TEST(ShownSteps, TellWhatAScriptedAgentDid)
{
    RunningHost host;
    host.serve();
    // The second wait for a user line keeps the program running after its result; otherwise it
    // would exit and the session might not be seen idle.
    const std::string script = "<< \"type\":\"user\"\n"
        + step(1, "Read", R"({"file_path":"/p/notes.txt"})", R"("Water the plants")")
        + step(2, "Grep", R"({"pattern":"plants","path":"/p"})", R"([{"type":"text","text":"notes.txt:1"}])")
        + step(3, "Edit", R"({"file_path":"/p/notes.txt","old_string":"- plants\n","new_string":"cactus\n"})", R"("Edited")")
        + step(4, "Bash", R"({"command":"npm test\n# all","description":"Test it"})", R"("1 failed")", true)
        + step(5, "Task", R"({"description":"Count them","prompt":"How many plants?"})", R"([{"type":"text","text":"Seven"}])")
        + R"(> {"type":"result","subtype":"success","session_id":"s1","uuid":"r1","is_error":false,"result":"done"}
<< "type":"user"
exit 0
)";
    ASSERT_THAT(host.startClaude(script, R"(,"data":"Go")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");

    const content::Steps steps = shownSteps(host);
    std::vector<std::string> rows;
    for (const content::StepPointer& one : steps)
        rows.push_back(fmt::format("{}{} {} +{} -{}", one->hasFailed() ? "!" : "", one->verb(), one->target, one->added, one->removed));
    // Each row takes the most telling part of the input: the pattern of a search and not its path,
    // and only the first line of a command. The exclamation mark is put there by this test for a
    // step that failed.
    ASSERT_THAT(rows, ElementsAre("Read /p/notes.txt +0 -0", "Searched plants +0 -0", "Edited /p/notes.txt +1 -1", "!Ran npm test +0 -0",
                                  "Task Count them +0 -0"));
    // The failed command still counts as run, and the Task, which has no group of its own, is
    // counted as a tool.
    EXPECT_EQ(content::tallyOf(steps).line(),
              "**Read** 1 file · **searched** once · **edited** 1 file · **ran** 1 command · **used** 1 tool");

    EXPECT_EQ(steps[0]->page().output, "Water the plants");
    EXPECT_EQ(steps[1]->page().output, "notes.txt:1");
    // The removed line itself begins with a dash, so it has two in the diff. It must still count
    // as one removed line, as the -1 above says.
    EXPECT_THAT(steps[2]->page().diff, HasSubstr("-- plants\n+cactus\n"));
    EXPECT_EQ(steps[3]->page().output, "1 failed");
    EXPECT_EQ(steps[3]->page().ending->text, "Failed");
    EXPECT_EQ(steps[4]->page().fields.at(0).value, "Count them");
    for (const content::StepPointer& one : steps)
        EXPECT_EQ(one->page().words, "") << "the JSON of a call is no words";
}

} // namespace
} // namespace korvo
