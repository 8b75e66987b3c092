#include "host/live/output/AgentOutputReader.h"

#include <cerrno>
#include <poll.h>
#include <sys/socket.h>

namespace korvo::host {
namespace {

// Of the offset that a socket remembers. Every byte taken off lowers the offset and leaves this bit alone.
constexpr int announcedMark = 1 << 30;

// Of the position in the store.
constexpr std::int64_t storedMark = 1;
constexpr std::int64_t storedWithinLongLine = 2;

constexpr std::size_t firstLook = 16'384;
constexpr std::size_t enoughLines = 8;

// An agent that wrote so much of a line and then stops has most likely filled its socket and waits. One that fills it with
// many small writes, each of which costs the socket far more than its bytes, is noticed by the time it takes.
constexpr std::size_t largePiece = 32'768; // less than any socket holds
constexpr std::int64_t largePiecePatience = 2'000'000;
constexpr std::int64_t piecePatience = 100'000'000;

// −1 lets a look begin with the first byte.
void setOffset(int socket, int offset)
{
    ::setsockopt(socket, SOL_SOCKET, SO_PEEK_OFF, &offset, sizeof offset);
}

int offsetOf(int socket)
{
    int offset = -1;
    socklen_t size = sizeof offset;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEEK_OFF, &offset, &size) == 0 ? offset : -1;
}

bool writesNoMore(int socket)
{
    pollfd state{.fd = socket, .events = POLLRDHUP, .revents = 0};
    return ::poll(&state, 1, 0) > 0 && (state.revents & (POLLRDHUP | POLLHUP)) != 0;
}

struct Peeked {
    bool isAll;
    bool isEnd;
};

Peeked peek(int socket, std::string& into, std::size_t most)
{
    ssize_t size = 0;
    into.resize_and_overwrite(most, [&](char* bytes, std::size_t) {
        do
            size = ::recv(socket, bytes, most, MSG_PEEK | MSG_DONTWAIT);
        while (size < 0 && errno == EINTR);
        return size > 0 ? static_cast<std::size_t>(size) : 0;
    });
    return {into.size() < most, size == 0 || (size < 0 && errno != EAGAIN)};
}

} // namespace

AgentOutputReader::AgentOutputReader(int socket, Checkpoint stored)
    : mark_((stored.position & storedMark) != 0), begun_(std::move(stored.begun)),
      isLost_((stored.position & storedWithinLongLine) != 0)
{
    const int offset = offsetOf(socket);
    if (offset <= 0 || ((offset & announcedMark) != 0) != mark_)
        return;
    std::string bytes(static_cast<std::size_t>(offset & ~announcedMark), '\0');
    remove(socket, bytes, bytes.size());
}

void AgentOutputReader::look(int socket, std::string& seen)
{
    setOffset(socket, -1);
    isAnnounced_ = false;
    Peeked peeked{};
    for (std::size_t most = firstLook; most <= mostSeen; most *= 4) {
        peeked = peek(socket, seen, most);
        if (peeked.isAll || std::ranges::count(seen, '\n') >= static_cast<std::ptrdiff_t>(enoughLines))
            break;
    }
    seesAll_ = peeked.isAll;
    isEmpty_ = seen.empty() && !hasBegun();
    if (peeked.isEnd)
        isClosed_ = true;
    // Only a last line has no end. What came before the agent closed its output is there by now.
    if (!isClosed_ && !seen.empty() && !seen.ends_with('\n') && writesNoMore(socket)) {
        isClosed_ = true;
        return look(socket, seen);
    }
    if (kept_ != 0 && kept_ < seen.size()) {
        seen.resize(kept_);
        seesAll_ = false;
    }
}

std::optional<AgentOutputReader::Line> AgentOutputReader::line(std::string_view seen, std::size_t from)
{
    const bool continues = from == 0 && hasBegun();
    const std::string_view rest = seen.substr(from);
    const std::size_t end = rest.find('\n');
    const bool isLast = end == std::string_view::npos && isClosed_ && seesAll_ && (!rest.empty() || continues);
    if (end == std::string_view::npos && !isLast)
        return std::nullopt;

    Line line{.text = rest.substr(0, end), .size = isLast ? rest.size() : end + 1, .isWhole = !continues};
    if (!continues)
        return line;
    if (isLost_) {
        line.isLost = true;
        return line;
    }
    if (!tooLong_ && begun_.size() + line.text.size() <= longestHeld) {
        joined_ = begun_;
        joined_ += line.text;
        line.text = joined_;
        return line;
    }
    if (!tooLong_) {
        tooLong_ = std::make_unique<LineScanner>();
        (void)tooLong_->add(begun_); // what is wrong with the line shows at its end
    }
    if (!std::exchange(isScanned_, true))
        (void)tooLong_->add(line.text);
    line.tooLong = tooLong_.get();
    return line;
}

bool AgentOutputReader::takesPiece(std::string_view seen, std::int64_t now)
{
    if (seen.empty())
        return false;
    if (passesOver() || kept_ != 0 || seen.size() == mostSeen || (pieceDue_ && now >= *pieceDue_))
        return true;
    const bool grows = std::exchange(pieceSize_, seen.size()) != seen.size();
    if (seen.size() >= largePiece && grows)
        pieceDue_ = now + largePiecePatience;
    else if (!pieceDue_)
        pieceDue_ = now + piecePatience;
    return false;
}

void AgentOutputReader::announce(int socket, std::size_t size)
{
    setOffset(socket, static_cast<int>(size) | (mark_ ? 0 : announcedMark));
    isAnnounced_ = true;
}

AgentOutputReader::Checkpoint AgentOutputReader::checkpoint(std::string_view piece) const
{
    Checkpoint next{.position = mark_ ? 0 : storedMark, .begun = {}};
    if (piece.empty())
        return next;
    if (begun_.size() + piece.size() > longestHeld)
        next.position |= storedWithinLongLine;
    else
        next.begun = begun_ + std::string(piece);
    return next;
}

void AgentOutputReader::take(int socket, std::string& seen, std::size_t size)
{
    remove(socket, seen, size);
    single_ -= std::min<std::size_t>(single_, 1);
    begun_ = {};
    joined_ = {};
    tooLong_.reset();
    isScanned_ = false;
    isLost_ = false;
}

void AgentOutputReader::takePiece(int socket, std::string& seen)
{
    if (!passesOver()) {
        begun_ += seen;
        if (begun_.size() > longestHeld) {
            tooLong_ = std::make_unique<LineScanner>();
            (void)tooLong_->add(std::exchange(begun_, {}));
        }
    } else if (tooLong_) {
        (void)tooLong_->add(seen);
    }
    remove(socket, seen, seen.size());
}

// They are read into the place where they were seen, as nothing can throw them away unread.
void AgentOutputReader::remove(int socket, std::string& seen, std::size_t size)
{
    mark_ ^= std::exchange(isAnnounced_, false);
    kept_ = 0;
    pieceDue_.reset();
    pieceSize_ = 0;
    for (std::size_t taken = 0; taken < size;) {
        const ssize_t read = ::recv(socket, seen.data() + taken, size - taken, MSG_DONTWAIT);
        if (read > 0)
            taken += static_cast<std::size_t>(read);
        else if (read == 0 || errno != EINTR)
            return;
    }
}

} // namespace korvo::host
