/*
 * Runs an OpenCode server as a child process and carries messages between it and the host, which
 * sends whole HTTP requests and gets lines back. `Server::run` starts the program and repeats
 * `pass`, which polls the host, the program's output, the event stream and the current request.
 * The order matters: the output tells the port, the first request opens the event stream, and no
 * request goes out before that stream has answered 200. The loop ends when the host, the output or
 * the event stream does.
 */
#include "host/provider/opencode/Server.h"

#include "base/FileDescriptor.h"
#include "base/JsonWriter.h"
#include "base/Random.h"
#include "base/Text.h"
#include "host/platform/Sockets.h"
#include "host/process/Session.h"
#include "host/provider/opencode/EventStream.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/HttpResponse.h"
#include "host/provider/programs/OpenCodeModels.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host::opencode {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds patience(30); // with one answer
constexpr std::size_t longestAnswer = 1'048'576;
constexpr std::size_t longestRequest = 16'777'216;
constexpr std::size_t longestEvent = 268'435'456; // as the host reads them; one can hold a whole picture
constexpr std::size_t mostUnread = 67'108'864; // by a host that is away; then the server has to wait
constexpr std::size_t pieceSize = 65'536;
constexpr std::string_view headEnd = "\r\n\r\n";

// ---- What the host says ---------------------------------------------------------------------------------------------

// The value of the header, as the host itself has written it.
std::string_view headerOf(std::string_view request, std::string_view name)
{
    // Only the head is searched, so the same words in a body aren't taken for a header. The `\r\n`
    // in front ties the match to the start of a line, and the 4 skips that pair and the `: `.
    const std::string_view head = request.substr(0, request.find(headEnd));
    const std::size_t place = head.find(fmt::format("\r\n{}: ", name));
    if (place == std::string_view::npos)
        return {};
    const std::string_view value = head.substr(place + name.size() + 4);
    return value.substr(0, value.find("\r\n"));
}

// Takes the first whole request off.
std::optional<std::string> takeRequest(std::string& received)
{
    received.erase(0, std::min(received.find_first_not_of('\n'), received.size())); // the host ends what it says
    const std::size_t end = received.find(headEnd);
    if (end == std::string::npos)
        return std::nullopt;
    // Nothing is taken until the body has come too. A head of 100 bytes, the 4 that end it and a
    // length of 20 need 124 bytes. Without the header `strtoull` reads 0 from an empty text, so
    // the request ends with its head.
    const std::string length(headerOf(received, "Content-Length"));
    const std::size_t size = end + headEnd.size() + std::strtoull(length.c_str(), nullptr, 10);
    if (received.size() < size)
        return std::nullopt;
    std::string request = received.substr(0, size);
    received.erase(0, size);
    return request;
}

// Packs a response into one line of JSON. `readAnswer` gives status 0 and a reason as the body
// when there was no usable response.
std::string answerLine(std::string_view requestId, int status, std::string_view body)
{
    std::string line;
    json::Writer writer(line);
    writer.beginObject().key("korvo_http").beginObject().member("request_id", requestId).member("status", status);
    // JSON text can't carry bytes that aren't UTF-8, so such a body becomes empty while the status
    // still gets through.
    writer.member("body", isUtf8(body) ? body : std::string_view()).endObject().endObject();
    (void)writer.finish(); // can't fail without a limit
    return line + '\n';
}

// ---- Its server -----------------------------------------------------------------------------------------------------

// One request and its response, on a connection of their own.
class Exchange {
public:
    HttpResponse response;
    bool isWhole = false;
    // Counted from when the exchange is made. Only `readAnswer` heeds it, so the event stream may
    // last longer.
    const Clock::time_point deadline = Clock::now() + patience;

    Exchange(FileDescriptor connection, std::string request, std::size_t longest)
        : response(longest, HttpResponse::Ending::WithConnection), connection_(std::move(connection)),
          request_(std::move(request))
    {
    }

    pollfd awaited() const
    {
        // Waits for room to write until the last byte is sent, then for something to read.
        return {.fd = connection_.get(), .events = static_cast<short>(isSent() ? POLLIN : POLLOUT), .revents = 0};
    }

