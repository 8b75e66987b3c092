/*
 * Serves scripted answers over HTTP to an agent program. The test's calls turn blocks into a
 * finished string of bytes and queue it; each connection's thread reads one question, waits in
 * `nextAnswer` for the first queued answer that fits, and sends it. `mutex_` guards the queue, the
 * connections and `stopping_`, and `changed_` wakes the waiting questions when an answer arrives
 * or the end comes. An answer that stays open lacks its closing events and its last chunk, and its
 * connection is remembered for `breakOff`.
 */
#include "tests/testing/ProviderApi.h"

#include "base/JsonWriter.h"
#include "tests/testing/ResponseEvents.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>

namespace korvo::testing {
namespace {

using Block = ProviderApi::Block;

std::string quoted(std::string_view text)
{
    std::string json;
    json::Writer writer(json);
    writer.value(text);
    (void)writer.finish().value();
    return json;
}

std::string event(std::string_view type, std::string_view members)
{
    // `members` brings its own leading comma or is empty: "message_stop" with none gives data of
    // {"type":"message_stop"}. The blank line ends the event.
    return fmt::format("event: {0}\ndata: {{\"type\":\"{0}\"{1}}}\n\n", type, members);
}

std::string beginMessage(int number)
{
    return event("message_start",
                 fmt::format(R"(,"message":{{"id":"message-{}","type":"message","role":"assistant","model":"stand-in",)"
                             R"("content":[],"stop_reason":null,"stop_sequence":null,)"
                             R"("usage":{{"input_tokens":10,"output_tokens":1}}}})",
                             number));
}

std::string endMessage(bool usesTool)
{
    return event("message_delta", fmt::format(R"(,"delta":{{"stop_reason":"{}","stop_sequence":null}},)"
                                              R"("usage":{{"output_tokens":20}})",
                                              usesTool ? "tool_use" : "end_turn")) +
           event("message_stop", "");
}

std::string beginBlock(std::size_t index, const Block& block, int message)
{
    // Blocks open empty, because their words follow in `piece`. A block of the kind `other` is
    // written here in full and has no pieces.
    std::string content;
    switch (block.kind) {
    case Block::thinking: content = R"({"type":"thinking","thinking":"","signature":""})"; break;
    case Block::text: content = R"({"type":"text","text":""})"; break;
    case Block::other: content = block.words; break;
    case Block::tool:
        // Message number and index keep the identifiers apart across answers: the first block of
        // the second answer is "tool-2-0".
        content = fmt::format(R"({{"type":"tool_use","id":"tool-{}-{}","name":"{}","input":{{}}}})", message, index,
                              block.name);
    }
    return event("content_block_start", fmt::format(R"(,"index":{},"content_block":{})", index, content));
}

std::string piece(std::size_t index, const Block& block, std::string_view words)
{
    if (block.kind == Block::other)
        return {};
    // Indexed by `Block::Kind`, so the order must stay that of the enum. `other` would lie past
    // the end, hence the return above.
    constexpr std::pair<std::string_view, std::string_view> names[] = {
        {"thinking_delta", "thinking"}, {"text_delta", "text"}, {"input_json_delta", "partial_json"}};
    const auto& [type, member] = names[block.kind];
    // The words become a JSON string, a tool's input too: {"a":1} travels as "{\"a\":1}" and is
    // put together by the reader.
    return event("content_block_delta", fmt::format(R"(,"index":{},"delta":{{"type":"{}","{}":{}}})", index, type,
                                                    member, quoted(words)));
}

std::string endBlock(std::size_t index, const Block& block)
{
    std::string events;
    // A thinking block gets its signature in a piece of its own, before it stops.
    if (block.kind == Block::thinking)
        events = event("content_block_delta",
                       fmt::format(R"(,"index":{},"delta":{{"type":"signature_delta","signature":"c2ln"}})", index));
    return events + event("content_block_stop", fmt::format(R"(,"index":{})", index));
}

std::string wholeBlock(std::size_t index, const Block& block, int message)
{
    // Halves by bytes: "Hello" goes as "He" and "llo".
    const std::size_t half = block.words.size() / 2;
    return beginBlock(index, block, message) + piece(index, block, block.words.substr(0, half)) +
           piece(index, block, block.words.substr(half)) + endBlock(index, block);
}

// What stands before the agent's first words.
std::string_view beginningOf(std::string_view question)
{
    // `find` gives `npos` when there are no messages, and removing more than the size is
    // undefined. With the smaller of the two the whole text goes, and the beginning is empty.
    question.remove_prefix(std::min(question.find(R"("messages":[)"), question.size()));
    return question.substr(0, question.find(R"("role":"assistant")"));
}

std::string chunk(std::string_view bytes)
{
    // No bytes give "0\r\n\r\n", the chunk that ends a body.
    return fmt::format("{:x}\r\n{}\r\n", bytes.size(), bytes);
}

constexpr std::string_view streamHead = "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nConnection: close\r\n"
                                        "Transfer-Encoding: chunked\r\n\r\n";

// The head and the body of the next request, or nothing once the other end has hung up.
std::string readRequest(int socket)
{
    std::string request;
    std::size_t size = std::string::npos;
    while (request.size() < size) {
        std::array<char, 65'536> bytes;
        const ssize_t read = ::recv(socket, bytes.data(), bytes.size(), 0);
        if (read <= 0)
            return {};
        request.append(bytes.data(), static_cast<std::size_t>(read));
        const std::size_t head = request.find("\r\n\r\n");
        if (head == std::string::npos || size != std::string::npos)
            continue;
        // The line break in front makes it match a whole header name, not the tail of a longer
        // one.
        constexpr std::string_view length = "\r\ncontent-length: ";
        // A lowered copy, since header names may come in any case; the request itself keeps its
        // letters.
        std::string names = request.substr(0, head);
        std::ranges::transform(names, names.begin(), [](unsigned char letter) { return std::tolower(letter); });
        std::size_t body = 0;
        if (const std::size_t at = names.find(length); at != std::string::npos)
            std::from_chars(names.data() + at + length.size(), names.data() + names.size(), body);
        // A head that ends at 120 with a length of 30 gives 154. Without the header `body` stays 0
        // and the request ends with its head.
        size = head + 4 + body;
    }
    return request;
}

void send(int socket, std::string_view bytes)
{
    // One call may take just a part of the bytes, so the rest is offered again.
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent <= 0)
            return; // the agent may hang up whenever it likes
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
}

} // namespace

