#pragma once

#include "app/requests/AnswerDraft.h"
#include "base/RecordNames.h"
#include "client/conversation/OpenConversations.h"
#include "client/host/HostClient.h"

#include <map>

namespace korvo {

// What people decide on the requests of agents, in the whole app. For a few seconds nothing leaves, and it can be taken
// back; no view needs to be there when the time is up. On the window's thread.
class Decisions {
public:
    enum class Phase : std::uint8_t {
        Open,        // waits for the person
        Held,        // decided, and not sent yet
        Sending,
        Unconfirmed, // nobody knows whether it arrived, so it isn't sent again
        Sent
    };
    enum class Kind : std::uint8_t { Allowed, Denied, Answered };

    struct State {
        Phase phase{};
        Kind kind{};
        std::string subject;  // what was allowed or denied, or the answer
        std::string problem;  // why the request is open again
        int time = 0;         // in milliseconds, that there was to take it back
        int left = 0;         // of it, when the clock was last set
        double until = 0;     // then it is sent; milliseconds since 1970
        bool rests = false;   // somebody is about to take it back, so the clock stands still
        AnswerDraft draft;
        bool isAnswered = false; // the draft can be sent
        bool isTooLong = false;

        bool operator==(const State&) const = default;
    };

    // By the ids of the conversations' items. One that isn't here is open, and nothing was typed.
    Property<std::map<std::string, State>, Decisions> states;
    Property<int> undoTime{4'000}; // milliseconds; those who use assistive technology need more

    // The requests that the conversation has now can be decided from here on.
    void show(const OpenConversations::Handle& conversation, std::shared_ptr<HostClient> host);

    void allow(std::string request);
    void deny(std::string request);
    void pick(std::string request, int question, int option);
    void write(std::string request, int question, std::string text);
    void answer(std::string request);                  // with what was picked and typed
    void choose(std::string request, int option);      // the one question has this answer

    void undo(std::string request);
    void undoLatest();
    void rest(std::string request, bool rests);
    void linger(std::string request); // who decides by key needs a while to find the way to take it back
    void check(std::string request); // whether an unconfirmed one arrived

    Task<> sendAll(); // at the end of the app: what is held leaves now; ends when it's known what became of it

    using Shown = Members<&Decisions::states, &Decisions::allow, &Decisions::deny, &Decisions::pick, &Decisions::write,
                          &Decisions::answer, &Decisions::choose, &Decisions::undo, &Decisions::undoLatest,
                          &Decisions::rest, &Decisions::linger, &Decisions::check>;

private:
    using Time = std::chrono::steady_clock::time_point;

    struct Request { // as it was when somebody looked at it
        core::SessionTarget target;
        std::weak_ptr<OpenConversation> conversation;
        std::shared_ptr<HostClient> host;
        ConversationItemPointer item;
    };
    struct Decision {
        OpenConversations::Handle conversation; // stays open until the decision has left
        Request request;
        Kind kind{};
        std::vector<AnswerDraft::Answer> answers;
        std::string command; // the id under which it is sent
        Time due{};
        std::uint64_t order = 0; // of the last time that its clock was set
    };

    template <class Change>
    void change(const std::string& request, Change&& change);
    State stateOf(const std::string& request) const;
    void setClock(const std::string& request, std::chrono::milliseconds left, bool rests);
    void decide(const std::string& request, Kind kind, std::string subject, std::vector<AnswerDraft::Answer> answers = {});
    void reopen(const std::string& request, std::string problem);
    Task<> wait(std::string request, std::uint64_t order, std::chrono::milliseconds time);
    Task<> send(std::string request);
    Task<> settle(std::string request, bool isChecked);

    std::unordered_map<std::string, Request> requests_;
    std::unordered_map<std::string, Decision> decisions_;
    std::uint64_t orders_ = 0;
    Tasks tasks_;
};

constexpr auto names(Enumeration<Decisions::Phase>)
{
    using enum Decisions::Phase;
    return enumeration<Decisions::Phase>(
        {{"open", Open}, {"held", Held}, {"sending", Sending}, {"unconfirmed", Unconfirmed}, {"sent", Sent}});
}
constexpr auto names(Enumeration<Decisions::Kind>)
{
    using enum Decisions::Kind;
    return enumeration<Decisions::Kind>({{"allowed", Allowed}, {"denied", Denied}, {"answered", Answered}});
}

} // namespace korvo
