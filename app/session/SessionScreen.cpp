#include "app/session/SessionScreen.h"

#include "base/Clock.h"
#include "client/host/Subscription.h"
#include "core/protocol/Receipt.h"
#include "localization/texts/session.h"

namespace korvo {
namespace {

using protocol::Method;

std::string doingOf(const SessionEntry& session)
{
    if (session.needsYou())
        return "waiting";
    return session.group == SessionEntry::Group::Working ? "working" : "idle";
}

std::int64_t now()
{
    return systemClock().unixMilliseconds().value_or(0);
}

} // namespace

struct SessionScreen::Command {
    Method method{};
    std::string words;
    std::string request; // what it answers
};

SessionScreen::SessionScreen(std::shared_ptr<HostClient> host, OpenConversations& conversations)
    : host_(std::move(host)), conversations_(conversations)
{}

void SessionScreen::open(SessionEntryPointer session)
{
    if (session_ && session_->target == session->target)
        return update(std::move(session));
    if (session_)
        drafts_[session_->id] = text();
    text = std::exchange(drafts_[session->id], "");
    notice = std::string();
    thread.clear();

    auto opened = conversations_.open(session->target);
    conversation_ = opened ? *opened : nullptr;
    if (!opened)
        notice = openingText(opened.error());
    update(std::move(session));
    follow();
}

void SessionScreen::update(SessionEntryPointer session)
{
    session_ = std::move(session);
    title = session_->title;
    place = (session_->isPractice ? "" : session_->project + " · ") + session_->agent + " · " + session_->computer;
    provider = session_->provider;
    doing = doingOf(*session_);
    placeholder = texts::messageAgent(session_->agent);
    if (conversation_ && session_->isLive && !conversation_->isFollowed())
        conversation_->follow(host_);
}

// Shows what the conversation has come to, whenever it changes.
void SessionScreen::follow()
{
    if (!conversation_)
        return;
    const auto snapshot = changes_.read([this] { return conversation_->snapshot(); });
    if (snapshot)
        thread.show(*snapshot, now());
}

Task<> SessionScreen::tell(Command command)
{
    const core::SessionTarget target = session_->target;
    const std::string host = target.host.text(), run = target.incarnation.text(), session = target.session.text();
    const std::string id = Uuid::draw(systemRandom()).value().lowerText();
    protocol::HostRequest request{.op = command.method, .commandId = id, .target = protocol::SessionReference{host, session, run}};
    if (!command.words.empty())
        request.data = command.words;
    if (!command.request.empty())
        request.providerRequestId = command.request;

    Subscription line = host_->follow(); // of its own, so that nothing waits for another reply
    const auto receipt = co_await outcome(line.ask<protocol::Receipt>(request));
    if (!receipt)
        notice = wordsOf(receipt.error());
    else if (!*receipt)
        notice = receipt->refusal().words();
    else
        notice = std::string();
    if (!notice().empty())
        co_await Result<void>(Error::Canceled);
}

Task<> SessionScreen::deliver()
{
    const std::string words = text();
    isSending = true;
    const auto told = co_await outcome(tell({.method = Method::SessionMessage, .words = words}));
    isSending = false;
    if (told && text() == words)
        text = std::string();
}

void SessionScreen::send()
{
    if (session_ && !isSending() && text().find_first_not_of(" \t\n") != std::string::npos)
        tasks_.start(deliver());
}

void SessionScreen::stop()
{
    if (session_)
        tasks_.start(tell({.method = Method::SessionInterrupt}));
}

std::string SessionScreen::requestOf(const std::string& row) const
{
    for (const ThreadRowPointer& one : thread.rows())
        if (one->id == row)
            return one->item->requestId;
    return "";
}

void SessionScreen::decide(std::string row, bool allowed)
{
    if (const std::string request = requestOf(row); !request.empty())
        tasks_.start(tell({.method = allowed ? Method::SessionApprove : Method::SessionDeny, .request = request}));
}

void SessionScreen::answer(std::string row, std::string words)
{
    if (const std::string request = requestOf(row); !request.empty() && !words.empty())
        tasks_.start(tell({.method = Method::SessionAnswer, .words = std::move(words), .request = request}));
}

} // namespace korvo
