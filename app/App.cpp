#include "app/App.h"

#include "base/Clock.h"
#include "client/host/Subscription.h"
#include "core/protocol/Receipt.h"

namespace korvo {
namespace {

using namespace std::chrono_literals;
using protocol::Method;

std::int64_t now()
{
    return systemClock().unixMilliseconds().value_or(0);
}

} // namespace

struct App::Helper {
    std::optional<LocalHost> host;
};

App::App(SocketLoop& client, SavedConversations& saved, Places places)
    : client_(client), helper_(std::make_shared<Helper>()),
      host_(std::make_shared<HostClient>(client, places.hostSocket)), conversations_(client, saved),
      computer_(*host_, "this computer"), screen(host_, conversations_)
{
    client_.post([helper = helper_, &client, start = std::move(places.host)] { helper->host.emplace(client, start); });
    changed();
    tasks_.start(tick());
}

App::~App()
{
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
        if (computer_.isAbsent())
            client_.post([helper = helper_] { helper->host->start(); });
        return computer_.sessions();
    });
    sidebar.sessions = sessions;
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

void App::open(std::string session)
{
    sidebar.select(session);
    for (const SessionEntryPointer& one : sidebar.sessions())
        if (one->id == session)
            screen.open(one);
}

void App::tryAgain()
{
    computer_.tryAgain();
}

Task<> App::startSession(std::string provider, std::string folder, std::string message)
{
    const std::string id = Uuid::draw(systemRandom()).value().lowerText();
    protocol::HostRequest request{.op = Method::SessionStart, .commandId = id, .data = message};
    if (provider == "practice")
        request.practice = true;
    else {
        request.provider = {protocol::ProviderKind::Claude, provider};
        request.project = folder;
    }
    Subscription line = host_->follow();
    const auto receipt = co_await outcome(line.ask<protocol::Receipt>(request));
    notice = !receipt ? wordsOf(receipt.error()) : !*receipt ? receipt->refusal().words() : "";
    if (receipt && *receipt && (*receipt)->target)
        sidebar.select(std::string((*receipt)->target->session));
}

void App::start(std::string provider, std::string folder, std::string message)
{
    tasks_.start(startSession(std::move(provider), std::move(folder), std::move(message)));
}

void App::startPractice()
{
    start("practice", "", "Show me how Korvo works.");
}

} // namespace korvo
