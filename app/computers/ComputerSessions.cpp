/*
 * Follows the host's news and keeps the computer's session list up to date from it. run() repeats
 * follow(), which subscribes, reads the list page by page and reads it again after news. When
 * follow() ends, lost() works out what to say, and run() waits before the next try. show() builds
 * the entries from the rows, the open requests and isLive, so it has to run after these change.
 */
#include "app/computers/ComputerSessions.h"

#include "client/host/Refusal.h"
#include "client/host/Subscription.h"
#include "core/protocol/AttentionPages.h"

#include <algorithm>

namespace korvo {
namespace {

using namespace std::chrono_literals;
using protocol::Method;

constexpr auto shortestPause = 300ms;
constexpr auto longestPause = 30s;
constexpr auto unnoticed = 2s;      // a drop that is over by then is never seen
constexpr auto gathering = 250ms;   // while agents work, the list is read no more often
constexpr std::uint32_t aliveEvery = 10'000;

bool isRequest(const protocol::AttentionItem& item)
{
    return item.kind == "question" || item.kind == "approval";
}

} // namespace

ComputerSessions::ComputerSessions(HostClient& host, std::string name) : host_(host), name_(std::move(name))
{
    following_.start(run());
}

void ComputerSessions::tryAgain()
{
    if (isLive())
        return;
    // Starting over cuts short a wait of up to 30 seconds, and the waits after it grow from the
    // shortest again.
    pause_ = {};
    following_.stop();
    following_.start(run());
}

Task<> ComputerSessions::run()
{
    while (true) {
        const Result<void> ended = co_await outcome(follow());
        lost(ended ? Error::Disconnected : ended.error());
        // From zero this gives 300 ms, then 600, 1200 and so on up to 30 s. follow() sets it back
        // to zero once the list has been read.
        pause_ = std::clamp<std::chrono::nanoseconds>(pause_ * 2, shortestPause, longestPause);
        co_await pause(pause_);
    }
}

Task<> ComputerSessions::follow()
{
    Subscription news = host_.follow();
    const auto begun = co_await news.ask<protocol::AttentionFollowed<>>(
        {.op = Method::AttentionSubscribe, .overviewRevision = 0, .aliveEveryMilliseconds = aliveEvery});
    if (!begun)
        co_await refused(begun.refusal());
    open_.clear();
    // Read after subscribing, so that a change in between still arrives as news.
    co_await readSessions();
    pause_ = {};
    // If the line is back before the two seconds are over, isLive never turns false.
    grace_.stop();
    trouble = std::string();
    isStrange = false;
    isAbsent = false;
    isLive = true;
    hasListed = true;
    show();

    while (true) {
        const HostMessage message = co_await news.next();
        const auto page = HostReply<protocol::AttentionPage>::readNotice(message);
        if (!page)
            continue; // a sign of life
        // Cleared items go first, so one that a page names in both lists ends up open.
        for (const protocol::ClearedAttention& cleared : (*page)->cleared)
            std::erase_if(open_, [&](const auto& item) { return static_cast<std::uint64_t>(item.id) == cleared.attention; });
        for (const protocol::AttentionItem& item : (*page)->attention) {
            if (!isRequest(item))
                continue;
            // An item that is sent again replaces the earlier one, so each id is in the list once.
            std::erase_if(open_, [&](const auto& known) { return known.id == item.id; });
            open_.push_back(item);
            open_.back().delivery = {}; // the one text that isn't the item's own
        }
        // News that comes during the pause waits in turn, which limits the reading to about four
        // times a second.
        co_await pause(gathering);
        co_await readSessions();
        show();
    }
}

Task<> ComputerSessions::readSessions()
{
    std::vector<Row> rows;
    std::optional<std::uint64_t> next = 0;
    while (next) {
        const auto page = co_await host_.ask<protocol::SessionList<>>({.op = Method::SessionList, .after = *next});
        if (!page)
            co_await refused(page.refusal());
        for (const protocol::SessionRow& row : page->sessions)
            rows.push_back(page.keep(row));
        next = page->next;
    }
    // Replaced only when the last page is in, so a failure midway leaves the old list as it was.
    rows_ = std::move(rows);
}

// Ends who waits for it, in the host's words.
Result<void> ComputerSessions::refused(const Refusal& refusal)
{
    refusal_ = refusal;
    return Error::Canceled;
}

void ComputerSessions::lost(Error why)
{
    // Taken out here, so that the next drop isn't explained with an old refusal.
    const Refusal refusal = std::exchange(refusal_, {});
    trouble = refusal.code.empty() ? wordsOf(why) : refusal.words();
    isStrange = refusal.code == errorName(Error::OwnerProofRequired);
    // App::changed() watches this and starts a host when it is set.
    isAbsent = why == Error::HostUnavailable;
    if (!isLive())
        return;
    // self is a parameter and not a capture, because the lambda is gone by the time the coroutine
    // resumes, while its parameters live on in it.
    const auto tell = [](ComputerSessions& self) -> Task<> {
        co_await pause(unnoticed);
        self.isLive = false;
        self.show();
    };
    grace_.start(tell(*this));
}

void ComputerSessions::show()
{
    std::vector<SessionEntryPointer> entries;
    entries.reserve(rows_.size());
    // The rows outlast a drop, so the sessions stay listed and only their isLive changes.
    for (const Row& row : rows_)
        entries.push_back(makeSessionEntry(*row, open_, {name_, isLive()}));
    sessions = std::move(entries);
}

} // namespace korvo
