#pragma once

#include "app/thread/Thread.h"
#include "client/conversation/OpenConversations.h"
#include "client/host/HostClient.h"
#include "services/sessions/SessionEntry.h"

namespace korvo {

// The open session: its conversation, what the person writes to it and decides. On the window's thread.
class SessionScreen {
public:
    SessionScreen(std::shared_ptr<HostClient> host, OpenConversations& conversations);

    Thread thread;

    Property<std::string, SessionScreen> title; // empty when none is open
    Property<std::string, SessionScreen> place; // "korvo · Claude Code · laptop"
    Property<std::string, SessionScreen> provider;
    Property<std::string, SessionScreen> doing; // working, waiting, idle
    Property<std::string, SessionScreen> placeholder;
    Property<std::string, SessionScreen> notice; // what went wrong last, for the person
    Property<std::string> text;                  // what the person is writing
    Property<bool, SessionScreen> isSending;

    bool isOpen() const { return !title().empty(); }
    bool isWorking() const { return doing() == "working" || doing() == "waiting"; }

    void open(SessionEntryPointer session);
    void update(SessionEntryPointer session); // the open one has changed

    void send();
    void stop(); // the turn, not the session
    void decide(std::string row, bool allowed);
    void answer(std::string row, std::string words);

    using Shown =
        Members<&SessionScreen::thread, &SessionScreen::title, &SessionScreen::place, &SessionScreen::provider,
                &SessionScreen::doing, &SessionScreen::placeholder, &SessionScreen::notice, &SessionScreen::text,
                &SessionScreen::isSending, &SessionScreen::isOpen, &SessionScreen::isWorking, &SessionScreen::send,
                &SessionScreen::stop, &SessionScreen::decide, &SessionScreen::answer>;

private:
    struct Command; // what one asks of the session

    void follow();
    Task<> tell(Command command);
    Task<> deliver();
    std::string requestOf(const std::string& row) const;

    const std::shared_ptr<HostClient> host_;
    OpenConversations& conversations_;
    SessionEntryPointer session_;
    OpenConversations::Handle conversation_;
    std::unordered_map<std::string, std::string> drafts_; // of sessions that aren't open
    Watcher changes_{[this] { follow(); }};
    Tasks tasks_;
};

} // namespace korvo
