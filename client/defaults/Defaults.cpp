/*
 * Keeps settings in memory and in a file, and carries changes both ways. Those made here count in
 * memory at once and are collected for a write on the writer's thread. The watcher, on that same
 * thread, reads the file again when it was written or replaced, and sends the values back. Results
 * cross to the owner's loop through Home, whose `owner` is null once Defaults is gone. takeOver
 * lays unwritten changes over what was read, so that older values don't undo them.
 */
#include "client/defaults/Defaults.h"

#include "client/log/Log.h"

#include <latch>
#include <sys/inotify.h>
#include <unistd.h>

namespace korvo {

using namespace std::chrono_literals;

// Where the writer's thread brings what it has read and done. Its owner may be gone by then.
struct Defaults::Home {
    Loop& loop;
    // Read and cleared without a lock, so Defaults has to end on the thread of `loop`.
    Defaults* owner;

    static void tell(const std::shared_ptr<Home>& home, std::move_only_function<void(Defaults&)> what)
    {
        home->loop.post([home, what = std::move(what)]() mutable {
            if (home->owner)
                what(*home->owner);
        });
    }
};

// Reads the file again whenever someone has replaced it.
class Defaults::Watcher {
public:
    Watcher(const DefaultsFile& file, EventLoop& loop, std::shared_ptr<Home> home)
        : file_(file), home_(std::move(home)), changes_(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC))
    {
        // The folder is watched, not the file: a file moved into its place is a new one, which a
        // watch on the old one would miss.
        const std::string folder = file_.path().parent_path();
        ::inotify_add_watch(changes_.get(), folder.c_str(), IN_MOVED_TO | IN_CLOSE_WRITE);
        if (auto watch = loop.watch(changes_.get(), Readiness::readable, [this](Readiness) { look(); }))
            watch_ = *std::move(watch);
        read(); // it may have changed before there was a watch
    }

private:
    void look()
    {
        bool isOurs = false;
        alignas(inotify_event) std::array<char, 4096> buffer;
        for (ssize_t size; (size = ::read(changes_.get(), buffer.data(), buffer.size())) > 0;)
            for (ssize_t at = 0; at < size;) {
                const auto* event = reinterpret_cast<const inotify_event*>(buffer.data() + at);
                isOurs |= event->len > 0 && file_.path().filename() == event->name;
                // Events differ in length, as the name follows the fixed 16 bytes. With a `len` of
                // 16, the next one begins 32 further on.
                at += static_cast<ssize_t>(sizeof *event + event->len);
            }
        if (isOurs)
            read();
    }

    void read()
    {
        if (auto values = file_.read())
            Home::tell(home_, [values = *std::move(values)](Defaults& owner) mutable { owner.takeOver(std::move(values)); });
    }

    const DefaultsFile file_;
    const std::shared_ptr<Home> home_;
    const FileDescriptor changes_;
    // Declared last, so that the loop stops watching before the descriptor closes.
    EventLoop::Watch watch_;
};

Defaults::Defaults(const std::filesystem::path& folder, SocketLoop& writer)
    : file_(folder), writer_(writer), home_(std::make_shared<Home>(Loop::current(), this))
{
    if (auto values = file_.read())
        values_ = *std::move(values);
    else
        logs::storage.failure("Read defaults", values.error());
    // `this` can be used there, as the destructor waits for a later task of the same thread.
    writer_.post([this] { watcher_ = std::make_unique<Watcher>(file_, writer_.events(), home_); });
}

Defaults::~Defaults()
{
    home_->owner = nullptr;
    std::latch done(1);
    writer_.post([&] { // after all that it was given to write
        watcher_.reset();
        done.count_down();
    });
    // The task refers to `done` and `this`, so nothing may go on before it ends. On the writer's
    // own thread this would wait forever.
    done.wait();
    if (const Outcome outcome = waiting_.empty() ? Outcome() : file_.change(waiting_); !outcome)
        logs::storage.failure("Write defaults", outcome.error());
}

void Defaults::change(std::string_view key, std::optional<std::string> value)
{
    const auto found = values_.find(key);
    if (value ? found != values_.end() && found->second == *value : found == values_.end())
        return;
    if (value)
        values_.insert_or_assign(std::string(key), *value);
    else
        values_.erase(found);
    // No value means that the key is to be erased from the file. A later change of the same key
    // replaces this one.
    waiting_.insert_or_assign(std::string(key), std::move(value));
    writeSoon();
}

void Defaults::writeSoon()
{
    // Changes at 0, 30 and 80 ms share the write at 100.
    if (std::exchange(isWritingSoon_, true))
        return;
    home_->loop.postAfter(100ms, [home = home_] {
        if (home->owner)
            home->owner->write();
    });
}

void Defaults::write()
{
    isWritingSoon_ = false;
    if (!underWay_.empty()) // the disk is slow
        return writeSoon();
    underWay_ = std::exchange(waiting_, {});
    writer_.post([file = file_, changes = underWay_, home = home_] {
        const Outcome outcome = file.change(changes);
        if (!outcome)
            logs::storage.failure("Write defaults", outcome.error());
        Home::tell(home, [isWritten = outcome.has_value()](Defaults& owner) {
            // merge leaves alone the keys that `waiting_` already has, so a newer value wins: if 1
            // failed and 2 waits, 2 stays.
            if (!isWritten)
                owner.waiting_.merge(owner.underWay_); // with the next change
            owner.underWay_.clear();
        });
    });
}

// What others have changed. Of what is being written here, the file still has an older value.
void Defaults::takeOver(DefaultsFile::Values found)
{
    // The older changes come first: if the file says 1, 2 is under way and 3 waits, 3 remains.
    for (const auto& change : {std::cref(underWay_), std::cref(waiting_)})
        for (const auto& [key, value] : change.get()) {
            if (value)
                found.insert_or_assign(key, *value);
            else
                found.erase(key);
        }
    const DefaultsFile::Values old = std::exchange(values_, std::move(found));
    // A missing key counts as an empty text, so a follower isn't called when one becomes the
    // other.
    const auto valueIn = [](const DefaultsFile::Values& values, const std::string& key) {
        const auto place = values.find(key);
        return place == values.end() ? std::string_view() : std::string_view(place->second);
    };
    for (Follower* follower : std::vector(followers_)) // one that is called may end others
        if (std::ranges::find(followers_, follower) != followers_.end() &&
            valueIn(old, follower->key_) != valueIn(values_, follower->key_))
            follower->call_();
}

Defaults::Follower::Follower(Defaults& defaults, std::string key, std::function<void()> call)
    : defaults_(defaults), key_(std::move(key)), call_(std::move(call))
{
    // The address is kept, so a follower has to stay where it is, and has to end before Defaults
    // does.
    defaults_.followers_.push_back(this);
}

Defaults::Follower::~Follower()
{
    std::erase(defaults_.followers_, this);
}

} // namespace korvo