    // Why it came to nothing; empty while it may yet come to something.
    std::string_view step()
    {
        // Each call makes one read or write at most, so that a long exchange doesn't hold up the
        // rest of `pass`.
        if (!isSent())
            return send();
        std::array<Byte, pieceSize> piece;
        const Moved got = korvo_host_socket_read(connection_.get(), piece);
        if (got.state == Moved::State::tryAgain)
            return {};
        if (got.state != Moved::State::moved) {
            // The close may be the regular end of a response. `response` knows whether it is; if
            // not, the response was cut off.
            isWhole |= response.endsWithConnection();
            return isWhole ? "" : "incomplete response";
        }
        const auto done = response.add(asText(Bytes(piece).first(got.bytes)));
        isWhole = done.value_or(false);
        return done ? "" : done.error() == Error::ResponseTooLarge ? "response too large" : "invalid response";
    }

private:
    bool isSent() const { return sent_ == request_.size(); }

    std::string_view send()
    {
        // Whether the connect worked is asked until the first bytes have gone out, and not after.
        if (sent_ == 0 && !korvo_host_connect_result(connection_.get()))
            return "connection refused";
        const Moved moved = korvo_host_socket_write(connection_.get(), asBytes(request_).subspan(sent_));
        if (moved.state == Moved::State::moved)
            sent_ += moved.bytes;
        return moved.state == Moved::State::moved || moved.state == Moved::State::tryAgain
                   ? ""
                   : "connection closed while sending";
    }

    FileDescriptor connection_;
    std::string request_;
    std::size_t sent_ = 0;
};

class Program {
public:
    Outcome start(std::span<const std::string> command)
    {
        std::array<int, 2> ends, inputEnds;
        // `O_CLOEXEC` keeps these descriptors out of the new program. The copies that `dup2` makes
        // on its standard input and output don't have the flag and stay open.
        if (::pipe2(ends.data(), O_CLOEXEC) != 0)
            return Error::SystemResources;
        output = FileDescriptor(ends[0]);
        // A local, so the parent's copy closes when `start` returns. If it stayed open, `output`
        // would never come to an end after the child's.
        const FileDescriptor theirs(ends[1]);
        if (::pipe2(inputEnds.data(), O_CLOEXEC) != 0)
            return Error::SystemResources;
        const FileDescriptor input(inputEnds[0]);
        input_ = FileDescriptor(inputEnds[1]);
        // Built before the fork, which leaves the child little to do before `execv`. The first
        // word must be a path, as `execv` doesn't search for it.
        std::vector<char*> arguments;
        for (const std::string& word : command)
            arguments.push_back(const_cast<char*>(word.c_str()));
        arguments.push_back(nullptr);
        process_ = ::fork();
        if (process_ == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            ::dup2(input.get(), STDIN_FILENO);
            ::dup2(theirs.get(), STDOUT_FILENO);
            ::execv(arguments.front(), arguments.data());
            ::_exit(127);
        }
        // A failed `execv` isn't seen here: the child exits with 127, and its output ends.
        return process_ > 0 ? Outcome() : Error::SystemResources;
    }

    // Needs a started child, since signalling process 0 would reach the whole process group. Waits
    // without a limit, and again when a signal interrupts it.
    int end() const
    {
        ::kill(process_, SIGTERM);
        int status = 0;
        while (::waitpid(process_, &status, 0) < 0 && errno == EINTR) {
        }
        return exitStatusOf(status);
    }

    FileDescriptor output;

private:
    pid_t process_ = 0;
    // Kept open so that the child doesn't meet the end of its input.
    FileDescriptor input_; // on which nobody says anything
};

// ---- Between the two ------------------------------------------------------------------------------------------------

class Server {
public:
    explicit Server(int host) : host_(host) {}

