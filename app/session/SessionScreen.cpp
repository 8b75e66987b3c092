/*
 * Keeps the screen of one session in step with its entry and its conversation. Opening another
 * session clears the thread, opens the conversation, takes over the entry's fields and then shows
 * the snapshot; later changes come in through update and follow.
 */
#include "app/session/SessionScreen.h"

#include "base/Clock.h"

namespace korvo {
namespace {

std::string doingOf(const SessionEntry& session)
{
    // Comes first: a working session that needs the person counts as waiting.
    if (session.needsYou())
        return "waiting";
    return session.group == SessionEntry::Group::Working ? "working" : "idle";
}

std::int64_t now()
{
    return systemClock().unixMilliseconds().value_or(0);
}

} // namespace

// The composer is declared before host_ and so gets its copy before the pointer is moved away.
SessionScreen::SessionScreen(std::shared_ptr<HostClient> host, AppDatabase& database, OpenConversations& conversations,
                             Decisions& decisions)
    : composer(host, database), host_(std::move(host)), conversations_(conversations), decisions_(decisions)
{}

void SessionScreen::open(SessionEntryPointer session)
{
    // The same session again only refreshes its fields and keeps the thread.
    if (session_ && session_->target == session->target)
        return update(std::move(session));
    thread.clear();

    auto opened = conversations_.open(session->target);
    conversation_ = opened ? *opened : nullptr;
    update(std::move(session));
    if (!opened)
        composer.say(openingText(opened.error()));
    follow();
}

void SessionScreen::update(SessionEntryPointer session)
{
    session_ = std::move(session);
    title = session_->title;
    // A practice session goes without its project: "Claude Code · laptop".
    place = (session_->isPractice ? "" : session_->project + " · ") + session_->agent + " · " + session_->computer;
    provider = session_->provider;
    agent = session_->agent;
    computer = session_->computer;
    doing = doingOf(*session_);
    composer.show(session_);
    // Checked on each update, so a session that becomes live later is followed from then on, and
    // only once.
    if (conversation_ && session_->isLive && !conversation_->isFollowed())
        conversation_->follow(host_);
}

// Shows what the conversation has come to, whenever it changes.
void SessionScreen::follow()
{
    if (!conversation_)
        return;
    const auto snapshot = changes_.read([this] { return conversation_->snapshot(); });
    if (!snapshot)
        return;
    thread.show(*snapshot, now());
    decisions_.show(conversation_, host_);
}

} // namespace korvo
