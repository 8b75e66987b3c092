/*
 * Gives access to the thread's loop and keeps a loop's guests in a linked list, which each enters
 * at the front and leaves when destroyed.
 */
#include "client/observe/Loop.h"

#include <cassert>
#include <utility>

namespace korvo {

thread_local Loop* Loop::current_ = nullptr;

Loop& Loop::current()
{
    assert(current_ && "this thread has no loop");
    return *current_;
}

void Loop::endGuests()
{
    // Each `end` has to take its guest off the list, or this goes on forever.
    while (guests_)
        guests_->end();
}

Loop::Guest::Guest() : loop_(current()), next_(std::exchange(loop_.guests_, this)), place_(&loop_.guests_)
{
    if (next_)
        next_->place_ = &next_;
}

Loop::Guest::~Guest()
{
    *place_ = next_;
    if (next_)
        next_->place_ = place_;
}

} // namespace korvo