    Result<int> run(std::span<const std::string> command, RandomSource& random)
    {
        std::array<Byte, 32> key;
        TRY(random.fill(key));
        // The 32 bytes become 64 hex digits. The child inherits them through the environment, so
        // they must be set before `start`; `login_` holds the same pair for `begin` to put into
        // requests.
        const std::string password = hexText(key);
        ::setenv("OPENCODE_SERVER_USERNAME", "opencode", 1);
        ::setenv("OPENCODE_SERVER_PASSWORD", password.c_str(), 1);
        login_ = fmt::format("Authorization: Basic {}\r\n", base64Text(asBytes("opencode:" + password)));
        ::fcntl(host_, F_SETFL, ::fcntl(host_, F_GETFL) | O_NONBLOCK);
        TRY(program_.start(command));
        while (isOpen_)
            TRY(pass());
        tellRest();
        const int status = program_.end();
        // After a failure of the event stream the result is 1, whatever the program's own status
        // was.
        if (!hasFailed_)
            return status;
        (void)writeAll(STDERR_FILENO, asBytes("The OpenCode server stopped telling what it does.\n"));
        return 1;
    }

private:
    Outcome pass()
    {
        // Room to write is awaited only when there is something to say, or `poll` would return at
        // once each time.
        const short talk = static_cast<short>(POLLIN | (lines_.empty() ? 0 : POLLOUT));
        const bool mayListen = lines_.size() < mostUnread;
        // `poll` passes over a descriptor of -1 and leaves its `revents` at 0, so the four places
        // keep their meaning with or without a stream or request.
        std::array<pollfd, 4> awaited{pollfd{.fd = host_, .events = talk, .revents = 0},
                                      pollfd{.fd = program_.output.get(), .events = POLLIN, .revents = 0},
                                      events_ && mayListen ? events_->awaited() : pollfd{.fd = -1},
                                      request_ ? request_->awaited() : pollfd{.fd = -1}};
        // While a request is under way the wait ends after a second, so that its deadline is
        // noticed even if nothing moves.
        if (::poll(awaited.data(), awaited.size(), request_ ? 1000 : -1) < 0)
            return errno == EINTR ? Outcome() : Error::SystemResources;
        if (awaited[0].revents != 0)
            talkToHost();
        if (awaited[1].revents != 0)
            readOutput();
        if (awaited[2].revents != 0)
            readEvents();
        if (request_ && (awaited[3].revents != 0 || Clock::now() >= request_->deadline))
            readAnswer();
        return beginNext();
    }

    void talkToHost()
    {
        std::array<Byte, pieceSize> piece;
        const Moved got = korvo_host_socket_read(host_, piece);
        if (got.state == Moved::State::moved)
            received_ += asText(Bytes(piece).first(got.bytes));
        // `&=` can close but not reopen. The end of the connection, an error or more than 16 MiB
        // of waiting requests closes it.
        isOpen_ &= (got.state == Moved::State::moved || got.state == Moved::State::tryAgain) &&
                   received_.size() <= longestRequest;
        const Moved told = lines_.empty() ? Moved() : korvo_host_socket_write(host_, asBytes(lines_));
        lines_.erase(0, told.bytes);
    }

    // What the server said before its end. Of a host that is away the guardian says when it has waited long enough.
    void tellRest() const
    {
        // Leaves out a last line that has no end: of `a\nb` only `a\n` is sent. Without a newline
        // `npos + 1` is 0, and nothing is.
        std::string_view rest = std::string_view(lines_).substr(0, lines_.rfind('\n') + 1);
        while (!rest.empty()) {
            pollfd host{.fd = host_, .events = POLLOUT, .revents = 0};
            ::poll(&host, 1, -1);
            const Moved told = korvo_host_socket_write(host_, asBytes(rest));
            if (told.state != Moved::State::moved && told.state != Moved::State::tryAgain)
                return;
            rest.remove_prefix(told.bytes);
        }
    }

