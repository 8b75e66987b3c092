/*
 * Checks how items turn into steps, and what rows, pages and tallies these give. item() and tool()
 * build small conversations, stepsOf() joins them, and describe() flattens a step to one line, so
 * that a whole list can be compared at once. The tests share no state but the counter behind the
 * ids.
 */
#include "content/steps/Step.h"
#include "content/steps/WorkTally.h"

#include <gmock/gmock.h>

namespace korvo::content {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Kind = ConversationItem::Kind;
using State = core::StepState;

// `set` fills only the fields that a test needs. The ids go on counting from test to test, so no
// test may expect a certain one.
ConversationItemPointer item(Kind kind, std::string toolId, auto set)
{
    static int count = 0;
    auto made = std::make_shared<ConversationItem>();
    made->id = std::to_string(++count);
    made->kind = kind;
    made->toolId = std::move(toolId);
    set(*made);
    return made;
}

// The JSON is put into both text and detail, so that a row which took the text of a call would
// show it and fail.
ConversationItemPointer tool(std::string toolId, std::string name, std::string input)
{
    return item(Kind::ToolCall, std::move(toolId), [&](ConversationItem& call) {
        call.name = name;
        call.text = input; // as it was streamed
        call.detail = input;
    });
}

std::string describe(const Step& step)
{
    // An edit with neither added nor removed lines shows no counts.
    const std::string counts = step.added + step.removed ? fmt::format(" +{} -{}", step.added, step.removed) : "";
    const std::string note = step.note().empty() ? "" : " | " + step.note();
    // The blank before the target is always written, so a step without a target ends in one, as in
    // "Thought ".
    return fmt::format("{}{} {}{}{}", step.hasFailed() ? "!" : "", step.verb(), step.target, counts, note);
}

std::vector<std::string> rowsOf(const Steps& steps)
{
    std::vector<std::string> rows;
    for (const StepPointer& step : steps)
        rows.push_back(describe(*step));
    return rows;
}

TEST(Steps, JoinACallWithItsResult)
{
    // The thought stands between the first call and its result, so only the toolId can join them.
    // The message is no step and gives no row, and the plain "Edit" call is replaced by the edit
    // with the same id: eight items, four steps.
    const std::vector items{
        tool("1", "Read", R"({"file_path":"/a/b.cpp"})"),
        item(Kind::Reasoning, "", [](auto& thought) { thought.text = "Hm"; }),
        item(Kind::ToolResult, "1", [](auto& result) { result.text = "int main", result.stepState = State::Succeeded; }),
        item(Kind::Command, "2", [](auto& command) { command.command = "\nnpm test\nmore", command.text = R"({"command":"npm)"; }),
        item(Kind::ToolResult, "2", [](auto& result) {
            // The image has no text and is passed over, which leaves "1 failed\nend" as the
            // output.
            result.detail = R"([{"type":"text","text":"1 failed"},{"type":"image"},{"type":"text","text":"end"}])";
            result.stepState = State::Failed, result.exitCode = 2;
        }),
        item(Kind::Message, "", [](auto&) {}),
        tool("3", "Edit", "{}"),
        item(Kind::FileEdit, "3", [](auto& edit) {
            // Two lines are removed and one is added. The first removed line begins with two
            // dashes but must count, while the "---" and "+++" lines of the head must not.
            edit.path = "x/cookie.ts", edit.diff = "--- a/x\n+++ b/x\n@@ -1,2 +1 @@\n-- old comment\n-b\n+c\n";
        }),
    };
    const Steps steps = stepsOf(items);
    EXPECT_THAT(rowsOf(steps), ElementsAre("Read /a/b.cpp", "Thought ", "!Ran npm test | exit 2", "Edited x/cookie.ts +1 -2"));

    const StepPage page = steps[2]->page();
    EXPECT_EQ(page.title, "A command failed");
    EXPECT_EQ(page.command, "\nnpm test\nmore");
    EXPECT_EQ(page.output, "1 failed\nend");
    // The command's text is the JSON of its input, cut off in the middle, and must not turn up as
    // words.
    EXPECT_EQ(page.words, "");
    EXPECT_EQ(page.ending, (StepPage::Ending{"exit 2", true, false}));
    EXPECT_EQ(steps[0]->page().output, "int main");
    EXPECT_EQ(steps[1]->page().words, "Hm");
    EXPECT_EQ(steps[3]->page().output, "");
    EXPECT_EQ(steps[3]->title(), "Edited cookie.ts");

    // Only what is new is made anew.
    std::vector<ConversationItemPointer> more = items;
    // This result is empty, but its mere presence makes the fourth step a different one.
    more.push_back(item(Kind::ToolResult, "3", [](auto&) {}));
    const Steps later = stepsOf(more, steps);
    // Steps are shared pointers, so this compares the objects themselves and not what they hold.
    EXPECT_EQ(later[0], steps[0]);
    EXPECT_NE(later[3], steps[3]);
}

TEST(Steps, NeverShowTheJsonOfACall)
{
    // The cases differ in what can be a target: a pattern beside a path, a description behind an
    // answer that isn't text, a number alone, JSON that breaks off, and background work with and
    // without words.
    const Steps steps = stepsOf(std::vector{
        tool("1", "Grep", R"({"path":"relay","pattern":"listen\\("})"),
        tool("2", "Task", R"({"background":true,"description":"Look around","prompt":"Long"})"),
        tool("3", "mcp__x", R"({"n":1})"),
        tool("4", "Broken", R"({"n":)"),
        item(Kind::ToolCall, "task:5", [](auto& task) { task.name = "task", task.detail = R"({"a":"b","description":"Watches"})"; }),
        item(Kind::ToolCall, "task:6", [](auto& task) { task.name = "task", task.text = "It is built"; }),
    });
    // "mcp__x" and "Broken" have no text to show and keep just their names. In the fifth row the
    // description wins over "a", though "a" comes first, because the id begins with "task:".
    EXPECT_THAT(rowsOf(steps), ElementsAre("Searched listen\\(", "Task Look around", "mcp__x ", "Broken ", "task Watches", "task It is built"));
    // "Long" and "Yes" have no blank and count as code, "Look around" doesn't.
    EXPECT_THAT(steps[1]->page().fields, ElementsAre(StepPage::Field{"background", "Background", "Yes", true},
                                                      StepPage::Field{"description", "Description", "Look around", false},
                                                      StepPage::Field{"prompt", "Prompt", "Long", true}));
    EXPECT_TRUE(steps[3]->page().isEmpty());
    EXPECT_EQ(steps[5]->page().words, "It is built");
}

TEST(Steps, AreCountedInPhrases)
{
    // Without a toolId each call stays a step of its own, even if two read the same path.
    const auto read = [](std::string path) { return item(Kind::ToolCall, "", [&](auto& call) { call.name = "read_file", call.path = path; }); };
    std::vector items{read("a"), read("b"), read("a"), tool("", "Glob", "{}")};
    // Three reads of two different paths are 2 files.
    EXPECT_THAT(tallyOf(stepsOf(items)).phrases(), ElementsAre("**Read** 2 files", "**searched** once"));
    items.push_back(item(Kind::FileEdit, "e", [](auto& edit) { edit.path = "a", edit.diff = "+x"; }));
    // The edit came last but is named first, and the limit of 1 leaves out the other phrases.
    EXPECT_THAT(tallyOf(stepsOf(items)).phrases(1), ElementsAre("**Edited** 1 file"));
    EXPECT_EQ(tallyOf(stepsOf(items)).added, 1);
    EXPECT_THAT(tallyOf({}).phrases(), IsEmpty());
    EXPECT_TRUE(tallyOf(stepsOf(std::vector{item(Kind::Reasoning, "", [](auto&) {})})).hasOnlyThoughts());
}

TEST(Steps, AreOfTheKindThatTheirToolsNameTells)
{
    struct Case { const char* name; Step::Kind kind; };
    for (const auto& [name, kind] : std::initializer_list<Case>{{"TodoWrite", Step::Kind::Think},
                                                                {"WebSearch", Step::Kind::Fetch},
                                                                {"list_dir", Step::Kind::Search},
                                                                {"fetchUrl", Step::Kind::Fetch},
                                                                {"HTTPGet", Step::Kind::Other},
                                                                {"", Step::Kind::Other}})
        EXPECT_EQ(kindOfTool(name), kind) << name;
}

} // namespace
} // namespace korvo::content
