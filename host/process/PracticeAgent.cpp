/*
 * Plays an agent over two descriptors: JSON lines come in, and each is answered with JSON lines
 * before the next is read. LineReader cuts the input into lines, runPracticeAgent parses them, and
 * PracticeAgent checks that a message fits the conversation before it asks the script in
 * PracticeScript for the next step. A turn either ends with a result or stops at a permission
 * request, which stays in `pending_` until it is decided or interrupted. The first error ends the
 * run.
 */
#include "host/process/PracticeAgent.h"

#include "base/FileDescriptor.h"
#include "base/JsonValue.h"
#include "base/JsonWriter.h"
#include "host/process/PracticeScript.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 1'048'576; // with its line feed
constexpr std::string_view session = "practice-session";
constexpr std::string_view closing = "That's the practice done. You're ready to steer real agents.";
constexpr std::string_view interrupted = "Practice interrupted";

class LineReader {
public:
    // A failed allocation leaves a null buffer, which next() reports as OutOfMemory, since a
    // constructor can't return an error.
    explicit LineReader(int input) : input_(input), buffer_(new (std::nothrow) char[longestLine]) {}

    // Nothing at the end. The line is good until the next one is asked for.
    Result<std::optional<std::string_view>> next()
    {
        if (!buffer_)
            return Error::OutOfMemory;
        // Counts the unread bytes already known to hold no line feed, so that a long line arriving
        // in pieces isn't searched from its start each time.
        std::size_t searched = 0;
        for (;;) {
            const std::string_view unread(buffer_.get() + begin_, end_ - begin_);
            if (const std::size_t length = unread.find('\n', searched); length != std::string_view::npos) {
                begin_ += length + 1;
                return unread.substr(0, length);
            }
            searched = unread.size();
            if (!TRY(readMore())) {
                // readMore has moved the bytes to the front, so of the old view only the size
                // still holds. The rest is taken again from the end of the buffer, and a last line
                // without a line feed still counts as a line.
                begin_ = end_;
                if (unread.empty())
                    return std::nullopt;
                return std::string_view(buffer_.get() + end_ - unread.size(), unread.size());
            }
        }
    }

private:
    Result<bool> readMore()
    {
        // Makes room by moving the unread bytes to the front, which spoils the line given out
        // before. With begin_ 40 and end_ 100, 60 bytes move and end_ becomes 60.
        std::memmove(buffer_.get(), buffer_.get() + begin_, end_ - begin_);
        end_ -= std::exchange(begin_, 0);
        // A full buffer without a line feed is a line too long. Reading on would ask for 0 bytes,
        // and the answer 0 would look like the end of the input.
        if (end_ == longestLine)
            return Error::ProviderLineLimit;
        ssize_t size;
        do
            size = ::read(input_, buffer_.get() + end_, longestLine - end_);
        while (size < 0 && errno == EINTR);
        if (size < 0)
            return Error::StorageFailed;
        end_ += static_cast<std::size_t>(size);
        return size > 0;
    }

    int input_;
    std::unique_ptr<char[]> buffer_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
};

Result<const json::Value*> memberOf(const json::Value& object, std::string_view name)
{
    if (const json::Value* member = object.find(name))
        return member;
    return Error::InvalidPracticeInput;
}

// A member of another type is refused like a missing one: a request_id of 7 isn't turned into
// text.
Result<std::string_view> textOf(const json::Value& object, std::string_view name)
{
    if (const auto text = TRY(memberOf(object, name))->string())
        return *text;
    return Error::InvalidPracticeInput;
}

Outcome writePracticeFile()
{
    // The name is relative to the current folder, and a file left by an earlier run is emptied
    // first.
    const FileDescriptor file = openEntry(AT_FDCWD, std::string(practiceFile), O_WRONLY | O_CREAT | O_TRUNC);
    if (!file || !writeAll(file.get(), asBytes(practiceFileContent)))
        return Error::PracticeWriteFailed;
    return {};
}

// Keeps the protocol's side of the conversation, while `state_` holds the script's. Both must move
// together: when a permission is settled, `pending_` is cleared and the script gets a decision, an
// answer or a cancellation.
class PracticeAgent {
public:
    explicit PracticeAgent(int output) : output_(output) {}

    Outcome receive(const json::Value& message)
    {
        const std::string_view type = TRY(textOf(message, "type"));
        if (type == "control_request")
            return receiveRequest(message);
        if (type == "user")
            return receiveMessage();
        if (type == "control_response")
            return receiveDecision(*TRY(memberOf(message, "response")));
        return Error::InvalidPracticeInput;
    }

private:
    // A tool that waits for the person's permission.
    struct Pending {
        // The texts are copies, because the request is decided by a later message, when the
        // buffers of this one have been used again.
        PracticeTool tool;
        std::string request;
        std::string toolUse;
    };

