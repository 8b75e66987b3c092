#pragma once

#include "host/platform/EventLoop.h"
#include "host/request/Answers.h"

#include <unordered_map>
#include <vector>

namespace korvo::host {

class CommandJournal;

// Clients that wait to hear what became of their command. Whoever sends the same command meanwhile gets the same answer.
// After three seconds they are told how it stands.
class OutcomeReplies {
public:
    // All outlive this.
    OutcomeReplies(EventLoop& loop, Clock& clock, CommandJournal& commands, Answers& answers);

    Answer wait(const Call& call, std::string_view command);

    // The command's receipt is the answer.
    void settled(std::string_view command);
    void refused(std::string_view command, Error error, bool notDispatched, const ErrorDetail& detail = {});

private:
    struct Waiting {
        ReplyAddress address;
        std::int64_t until = 0;
    };

    void tellReceipt(const ReplyAddress& address, std::string_view command);
    void tellLate();

    Clock& clock_;
    CommandJournal& commands_;
    Answers& answers_;
    std::unordered_multimap<std::string, Waiting> waiting_; // by command
    EventLoop::Timer late_;
};

} // namespace korvo::host