ProviderApi::ProviderApi(Dialect dialect)
    : dialect_(dialect), listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    // Port 0 lets the system choose; `address` reads the choice back from the socket.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (::bind(listener_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener_.get(), 16) != 0)
        throw std::runtime_error("no port for the stand-in of the provider's API");
    listening_ = std::jthread([this] { listen(); });
}

ProviderApi::~ProviderApi()
{
    {
        const std::lock_guard lock(mutex_);
        // Set under the same lock as the shutdowns. A connection accepted meanwhile is either in
        // the list and shut down here, or `listen` sees the flag and drops it.
        stopping_ = true;
        ::shutdown(listener_.get(), SHUT_RDWR);
        for (const Connection& connection : connections_)
            ::shutdown(connection.socket.get(), SHUT_RDWR);
    }
    changed_.notify_all();
    listening_.join(); // now nobody adds connections any more
    // Joins the threads that serve, so the lock must be free by now: they take it on their way out
    // of `nextAnswer`.
    connections_.clear();
}

std::string ProviderApi::address() const
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return fmt::format("http://127.0.0.1:{}", ntohs(address.sin_port));
}

void ProviderApi::answerTo(std::string_view beginning, const std::vector<Block>& blocks)
{
    const int message = ++messages_;
    // `beginning` plays no part in this dialect: the answer fits whichever question comes next.
    if (dialect_ == Dialect::Responses)
        return give({.bytes = fmt::format("{}{}{}", streamHead, chunk(responseEvents(blocks, message)), chunk(""))});
    std::string events = beginMessage(message);
    for (std::size_t index = 0; index < blocks.size(); ++index)
        events += wholeBlock(index, blocks[index], message);
    // One tool among the blocks is enough for the message to end with "tool_use".
    const bool usesTool = std::ranges::find(blocks, Block::tool, &Block::kind) != blocks.end();
    give({.bytes = fmt::format("{}{}{}", streamHead, chunk(events + endMessage(usesTool)), chunk("")),
          .beginning = std::string(beginning)});
}

