#pragma once

#include "base/RecordNames.h"
#include "client/conversation/ConversationItem.h"

namespace korvo {

// What an agent asks of the person, read from all that it handed over: whoever allows something has seen the whole of it.
struct RequestContent {
    struct Part { // one value that the tool would get
        std::string name;
        std::string value;

        bool isShort() const; // stands in a line with others
        bool operator==(const Part&) const = default;
    };
    struct Option {
        std::string label;
        std::string detail;
        bool isRisky = false;

        bool operator==(const Option&) const = default;
    };
    struct Question {
        std::string id;
        std::string header;
        std::string text;
        std::vector<Option> options;
        bool several = false;     // more than one option goes
        bool isSecret = false;    // can only be answered on its computer
        bool allowsOther = false; // own words go too

        bool operator==(const Question&) const = default;
    };

    bool isApproval = false; // else a question
    std::string tool;
    std::string text;    // what the agent says that it wants
    std::string command;
    std::vector<Part> parts; // all but the command

    bool canApprove = false; // the host shows all of it
    bool isRisky = false;    // it may destroy something, and has to be confirmed by name
    std::string action;      // that name
    std::string warning;     // the host's
    std::string reason;      // the agent's own words
    bool wasRejected = false; // the agent didn't take the answer

    std::vector<Question> questions;

    // One click answers it.
    bool isSimple() const;
    // Each question can be answered from here.
    bool canAnswer() const;

    static RequestContent read(const ConversationItem& item);

    bool operator==(const RequestContent&) const = default;
};

// What became of a request, for a line in its place.
struct RequestEnding {
    enum class Kind : std::uint8_t { Allowed, Denied, Answered, Handled, Withdrawn, Closed };

    Kind kind{};
    std::string subject; // what was allowed or denied, or the answer
    std::string place;   // "on this computer"

    static RequestEnding of(const ConversationItem& item);
    bool operator==(const RequestEnding&) const = default;
};

// A line for what is asked: its command, else its file, else the agent's words.
std::string subjectOf(const ConversationItem& item);

// The text with a mark for each character that nobody sees or that turns the direction of others: "⟨U+202E⟩".
std::string withMarks(std::string_view text);

constexpr auto names(Enumeration<RequestEnding::Kind>)
{
    using enum RequestEnding::Kind;
    return enumeration<RequestEnding::Kind>({{"allowed", Allowed}, {"denied", Denied}, {"answered", Answered},
                                             {"handled", Handled}, {"withdrawn", Withdrawn}, {"closed", Closed}});
}

} // namespace korvo