    Outcome receiveRequest(const json::Value& message)
    {
        const std::string_view request = TRY(textOf(message, "request_id"));
        // An interrupt is accepted even before initialize; initialize itself only once.
        const std::string_view subtype = TRY(textOf(*TRY(memberOf(message, "request")), "subtype"));
        if (subtype == "interrupt")
            return interrupt(request);
        if (subtype != "initialize" || initialized_)
            return Error::InvalidPracticeInput;
        initialized_ = true;
        return reply(request, [](json::Writer& writer) {
            writer.beginObject().key("commands").beginArray().endArray().key("models").beginArray().endArray();
            writer.endObject();
        });
    }

    Outcome interrupt(std::string_view request)
    {
        // The interrupt is answered first, whether or not there is anything to stop.
        TRY(reply(request, [](json::Writer& writer) { writer.beginArray().endArray(); }));
        if (!pending_) // a turn that runs always waits for a permission
            return {};
        // Has to come before the reset, which destroys the request's id.
        TRY(say("control_cancel_request",
                [&](json::Writer& writer) { writer.member("request_id", pending_->request); }));
        pending_.reset();
        // Tells the script too, or it would still wait for a decision and refuse the next message.
        // Its reply is empty and isn't used.
        TRY(practiceAgentStep(state_, {.kind = PracticeInput::Kind::cancelled}));
        return say("result", [&](json::Writer& writer) {
            writer.member("subtype", "error_during_execution").member("is_error", true).member("session_id", session);
            writer.member("uuid", practiceMessageId("result")).member("result", interrupted);
            writer.key("errors").beginArray().value(interrupted).endArray().member("num_turns", 1);
        });
    }

    Outcome receiveMessage()
    {
        if (!initialized_ || pending_)
            return Error::InvalidPracticeInput;
        // The init line goes out once, before the first turn; later turns start with the
        // assistant's message.
        if (!std::exchange(greeted_, true))
            TRY(say("system", [](json::Writer& writer) {
                writer.member("subtype", "init").member("session_id", session).member("uuid", "practice-init");
                writer.member("cwd", ".");
            }));
        return writePracticeTurn(TRY(practiceAgentStep(state_, {.kind = PracticeInput::Kind::message})));
    }

    Outcome receiveDecision(const json::Value& response)
    {
        // A decision must name the request that is open now, so one that arrives after an
        // interrupt is out of turn.
        if (!pending_ || TRY(textOf(response, "request_id")) != pending_->request)
            return Error::InvalidPracticeInput;
        const json::Value& permission = *TRY(memberOf(response, "response"));
        const std::string_view behavior = TRY(textOf(permission, "behavior"));
        const bool denied = behavior == "deny";
        if (!denied && behavior != "allow")
            return Error::InvalidPracticeInput;

        // Taken out before the script goes on, because the next turn may put a new request in its
        // place: approving the file leads straight to the question.
        const Pending decided = *std::exchange(pending_, std::nullopt);
        TRY(writeToolResult(decided, denied));
        PracticeInput input{.kind = PracticeInput::Kind::decision, .denied = denied};
        if (decided.tool == PracticeTool::question) {
            input.kind = PracticeInput::Kind::answer;
            // A denied question, or an answer that names no known topic, goes on without a topic
            // and gets plain thanks.
            input.topic = denied ? std::nullopt : practiceAnswerTopic(permission);
        }
        return writePracticeTurn(TRY(practiceAgentStep(state_, input)));
    }

    // Answers the tool_use block with the same id, so that the reader can pair the two. A denial
    // is marked as an error.
    Outcome writeToolResult(const Pending& decided, bool denied)
    {
        return say("user", [&](json::Writer& writer) {
            writer.member("session_id", session).member("uuid", practiceMessageId("tool-result"));
            writer.key("message").beginObject().member("role", "user").key("content").beginArray().beginObject();
            writer.member("type", "tool_result").member("tool_use_id", decided.toolUse);
            writer.member("content", denied ? "Denied by the user" : "Practice decision received");
            writer.member("is_error", denied).endObject().endArray().endObject();
        });
    }

