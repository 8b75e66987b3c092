/*
 * Saves typed text through a single running `save` loop. `type` puts the newest text in `waiting_`
 * and starts the loop if none runs; the loop takes texts from there until none is left or an error
 * stops it, then answers those waiting in `saved`. `draft_` is what the disk is known to have, and
 * each write is an edit of it, so `open` has to come first.
 */
#include "client/journal/DraftWriter.h"

namespace korvo {

Task<std::string> DraftWriter::open()
{
    draft_ = co_await database_.read([session = session_](Store& store) { return journal::currentDraft(store, session); });
    co_return draft_.text;
}

void DraftWriter::type(std::string text)
{
    // While something is being saved, nobody knows yet what the disk will have.
    if (!isSaving_ && text == (waiting_ ? *waiting_ : draft_.text))
        return;
    waiting_ = std::move(text);
    if (!std::exchange(isSaving_, true))
        tasks_.start(save());
}

Task<> DraftWriter::save()
{
    last_ = {};
    while (waiting_ && last_) {
        const std::string text = *std::exchange(waiting_, std::nullopt);
        if (text == draft_.text)
            continue;
        const journal::Draft next = draft_.edited(text);
        const Result<bool> isCurrent = co_await outcome(database_.write(
            [session = session_, next](Store& store) { return journal::saveDraft(store, session, next); }));
        if (!isCurrent) {
            last_ = isCurrent.error();
            // A text typed during the failed write is newer and stays.
            if (!waiting_)
                waiting_ = next.text; // for the next try
        } else if (*isCurrent) {
            draft_ = next;
        } else { // somebody else was quicker; this text is in the history
            const Result<journal::Draft> current = co_await outcome(database_.read(
                [session = session_](Store& store) { return journal::currentDraft(store, session); }));
            if (current)
                draft_ = *current;
            else
                last_ = current.error();
        }
    }
    // Cleared before the listeners are called, so that one of them can start the next round; the
    // list is emptied first for the same reason.
    isSaving_ = false;
    for (Answer<void>& listener : std::exchange(listeners_, {}))
        listener(last_);
}

Task<journal::Draft> DraftWriter::saved()
{
    if (waiting_ && !std::exchange(isSaving_, true)) // the last try failed
        tasks_.start(save());
    if (isSaving_)
        co_await answered<void>([this](Answer<void> answer) { listeners_.push_back(std::move(answer)); });
    co_return draft_;
}

Task<std::string> DraftWriter::reload()
{
    (void)co_await outcome(saved());
    co_return co_await open();
}

} // namespace korvo
