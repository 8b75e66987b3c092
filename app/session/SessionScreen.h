#pragma once

#include "app/composer/Composer.h"
#include "app/requests/Decisions.h"
#include "app/thread/Thread.h"
#include "client/conversation/OpenConversations.h"
#include "client/host/HostClient.h"
#include "services/sessions/SessionEntry.h"

namespace korvo {

// The open session: its conversation, what the person writes to it and decides. On the window's thread.
class SessionScreen {
public:
    SessionScreen(std::shared_ptr<HostClient> host, AppDatabase& database, OpenConversations& conversations,
                  Decisions& decisions);

    Thread thread;
    Composer composer;

    Property<std::string, SessionScreen> title; // empty when none is open
    Property<std::string, SessionScreen> place; // "korvo · Claude Code · laptop"
    Property<std::string, SessionScreen> provider;
    Property<std::string, SessionScreen> agent;    // "Claude Code"
    Property<std::string, SessionScreen> computer;
    Property<std::string, SessionScreen> doing; // working, waiting, idle

    Decisions& decisions() const { return decisions_; }
    bool isOpen() const { return !title().empty(); }

    void open(SessionEntryPointer session);
    void update(SessionEntryPointer session); // the open one has changed

    using Shown = Members<&SessionScreen::thread, &SessionScreen::composer, &SessionScreen::title, &SessionScreen::place,
                          &SessionScreen::provider, &SessionScreen::agent, &SessionScreen::computer, &SessionScreen::doing,
                          &SessionScreen::isOpen, &SessionScreen::decisions>;

private:
    void follow();

    const std::shared_ptr<HostClient> host_;
    OpenConversations& conversations_;
    Decisions& decisions_;
    SessionEntryPointer session_;
    OpenConversations::Handle conversation_;
    Watcher changes_{[this] { follow(); }};
};

} // namespace korvo