    Outcome writePracticeTurn(const PracticeReply& turn)
    {
        // Comes before the text, which already says that the file was written. If writing fails,
        // the run ends without that claim.
        if (turn.writesFile)
            TRY(writePracticeFile());
        TRY(writeAssistant(practiceMessageId("message"), [&](json::Writer& writer) {
            // A finished turn gets the closing words as a second text block; the result below
            // repeats only the first.
            for (const std::string_view text : {turn.text, turn.finished ? closing : ""})
                if (!text.empty())
                    writer.beginObject().member("type", "text").member("text", text).endObject();
        }));
        if (turn.asksFor != PracticeTool::none)
            TRY(askFor(turn.asksFor));
        // An unfinished turn has no result yet: it goes on in receiveDecision or ends in
        // interrupt.
        if (!turn.finished)
            return {};
        return say("result", [&](json::Writer& writer) {
            writer.member("subtype", "success").member("is_error", false).member("session_id", session);
            writer.member("uuid", practiceMessageId("result")).member("result", turn.text).member("num_turns", 1);
        });
    }

    // Shows the tool use as an assistant message, then asks for permission with the same id and
    // input. In the first turn the text is message 1, the tool 2, the request 3 and this message
    // 4, so the person's decision must name practice-request-3.
    Outcome askFor(PracticeTool tool)
    {
        const std::string_view name = practiceToolName(tool);
        const std::string toolUse = practiceMessageId("tool");
        const std::string request = practiceMessageId("request");
        TRY(writeAssistant(practiceMessageId("message"), [&](json::Writer& writer) {
            writer.beginObject().member("type", "tool_use").member("id", toolUse).member("name", name).key("input");
            writePracticeToolInput(writer, tool);
            writer.endObject();
        }));
        TRY(say("control_request", [&](json::Writer& writer) {
            writer.member("request_id", request).key("request").beginObject().member("subtype", "can_use_tool");
            writer.member("tool_name", name).member("tool_use_id", toolUse).key("input");
            writePracticeToolInput(writer, tool);
            writer.endObject();
        }));
        pending_ = Pending{tool, request, toolUse};
        return {};
    }

    // `writeContent` runs inside the open content array and may add any number of blocks. The id
    // serves both the line and the message in it.
    template <class WriteContent>
    Outcome writeAssistant(const std::string& id, WriteContent writeContent)
    {
        return say("assistant", [&](json::Writer& writer) {
            writer.member("session_id", session).member("uuid", id).key("parent_tool_use_id").null();
            writer.key("message").beginObject().member("id", id).member("role", "assistant").key("content");
            writer.beginArray();
            writeContent(writer);
            writer.endArray().endObject();
        });
    }

    // `writeResponse` must write exactly one value, since it follows a key.
    template <class WriteResponse>
    Outcome reply(std::string_view request, WriteResponse writeResponse)
    {
        return say("control_response", [&](json::Writer& writer) {
            writer.key("response").beginObject().member("subtype", "success").member("request_id", request);
            writer.key("response");
            writeResponse(writer);
            writer.endObject();
        });
    }

    // One line, there for the reader before anything else happens.
    template <class WriteMembers>
    Outcome say(std::string_view type, WriteMembers writeMembers)
    {
        // The line is complete in memory before it is written, so a failure to build it puts
        // nothing on the output.
        std::string line;
        json::Writer writer(line);
        writer.beginObject().member("type", type);
        writeMembers(writer);
        TRY(writer.endObject().finish());
        line += '\n';
        if (!writeAll(output_, asBytes(line)))
            return Error::WriteFailed;
        return {};
    }

    // One counter serves all kinds, so the order of calls decides the numbers. The tests and their
    // sample conversation rely on it.
    std::string practiceMessageId(std::string_view kind) { return fmt::format("practice-{}-{}", kind, ++identifiers_); }

    int output_;
    bool initialized_ = false;
    bool greeted_ = false;
    PracticeState state_;
    std::optional<Pending> pending_;
    std::uint32_t identifiers_ = 0;
};

} // namespace

Outcome runPracticeAgent(int input, int output)
{
    LineReader lines(input);
    PracticeAgent agent(output);
    Arena arena;
    while (const auto line = TRY(lines.next())) {
        // Frees what the last message took, so memory doesn't grow with the conversation. Whatever
        // must outlast a message has to be copied before.
        arena.reset();
        const auto message = json::parse(*line, arena);
        // Lack of memory isn't the sender's mistake and keeps its own error; whatever else the
        // parser reports, an empty line included, becomes InvalidPracticeInput.
        if (!message)
            return message.error() == Error::OutOfMemory ? Error::OutOfMemory : Error::InvalidPracticeInput;
        TRY(agent.receive(*message));
    }
    return {};
}

} // namespace korvo::host
