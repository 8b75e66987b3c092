/*
 * Runs posted work in Qt's event loop, through a QObject that receives the queued calls and
 * timers.
 */
#include "design/shown/WindowLoop.h"

#include <QtCore/QTimer>

#include <memory>

namespace korvo::views {
namespace {

// All copies share one Work, so it need not be copyable itself.
auto callable(Work work) // Qt copies what it is to call
{
    return [work = std::make_shared<Work>(std::move(work))] { (*work)(); };
}

} // namespace

WindowLoop::WindowLoop()
{
    current_ = this;
}

WindowLoop::~WindowLoop()
{
    endGuests();
    current_ = nullptr;
}

void WindowLoop::post(Work work)
{
    // Queued even on the same thread, so work never runs inside post.
    QMetaObject::invokeMethod(&receiver_, callable(std::move(work)), Qt::QueuedConnection);
}

void WindowLoop::postAfter(std::chrono::nanoseconds pause, Work work)
{
    // Rounds up, so that work is never early: 1.2 ms becomes 2 ms.
    const auto time = std::chrono::ceil<std::chrono::milliseconds>(pause);
    // Goes through post, so that the timer is started on the receiver's thread, whichever thread
    // calls.
    post([this, time, call = callable(std::move(work))] { QTimer::singleShot(time, &receiver_, call); });
}

} // namespace korvo::views
