/*
 * Links sources and watchers in both directions, where each link holds its place in the other's
 * list, so that one can be removed without a search. Reading makes the links, `changed` queues
 * each watcher once, and `deliver` calls those queued.
 */
#include "client/observe/Property.h"

#include "client/observe/Loop.h"

namespace korvo {

Source::~Source()
{
    for (const Link& link : watchers_) {
        std::vector<Watcher::Link>& sources = link.watcher->sources_;
        // The last link fills the gap, and its counterpart has to learn the new place. That may be
        // another link of this same source, which a later turn then needs.
        sources[link.place] = sources.back();
        const Watcher::Link& moved = sources[link.place];
        moved.source->watchers_[moved.place].place = link.place;
        sources.pop_back();
    }
}

void Source::follow(Watcher& watcher) const
{
    // Just the latest reading is remembered, so another watcher's reading in between leads to a
    // second link.
    if (std::exchange(lastReading_, watcher.reading_) == watcher.reading_)
        return;
    watchers_.push_back({&watcher, watcher.sources_.size()});
    watcher.sources_.push_back({this, watchers_.size() - 1});
}

void Source::changed()
{
    assert(thread_ == std::this_thread::get_id() && "a property is changed by another thread than its own");
    if (watchers_.empty())
        return;
    for (const Link& link : watchers_)
        if (!link.watcher->due_) {
            Changes::due.push_back(link.watcher);
            // This is the place plus one, so that 0 can mean not queued.
            link.watcher->due_ = Changes::due.size();
        }
    if (Loop* loop = Loop::find(); loop && !std::exchange(loop->willDeliver_, true))
        loop->post([loop] {
            // Reset first, so that a change during the delivery can post another.
            loop->willDeliver_ = false;
            Changes::deliver();
        });
}

void Watcher::forget()
{
    while (!sources_.empty()) {
        const Link link = sources_.back();
        sources_.pop_back();
        std::vector<Source::Link>& watchers = link.source->watchers_;
        watchers[link.place] = watchers.back();
        const Source::Link& moved = watchers[link.place];
        // The moved link may be the one just popped, which has no entry left: after popping place
        // 2, the size is 2.
        if (moved.watcher != this || moved.place < sources_.size())
            moved.watcher->sources_[moved.place].place = link.place;
        watchers.pop_back();
    }
    if (due_)
        Changes::due[std::exchange(due_, 0) - 1] = nullptr;
}

void Changes::deliver()
{
    // Goes by index because a callback may queue more, which can move the vector's contents.
    for (std::size_t next = 0; next < due.size(); ++next) {
        Watcher* watcher = std::exchange(due[next], nullptr);
        if (!watcher)
            continue;
        watcher->due_ = 0;
        watcher->changed_();
    }
    due.clear();
}

} // namespace korvo
