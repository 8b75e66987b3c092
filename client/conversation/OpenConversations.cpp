/*
 * Hands out shared handles to conversations and decides with `residency_` which stay in memory.
 * `open` takes a lease and counts the handle in its entry; the handle's deleter gives both back.
 * With the last handle the conversation is settled, while its entry stays until a plan evicts it
 * or memory runs short. `finish` waits for the settling to end, whereas `closeAll` closes without
 * saving.
 */
#include "client/conversation/OpenConversations.h"

#include "client/log/Log.h"
#include "localization/texts/conversation.h"

#include <charconv>
#include <fstream>

namespace korvo {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t bytesOfOne = 40 * 1024 * 1024; // what a conversation may take up, with all that stands on it
constexpr auto betweenLooksAtMemory = 10s;

// Empty if the file can't be read. Both figures are then 0, and `isMemoryShort` says no.
std::string readMeminfo()
{
    std::ifstream file("/proc/meminfo");
    return {std::istreambuf_iterator<char>(file), {}};
}

std::uint64_t numberBehind(std::string_view name, std::string_view meminfo)
{
    const std::size_t place = meminfo.find(name);
    if (place == meminfo.npos)
        return 0;
    meminfo.remove_prefix(place + name.size());
    // If nothing but spaces follow, the search gives `npos`, and the minimum keeps this from going
    // past the end.
    meminfo.remove_prefix(std::min(meminfo.find_first_not_of(' '), meminfo.size()));
    std::uint64_t number = 0;
    // Stops at the first character that is no digit, such as the space before "kB". Without a
    // number the result stays 0.
    std::from_chars(meminfo.data(), meminfo.data() + meminfo.size(), number);
    return number;
}

} // namespace

bool isMemoryShort(std::string_view meminfo)
{
    // With 16,000,000 in total, 1,599,999 is short and 1,600,000 is not. Both figures have the
    // same unit, so it doesn't matter here.
    return numberBehind("MemAvailable:", meminfo) < numberBehind("MemTotal:", meminfo) / 10;
}

std::string openingText(Error error)
{
    switch (error) {
    case Error::ConversationLimit: return texts::conversationLimit();
    case Error::Closed: return texts::conversationClosed();
    default: return texts::conversationMemoryFailed();
    }
}

OpenConversations::OpenConversations(Loop& client, SavedConversations& saved) : client_(client), saved_(saved) {}

OpenConversations::~OpenConversations()
{
    *self_ = nullptr;
}

Result<OpenConversations::Handle> OpenConversations::open(const core::SessionTarget& target)
{
    if (isClosed_)
        return Error::Closed;
    const auto plan = residency_.acquire(target, bytesOfOne);
    if (!plan)
        return Error::ConversationLimit;
    forget(*plan);

    // The reference holds until `entries_` next grows or shrinks, so evicted entries are forgotten
    // before it is taken.
    Entry& entry = entryFor(target);
    ++entry.handles;
    auto giveBack = [self = self_, conversation = entry.conversation, lease = plan->lease](OpenConversation*) mutable {
        const auto held = std::move(conversation); // somebody may still have a weak pointer, and with it all of this
        if (*self != nullptr)
            (*self)->release(held->target, lease);
    };
    // A handle has a count of its own, apart from the entry's pointer, so that its deleter runs
    // when its own last copy goes. The conversation it keeps in there outlives even its entry.
    return Handle(entry.conversation.get(), std::move(giveBack));
}

OpenConversations::Entry& OpenConversations::entryFor(const core::SessionTarget& target)
{
    const auto found =
        std::ranges::find_if(entries_, [&](const Entry& entry) { return entry.conversation->target == target; });
    if (found != entries_.end())
        return *found;
    return entries_.emplace_back(std::make_shared<OpenConversation>(target, client_, saved_));
}

void OpenConversations::release(const core::SessionTarget& target, const core::Residency::Lease& lease)
{
    const auto plan = residency_.release(lease);
    if (!plan)
        return; // all were closed
    Entry& entry = entryFor(target);
    // `settle` gets its own pointer, so saving goes on even if the plan below evicts this entry.
    // `entry` must not be used after `forget`.
    if (--entry.handles == 0)
        tasks_.start(settle(entry.conversation));
    forget(*plan);
    if (!isWatchingMemory_)
        tasks_.start(watchMemory());
}

void OpenConversations::forget(const core::Residency::Plan& plan)
{
    std::erase_if(entries_, [&](const Entry& entry) {
        return std::ranges::find(plan.evicted, entry.conversation->target) != plan.evicted.end();
    });
}

void OpenConversations::dropWarm()
{
    forget(residency_.dropWarm());
}

Task<> OpenConversations::settle(std::shared_ptr<OpenConversation> given)
{
    const auto conversation = std::move(given); // and let go of at the end
    // `finish` looks at this count right after starting such tasks, so it has to rise before the
    // first wait.
    ++settling_;
    // A failure is logged and goes no further, so the count still falls and `finish` gets its
    // answer.
    if (const Outcome settled = co_await outcome(conversation->settle()); !settled)
        logs::storage.failure("Settle conversation", settled.error());
    if (--settling_ == 0 && finishing_)
        (*std::exchange(finishing_, std::nullopt))({});
}

Task<> OpenConversations::finish()
{
    isClosed_ = true;
    // Those without handles began to settle when their last one was released, and are in
    // `settling_` if they aren't done.
    for (const Entry& entry : entries_)
        if (entry.handles > 0)
            tasks_.start(settle(entry.conversation));
    // With nothing left to settle nobody would give the answer, and this would wait for ever.
    if (settling_ > 0)
        co_await answered<void>([this](Answer<void> answer) { finishing_.emplace(std::move(answer)); });
}

void OpenConversations::closeAll()
{
    isClosed_ = true;
    for (const Entry& entry : entries_)
        entry.conversation->close();
    // Leases end here. When a handle that is still out is released later, there is no plan for it,
    // and `release` returns before `entryFor` could make a new entry.
    forget(residency_.dropAll());
}

Task<> OpenConversations::watchMemory()
{
    isWatchingMemory_ = true;
    // Ends once no conversation is warm; the next release starts it again.
    while (counts().warm > 0) {
        co_await pause(betweenLooksAtMemory);
        // The file is read on the client's thread, so that the window's doesn't wait for it.
        const bool isShort = co_await on(client_, []() -> Task<bool> { co_return isMemoryShort(readMeminfo()); });
        if (isShort)
            dropWarm();
    }
    isWatchingMemory_ = false;
}

} // namespace korvo
