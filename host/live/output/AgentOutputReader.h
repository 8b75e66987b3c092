#pragma once

#include "host/provider/LineScanner.h"

#include <memory>
#include <optional>
#include <string>

namespace korvo::host {

// Reads an agent's output line by line, and leaves every byte on the agent's socket until it is stored. So a crash
// neither loses nor doubles any of it, and while the store is busy or full the agent waits at its full socket.
//
//     reader.look(socket, seen);
//     while (const auto line = reader.line(seen, size)) …        read it, size += line->size
//     reader.announce(socket, size);
//     … one transaction stores what the lines say, and `checkpoint()`
//     reader.take(socket, seen, size);
//
// The socket outlives the daemon, as the agent's guardian holds it too, and remembers what was announced (SO_PEEK_OFF):
// how many of its first bytes are being stored, with a bit that is another one each time and is stored with them. Where
// both bits agree, the next daemon finds those bytes stored already.
//
// A line that the socket can't hold is taken off piece by piece, and its beginning is kept in the store instead. Beyond
// 1 MiB only a scanner follows it, and what a crash leaves of it is passed over.
class AgentOutputReader {
public:
    // In `runtime_checkpoints`.
    struct Checkpoint {
        std::int64_t position = 0;
        std::string begun; // `partial`, opened: the beginning of a line

        friend bool operator==(const Checkpoint&, const Checkpoint&) = default;
    };

    AgentOutputReader() = default;
    AgentOutputReader(int socket, Checkpoint stored); // of an agent that an earlier daemon has followed

    // Sees what is there, at most `mostSeen`. After a failure it is the same as the last time.
    static constexpr std::size_t mostSeen = 262'144;
    void look(int socket, std::string& seen);

    struct Line {
        std::string_view text;          // without its end
        LineScanner* tooLong = nullptr; // in place of the text
        bool isLost = false;            // a crash has lost its beginning
        std::size_t size = 0;           // how much of what was seen it takes
        bool isWhole = true;            // else an earlier piece of it was taken before
    };
    // The line that begins there, or none while its end is missing.
    std::optional<Line> line(std::string_view seen, std::size_t from);

    // When no line has ended: whether it's time to take the piece that is there, which costs the store all that came of
    // the line before. `now` is in nanoseconds.
    bool takesPiece(std::string_view seen, std::int64_t now);
    std::optional<std::int64_t> pieceDue() const { return pieceDue_; }

    // Taking something needs a transaction if it says anything, or if a line ends whose beginning was stored. A piece
    // always needs one, unless it only leads on in a line that is too long to be kept.
    bool hasBegun() const { return !begun_.empty() || passesOver(); }
    bool passesOver() const { return tooLong_ != nullptr || isLost_; }

    void announce(int socket, std::size_t size);
    Checkpoint checkpoint(std::string_view piece = {}) const; // as it's stored with the lines, or with a piece
    void take(int socket, std::string& seen, std::size_t size);
    void takePiece(int socket, std::string& seen);

    // Whether there is something behind that part of what was seen. What comes later announces itself.
    bool hasMoreThan(std::size_t size, std::string_view seen) const
    {
        return size < seen.size() || !seesAll_ || isClosed_;
    }

    // Storing failed for now, or for so many lines together: they come again as they were, or one by one.
    void keepTogether(std::size_t size) { kept_ = size; }
    void keepSingle(std::size_t lines) { single_ = lines; }
    bool isSingle() const { return single_ != 0; }

    // Nothing can come any more but what is there.
    void close()
    {
        isClosed_ = true;
        isEmpty_ = false; // as far as anybody knows
    }

    // Nothing can come any more, and all has been read.
    bool isDone() const { return isClosed_ && isEmpty_; }

private:
    static constexpr std::size_t longestHeld = 1'048'576;

    void remove(int socket, std::string& seen, std::size_t size);

    bool mark_ = false;        // the bit that was last stored
    bool isAnnounced_ = false; // what is taken next is stored with the other one
    bool isClosed_ = false;    // the agent writes no more
    bool seesAll_ = false;     // that there is
    bool isEmpty_ = false;
    std::size_t kept_ = 0;
    std::size_t single_ = 0;
    std::optional<std::int64_t> pieceDue_;
    std::size_t pieceSize_ = 0; // when it was last looked at

    // Of the line under way: its beginning, as it is stored, or what followed it so far.
    std::string begun_;
    std::string joined_;
    std::unique_ptr<LineScanner> tooLong_;
    bool isScanned_ = false; // to its end
    bool isLost_ = false;
};

} // namespace korvo::host
