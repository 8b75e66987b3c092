/*
 * Runs the app's client side inside a test, with the calling thread playing the window's. `wait`
 * starts a task and pumps the window's loop through `runUntil` until the result is there, so work
 * that needs this loop stands still between such calls. Conversations are built over the client
 * thread and the saved conversations, which need the open database. The destructor goes the other
 * way: it finishes the conversations, ends the client thread and drops the database last.
 */
#pragma once

#include "client/conversation/OpenConversations.h"
#include "client/host/HostClient.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/WorkLoop.h"
#include "client/store/SavedConversations.h"

#include <poll.h>

namespace korvo::testing {

// The app without its windows: its database, connections and conversations on threads of their own, and the calling
// thread in place of the window's.
class AppClient {
public:
    AppClient(const std::string& folder, const std::string& socket)
    {
        wait(on(storage_, [this, path = folder + "/sessions.sqlite"]() -> Task<> {
            database_ = co_await AppDatabase::open(path);
        })).value();
        host = std::make_shared<HostClient>(*client_, socket);
        saved.emplace(*database_);
        conversations.emplace(*client_, *saved);
    }
    ~AppClient()
    {
        wait(conversations->finish()).value();
        tasks_.stop();
        conversations.reset();
        host.reset();
        client_.reset();
        // The database goes on the storage thread, where it was opened.
        wait(on(storage_, [this]() -> Task<> {
            database_.reset();
            co_return;
        })).value();
    }

    // Opens a conversation and follows it, again whenever the line has broken.
    OpenConversations::Handle follow(const core::SessionTarget& target)
    {
        OpenConversations::Handle conversation = conversations->open(target).value();
        conversation->follow(host);
        // One place for one conversation: a second `follow` takes it over, and from then on
        // `runUntil` mends the line of the newer one. The pointer is weak, so it doesn't keep the
        // conversation open.
        followed_ = conversation;
        return conversation;
    }

    void runUntil(const std::function<bool()>& holds)
    {
        const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        // Asked before the loop runs, so what holds already returns at once, with the ready work
        // left for later.
        while (!holds()) {
            if (std::chrono::steady_clock::now() > until)
                throw std::runtime_error("never came true");
            window_.runReady();
            const auto followed = followed_.lock();
            // Only an end by failure is followed anew; other ends stay for the test to see.
            if (followed && followed->followEnd() && followed->followEnd()->reason == FollowEnd::Reason::Failed)
                followed->follow(host);
            ::poll(nullptr, 0, 1);
        }
    }

    template <class T>
    Result<T> wait(Task<T> task)
    {
        std::optional<Result<T>> result;
        tasks_.start(tell(std::move(task), result));
        runUntil([&] { return result.has_value(); });
        return *std::move(result);
    }

private:
    template <class T>
    static Task<> tell(Task<T> task, std::optional<Result<T>>& result)
    {
        result = co_await outcome(std::move(task));
    }

    WorkLoop window_;
    LoopThread storage_;
    // Optional, so that the destructor can end this thread before the database goes.
    std::optional<LoopThread> client_{std::in_place};
    std::unique_ptr<AppDatabase> database_;
    std::weak_ptr<OpenConversation> followed_;
    Tasks tasks_;

public:
    std::shared_ptr<HostClient> host;
    std::optional<SavedConversations> saved;
    std::optional<OpenConversations> conversations;
};

// What stood in a conversation and doesn't any more; empty when nothing is lost.
inline std::string lossBetween(const ConversationSnapshotPointer& before, const ConversationSnapshotPointer& now)
{
    if (!before || !now)
        return before ? "everything" : "";
    for (const ConversationItemPointer& item : before->items) {
        // Matched by identifier, so a changed order is no loss. Text is compared by length: "Hello
        // 1" that has become "Hello" (7 bytes, now 5) is reported.
        const auto same = std::ranges::find(now->items, item->id, [](const auto& one) { return one->id; });
        if (same == now->items.end() || (*same)->text.size() < item->text.size())
            return fmt::format("{} \"{}\"", nameOf(item->kind), item->text);
    }
    return "";
}

} // namespace korvo::testing
