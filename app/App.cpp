/*
 * Ties the local computer's session list to the sidebar, the open session and the start of new
 * ones. changed() reads the list through a Watcher, so it runs again when what it read there
 * changes, and passes the list on. Whatever touches LocalHost is posted to the client's loop,
 * while the rest stays on the window's thread.
 */
#include "app/App.h"

#include "base/Clock.h"

#include <algorithm>

namespace korvo {
namespace {

using namespace std::chrono_literals;

std::int64_t now()
{
    return systemClock().unixMilliseconds().value_or(0);
}

} // namespace

struct App::Helper {
    std::optional<LocalHost> host;
};

App::App(SocketLoop& client, SavedData& saved, Places places)
    : client_(client), helper_(std::make_shared<Helper>()),
      hostSocket_(places.hostSocket), host_(std::make_shared<HostClient>(client, hostSocket_)), commands_(*host_, saved.database()),
      conversations_(client, saved.conversations()), computer_(*host_, "this computer"),
      screen(host_, saved.database(), conversations_, decisions_),
      newSession(host_, commands_, [this](std::string session) { wanted_ = std::move(session); })
{
    client_.post([helper = helper_, &client, start = std::move(places.host)] { helper->host.emplace(client, start); });
    changed();
    tasks_.start(tick());
}

App::~App()
{
    // The posted work shares helper_, so Helper outlives this App until the client's thread has
    // let go of the host.
    client_.post([helper = helper_] { helper->host.reset(); });
}

std::string App::trouble() const
{
    return computer_.trouble();
}

// Hands on what is new of this computer.
void App::changed()
{
    const auto sessions = changes_.read([this] {
        // Because isAbsent() is read in here, its change calls changed() again, and a missing host
        // is started without anyone asking.
        if (computer_.isAbsent())
            client_.post([helper = helper_] { helper->host->start(); });
        return computer_.sessions();
    });
    sidebar.show(sessions);
    newSession.learnFrom(sessions);
    // wanted_ is emptied as it is used, so a later list doesn't pull the selection back to that
    // session.
    if (std::ranges::any_of(sessions, [this](const auto& one) { return one->id == wanted_; }))
        sidebar.select(std::exchange(wanted_, ""));
    // Entries are made anew for each list, so the open session is handed its latest one.
    for (const SessionEntryPointer& session : sessions)
        if (session->id == sidebar.selected())
            screen.open(session);
}

Task<> App::tick()
{
    while (true) {
        sidebar.now = now();
        co_await pause(1min);
    }
}

Task<> App::close()
{
    co_await decisions_.sendAll();
    co_await screen.composer.save();
    co_await conversations_.finish();
}

void App::open(std::string session)
{
    sidebar.select(session);
    for (const SessionEntryPointer& one : sidebar.sessions())
        if (one->id == session)
            screen.open(one);
}

void App::tryAgain()
{
    if (computer_.isAbsent())
        client_.post([helper = helper_] { helper->host->start(); }); // the last one may have failed
    computer_.tryAgain();
}

void App::restartHost()
{
    client_.post([socket = hostSocket_] { endHost(socket); });
    computer_.tryAgain(); // it finds nobody, and that starts one
}

} // namespace korvo
