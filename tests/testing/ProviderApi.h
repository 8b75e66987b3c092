#pragma once

#include "base/FileDescriptor.h"

#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

namespace korvo::testing {

// A small stand-in of the API that an agent program asks for answers, on a port of this computer. Each question gets the
// next answer that the test has given, and waits when there is none yet.
class ProviderApi {
public:
    // A part of an answer. It is sent in two pieces.
    struct Block {
        enum Kind { thinking, text, tool, other } kind;
        std::string_view words; // of a tool: its input, as JSON; of others, the whole block
        std::string_view name;  // of a tool
    };
    static Block thinks(std::string_view words) { return {Block::thinking, words, {}}; }
    static Block says(std::string_view words) { return {Block::text, words, {}}; }
    static Block uses(std::string_view tool, std::string_view input) { return {Block::tool, input, tool}; }
    static Block has(std::string_view block) { return {Block::other, block, {}}; }

    // Claude Code asks for messages, Codex for responses.
    enum class Dialect { Messages, Responses };
    explicit ProviderApi(Dialect dialect = Dialect::Messages);
    ~ProviderApi();

    std::string address() const; // "http://127.0.0.1:…"

    void answer(const std::vector<Block>& blocks) { answerTo("", blocks); }
    void answerTo(std::string_view beginning, const std::vector<Block>& blocks); // of a conversation: sub-agents have theirs
    void beginAnswer(const std::vector<Block>& blocks); // the last is left open until `breakOff` or until the agent hangs up
    void beginAnswer(std::string_view words) { beginAnswer({says(words)}); }
    void breakOff(); // cuts the connection

    // Turns one question away. `headers` are whole lines.
    void refuse(int status, std::string_view type, std::string_view message, std::string_view headers = "");
    void overload() { refuse(529, "overloaded_error", "Overloaded"); }

    std::string lastQuestion(); // the whole request, as JSON

private:
    struct Answer {
        std::string bytes;
        bool staysOpen = false;
        std::string beginning = {};
    };
    struct Connection {
        FileDescriptor socket;
        std::jthread thread;
    };

    void give(Answer answer);
    void listen();
    void serve(int socket);
    std::optional<Answer> nextAnswer(std::string question);

    const Dialect dialect_;
    FileDescriptor listener_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Answer> answers_;
    std::string lastQuestion_;
    std::list<Connection> connections_;
    int open_ = -1; // the connection whose answer isn't at its end
    int messages_ = 0;
    bool stopping_ = false;
    std::jthread listening_; // last: it uses all the others
};

} // namespace korvo::testing