    // Its first lines say where it listens, the others are its log.
    void readOutput()
    {
        std::array<char, 4096> piece;
        const ssize_t size = ::read(program_.output.get(), piece.data(), piece.size());
        isOpen_ &= size > 0 || (size < 0 && errno == EINTR);
        // Once the port is known the output is still read, but dropped; unread, it would fill the
        // pipe and stall the server.
        if (size <= 0 || port_ != 0)
            return;
        log_.append(piece.data(), static_cast<std::size_t>(size));
        // A line can come in pieces, so one without its end waits in `log_` for the next read.
        for (std::size_t end = log_.find('\n'); end != std::string::npos && port_ == 0; end = log_.find('\n')) {
            // An error and a line that names no port both become 0, which means not yet known.
            port_ = announcedPort(log_.substr(0, end)).value_or(std::nullopt).value_or(0);
            log_.erase(0, end + 1);
        }
    }

    // Without them the host would learn nothing any more, so their end is the end.
    void readEvents()
    {
        const bool failed = !events_->step().empty();
        // Done even after a failed step, so that what came before it still reaches the host.
        stream_.add(events_->response.takeBody(), lines_);
        const int status = events_->response.status();
        // A status of 0 is no failure yet; `beginNext` merely holds requests back until it's 200.
        hasFailed_ = failed || events_->isWhole || (status != 0 && status != 200);
        isOpen_ &= !hasFailed_;
    }

    void readAnswer()
    {
        // The deadline goes first: once it has passed, no further step is made. A failure also
        // gives the host a line, so it isn't left waiting for this request.
        const std::string_view failure = Clock::now() >= request_->deadline ? "request timed out" : request_->step();
        if (failure.empty() && !request_->isWhole)
            return;
        lines_ += failure.empty() ? answerLine(requestId_, request_->response.status(), request_->response.body())
                                  : answerLine(requestId_, 0, failure);
        request_.reset();
    }

    // One at a time, once it's sure that what follows from it will be heard.
    Outcome beginNext()
    {
        if (port_ == 0 || request_)
            return {};
        // Opening the event stream takes several passes, so the request that prompted it is kept
        // here until it can be sent.
        if (next_.empty())
            next_ = takeRequest(received_).value_or("");
        if (next_.empty())
            return {};
        // Opened once, for the folder that the first request names.
        if (!events_)
            return begin(events_, eventRequest(next_), longestEvent);
        if (events_->response.status() != 200)
            return {};
        // Has to be read before `std::exchange` empties `next_`.
        requestId_ = headerOf(next_, "X-Korvo-Request");
        return begin(request_, std::exchange(next_, {}), longestAnswer);
    }

    Outcome begin(std::optional<Exchange>& exchange, std::string request, std::size_t longest)
    {
        // The login becomes the first header. There is a `\r\n` to find, since `takeRequest` waits
        // for the end of the head and `eventRequest` writes its own.
        request.insert(request.find("\r\n") + 2, login_);
        exchange.emplace(TRY(korvo_host_connect_loopback(port_)), std::move(request), longest);
        return {};
    }

    // In the same words for the folder, by which OpenCode tells projects apart.
    static std::string eventRequest(std::string_view request)
    {
        // `POST /session?d=x HTTP/1.1` leads to `GET /event?d=x HTTP/1.1`. Without a query, `min`
        // turns `npos` into the end of the line and nothing is added.
        const std::string_view line = request.substr(0, request.find(" HTTP/1.1"));
        return fmt::format("GET /event{} HTTP/1.1\r\nHost: 127.0.0.1\r\nAccept: text/event-stream\r\n\r\n",
                           line.substr(std::min(line.find('?'), line.size())));
    }

    const int host_;
    std::string login_;
    Program program_;
    bool isOpen_ = true;
    bool hasFailed_ = false;
    std::string log_; // of the program, until it listens
    std::uint16_t port_ = 0;
    std::string received_; // from the host
    // Already taken off `received_` but not yet sent; empty when there is none.
    std::string next_;     // request of the host
    std::string lines_;    // for the host
    std::optional<Exchange> events_;
    EventStream stream_;
    std::optional<Exchange> request_;
    std::string requestId_;
};

} // namespace

// Gives the program's exit status, or 1 when the event stream failed. The connection is made
// non-blocking but isn't closed here.
Result<int> runServer(std::span<const std::string> command, int connection, RandomSource& random)
{
    return Server(connection).run(command, random);
}

} // namespace korvo::host::opencode
