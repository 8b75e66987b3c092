#pragma once

#include "content/reply/Block.h"

#include <string_view>

namespace korvo::content {

// What an agent said, read from its Markdown. A value that is cheap to copy and never changes: a longer text makes a new
// one, which shares all blocks that were finished.
//
//     reply = reply.grown(textSoFar); // while it is being written: reads only the last block again
//     reply = reply.finished();       // once it is whole: what stood at its end may reach back to its beginning
//
// All of it is computing, so a long text can be read by a worker.
class Reply {
public:
    Reply() = default;
    static Reply read(std::string markdown);
    static Reply ofCode(std::string code, std::string language = {}); // one block of it

    Reply grown(std::string markdown) const;
    Reply finished() const;

    const Blocks& blocks() const;
    const std::string& markdown() const;
    bool isBeingWritten() const;

    // The same reading, not only the same words.
    bool operator==(const Reply&) const = default;

private:
    struct Reading;
    explicit Reply(std::shared_ptr<const Reading> reading) : reading_(std::move(reading)) {}

    std::shared_ptr<const Reading> reading_;
};

} // namespace korvo::content
