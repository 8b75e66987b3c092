/*
 * Holds the words of the practice and the order in which they come. practiceAgentStep takes the
 * state and one input and returns what to say, ask or write, but does none of it itself; the
 * caller acts on the reply. The same table of topics gives the question its options, the answer
 * its meaning and the tips their text.
 */
#include "host/process/PracticeScript.h"

#include "base/JsonValue.h"
#include "base/JsonWriter.h"

#include <array>

namespace korvo::host {
namespace {

struct Topic {
    std::string_view label;
    std::string_view description;
    std::string_view tip;
};
// The order must be that of PracticeTopic, because a topic is turned into an index here and back
// by a plain cast.
constexpr std::array topics = {
    Topic{"Voice", "Talk to your agents hands-free",
          "Tip: hold the voice button and talk. Korvo always shows which agent, project and computer will hear you."},
    Topic{"Needs you", "See what is waiting on you",
          "Tip: Needs you collects every approval and question across your agents, so nothing waits unseen."},
    Topic{"Computers", "Run agents on more than one computer",
          "Tip: pair more computers and start agents on any of them from your phone or watch."},
};

// Also the key under which the answer comes back, so practiceAnswerTopic looks for this exact
// text.
constexpr std::string_view question = "What would you like a tip about?";
constexpr std::string_view greeting =
    "Hi, I'm a practice agent. Nothing I do touches your code. Let's practice an approval: I'd like to write hello.txt "
    "in my own practice folder. Approve or deny it.";
constexpr std::string_view approved =
    "Approved, so I wrote hello.txt in my practice folder and nowhere else. Now a quick question.";
constexpr std::string_view denied = "Denied, so nothing was written. Now a quick question.";

// What happens to a request that is withdrawn: the approval is asked for anew, the question isn't.
PracticeReply cancel(PracticeState& state)
{
    if (state.step == PracticeStep::awaitingApproval)
        state.step = PracticeStep::notStarted;
    else if (state.step == PracticeStep::awaitingAnswer)
        state.step = PracticeStep::done;
    // An empty reply: nothing to say, ask or write. In the other steps nothing changes either.
    return {};
}

} // namespace

// Each step checks the kind of input before it touches the state. A `break` therefore leads to the
// error with everything as it was.
Result<PracticeReply> practiceAgentStep(PracticeState& state, const PracticeInput& input)
{
    using Kind = PracticeInput::Kind;
    if (input.kind == Kind::cancelled)
        return cancel(state);
    switch (state.step) {
    case PracticeStep::notStarted:
        if (input.kind != Kind::message)
            break;
        state.step = PracticeStep::awaitingApproval;
        return PracticeReply{.text = greeting, .asksFor = PracticeTool::write};
    case PracticeStep::awaitingApproval:
        if (input.kind != Kind::decision)
            break;
        state.step = PracticeStep::awaitingAnswer;
        // The text speaks of the file as written, so the caller must write it before sending the
        // text.
        return PracticeReply{.text = input.denied ? denied : approved,
                             .asksFor = PracticeTool::question,
                             .writesFile = !input.denied};
    case PracticeStep::awaitingAnswer:
        if (input.kind != Kind::answer)
            break;
        state.step = PracticeStep::done;
        return PracticeReply{
            .text = input.topic ? topics[static_cast<std::size_t>(*input.topic)].tip : "Thanks for answering.",
            .finished = true};
    case PracticeStep::done:
        if (input.kind != Kind::message)
            break;
        // Goes round the topics: counts 0, 1, 2, 3 give tips 0, 1, 2, 0. The count wraps after
        // 255, but the remainder keeps the index in range.
        return PracticeReply{.text = topics[state.tips++ % topics.size()].tip, .finished = true};
    }
    return Error::UnexpectedInput;
}

// Whatever isn't `write` gets the question's name, `none` included, so callers must rule that out
// first.
std::string_view practiceToolName(PracticeTool tool)
{
    return tool == PracticeTool::write ? "Write" : "AskUserQuestion";
}

// Writes one complete object, so it can follow a key. The agent calls it twice for a request, and
// both inputs come out the same.
void writePracticeToolInput(json::Writer& writer, PracticeTool tool)
{
    writer.beginObject();
    if (tool == PracticeTool::write) {
        writer.member("file_path", practiceFile).member("content", practiceFileContent);
        writer.member("reason", "Practice: write hello.txt inside my own scratch folder");
    } else {
        writer.key("questions").beginArray().beginObject();
        writer.member("question", question).member("header", "Tip").key("options").beginArray();
        for (const Topic& topic : topics)
            writer.beginObject().member("label", topic.label).member("description", topic.description).endObject();
        writer.endArray().member("multiSelect", false).endObject().endArray();
    }
    writer.endObject();
}

std::optional<PracticeTopic> practiceAnswerTopic(const json::Value& permission)
{
    const json::Value* found = &permission;
    // Goes one level deeper with each name and gives up at the first that is missing.
    for (const std::string_view name : {std::string_view("updatedInput"), std::string_view("answers"), question})
        if (found = found->find(name); !found)
            return {};
    const auto label = found->string();
    // Labels must match exactly, and an answer that isn't text counts as no match. "Needs you" is
    // found at index 1, which is PracticeTopic::needsYou.
    const auto topic = label ? std::ranges::find(topics, *label, &Topic::label) : topics.end();
    if (topic == topics.end())
        return {};
    return static_cast<PracticeTopic>(topic - topics.begin());
}

} // namespace korvo::host
