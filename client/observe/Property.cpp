#include "client/observe/Property.h"

#include <algorithm>

namespace korvo {

Source::~Source()
{
    for (Watcher* watcher : watchers_)
        std::erase(watcher->sources_, this);
}

void Source::wasRead() const
{
    Watcher* watcher = Watcher::current;
    if (!watcher || std::ranges::find(watchers_, watcher) != watchers_.end())
        return;
    watchers_.push_back(watcher);
    watcher->sources_.push_back(this);
}

void Source::changed()
{
    const bool wasQuiet = Changes::due.empty();
    for (Watcher* watcher : watchers_)
        if (!std::exchange(watcher->due_, true))
            Changes::due.push_back(watcher);
    if (wasQuiet && !Changes::due.empty() && Changes::wake)
        Changes::wake();
}

void Watcher::forget()
{
    for (const Source* source : sources_)
        std::erase(source->watchers_, this);
    sources_.clear();
    if (std::exchange(due_, false))
        std::ranges::replace(Changes::due, this, nullptr);
}

void Changes::deliver()
{
    for (std::size_t next = 0; next < due.size(); ++next) {
        Watcher* watcher = std::exchange(due[next], nullptr);
        if (!watcher)
            continue;
        watcher->due_ = false;
        watcher->changed_();
    }
    due.clear();
}

} // namespace korvo