void ProviderApi::beginAnswer(const std::vector<Block>& blocks)
{
    const int message = ++messages_;
    std::string events;
    if (dialect_ == Dialect::Responses) {
        events = responseEvents(blocks, message, false);
    } else {
        events = beginMessage(message);
        // Needs at least one block: with none, the subtraction would wrap round.
        const std::size_t last = blocks.size() - 1;
        for (std::size_t index = 0; index < last; ++index)
            events += wholeBlock(index, blocks[index], message);
        // The last block gets its words in one piece but no end, and neither the message nor the
        // chunked body is closed, so the agent goes on waiting for more.
        events += beginBlock(last, blocks[last], message) + piece(last, blocks[last], blocks[last].words);
    }
    give({.bytes = fmt::format("{}{}", streamHead, chunk(events)), .staysOpen = true});
}

void ProviderApi::refuse(int status, std::string_view type, std::string_view message, std::string_view headers)
{
    // Both texts go in as they are, so a quote in them must come escaped.
    const std::string body = fmt::format(R"({{"type":"error","error":{{"type":"{}","message":"{}"}}}})", type, message);
    give({.bytes = fmt::format("HTTP/1.1 {} Refused\r\nContent-Type: application/json\r\nConnection: close\r\n{}"
                               "Content-Length: {}\r\n\r\n{}",
                               status, headers, body.size(), body)});
}

void ProviderApi::breakOff()
{
    // `open_` still names the right connection, or is -1 before the first open answer, when the
    // call does nothing.
    const std::lock_guard lock(mutex_);
    ::shutdown(open_, SHUT_RDWR);
}

void ProviderApi::give(Answer answer)
{
    {
        const std::lock_guard lock(mutex_);
        answers_.push_back(std::move(answer));
    }
    changed_.notify_all();
}

std::string ProviderApi::lastQuestion()
{
    const std::lock_guard lock(mutex_);
    return lastQuestion_;
}

std::optional<ProviderApi::Answer> ProviderApi::nextAnswer(std::string question)
{
    std::unique_lock lock(mutex_);
    // Copied, because `beginningOf` returns a view into `question`, which is moved away on the
    // next line.
    const std::string beginning(beginningOf(question));
    lastQuestion_ = std::move(question);
    const auto find = [&] {
        // An empty beginning is part of every text, so a plain answer fits any question. With
        // answers for "sub" and for "" queued in this order, a question without "sub" takes the
        // second and leaves the first.
        return std::ranges::find_if(answers_, [&](const Answer& each) { return beginning.contains(each.beginning); });
    };
    // Has no time limit: the question waits until a fitting answer comes or the destructor sets
    // `stopping_`.
    changed_.wait(lock, [&] { return stopping_ || find() != answers_.end(); });
    if (stopping_)
        return std::nullopt;
    const auto found = find();
    Answer answer = std::move(*found);
    answers_.erase(found);
    return answer;
}

void ProviderApi::listen()
{
    while (true) {
        // Accepted without the lock, as this blocks until somebody connects or the destructor
        // shuts the listener down.
        FileDescriptor socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        const std::lock_guard lock(mutex_);
        if (!socket || stopping_)
            return;
        Connection& connection = connections_.emplace_back(std::move(socket));
        // Started once the socket has its place in the list, and given the bare number, which
        // stays valid until the list is cleared.
        connection.thread = std::jthread([this, number = connection.socket.get()] { serve(number); });
    }
}

// One question a connection. Closing waits for the end of the test, so that no number of a socket comes twice.
void ProviderApi::serve(int socket)
{
    const std::string request = readRequest(socket);
    // The search starts at 5 to pass the space after "POST": "POST /v1/messages?a=b HTTP/1.1"
    // becomes "POST /v1/messages".
    const std::string_view path = std::string_view(request).substr(0, request.find_first_of("? ", 5));
    if (path == "POST /v1/messages" || path == "POST /v1/responses") {
        const auto answer = nextAnswer(request.substr(request.find("\r\n\r\n") + 4));
        if (!answer)
            return;
        if (answer->staysOpen) {
            const std::lock_guard lock(mutex_);
            // Noted before the bytes go out, so that `breakOff` finds this connection as soon as
            // the agent has shown any of the words.
            open_ = socket;
        }
        send(socket, answer->bytes);
        if (answer->staysOpen)
            readRequest(socket); // returns when either end hangs up
    } else if (!request.empty()) {
        send(socket, "HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
    }
    ::shutdown(socket, SHUT_RDWR);
}

} // namespace korvo::testing
