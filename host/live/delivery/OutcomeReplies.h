#pragma once

#include "base/EventLoop.h"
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

    // For a command that takes its time before it is even in the store. Its three seconds count from `prepared`.
    Answer waitForPreparation(const Call& call, std::string_view command);
    void prepared(std::string_view command);

    // The command's receipt is the answer.
    void settled(std::string_view command);
    void refused(std::string_view command, Error error, bool notDispatched, const ErrorDetail& detail = {});

private:
    struct Waiting {
        ReplyAddress address;
        std::optional<std::int64_t> until; // none while the command is being prepared
    };

    Answer add(const Call& call, std::string_view command, std::optional<std::int64_t> until);
    void tellReceipt(const ReplyAddress& address, std::string_view command);
    void tellLate();

    Clock& clock_;
    CommandJournal& commands_;
    Answers& answers_;
    std::unordered_multimap<std::string, Waiting> waiting_; // by command
    EventLoop::Timer late_;
};

} // namespace korvo::host
