#pragma once

#include "app/SavedData.h"
#include "app/computers/ComputerSessions.h"
#include "app/session/SessionScreen.h"
#include "app/start/NewSession.h"
#include "hostinstall/LocalHost.h"
#include "workspace/Sidebar.h"

namespace korvo {

// The app without its windows: this computer and its sessions, and the one that is open. On the window's thread.
class App {
    struct Helper; // what lives on the client's thread

public:
    struct Places {
        std::string hostSocket;
        HostStart host; // how to start one when nobody answers
    };

    App(SocketLoop& client, SavedData& saved, Places places);
    ~App();

private: // the others are made of these
    SocketLoop& client_;
    const std::shared_ptr<Helper> helper_;
    const std::string hostSocket_;
    const std::shared_ptr<HostClient> host_;
    HostCommands commands_;
    OpenConversations conversations_;
    Decisions decisions_;
    ComputerSessions computer_;

public:
    Sidebar sidebar;
    SessionScreen screen;
    NewSession newSession;

    bool isLive() const { return computer_.isLive(); }
    std::string trouble() const; // why this computer doesn't answer

    // Ends when what was decided a moment ago has left, and all that was typed and received is on disk.
    Task<> close();

    void open(std::string session);
    void tryAgain();

    // Where nothing but their ancestors tells the person's programs from an agent's, a host knows only the app that it was
    // started by. So another app is a stranger to it, and has to start its own.
    bool isStranger() const { return computer_.isStrange(); }
    void restartHost();

    using Shown = Members<&App::sidebar, &App::screen, &App::newSession, &App::isLive, &App::trouble, &App::open,
                          &App::tryAgain, &App::isStranger, &App::restartHost>;

private:
    void changed();
    Task<> tick();

    std::string wanted_; // a session that was just started, until the computer lists it
    Watcher changes_{[this] { changed(); }};
    Tasks tasks_;
};

} // namespace korvo
