/*
 * Drives all running beats from one shared timer, which rests when none of them can be seen. A
 * beat joins the clock in setRunning and leaves it there or in its destructor. Each tick passes
 * the same time to the beats in sight, and each of them rounds it down to a step of its own rate.
 * When the timer rests, signals from the windows make the clock look again.
 */
#include "design/views/Beat.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <QtQuick/QQuickItem>
#include <QtQuick/QQuickWindow>

#include <algorithm>
#include <cmath>
#include <vector>

namespace korvo::views {

// Ticks while one of them can be seen. Whatever could change that (scrolling, another active window) makes a window draw a
// frame or tell its state, and only then does a resting clock look again.
class BeatClock : public QObject {
public:
    static BeatClock& get()
    {
        static auto& clock = *new BeatClock; // outlives every item
        return clock;
    }

    void add(Beat& beat)
    {
        beats_.push_back(&beat);
        if (auto* item = qobject_cast<QQuickItem*>(beat.parent())) {
            // An item may get its window later or move to another. Unique, because an item can
            // hold several beats or start one again.
            connect(item, &QQuickItem::windowChanged, this, &BeatClock::follow, Qt::UniqueConnection);
            follow(item->window());
        }
        look();
    }
    void remove(Beat& beat) { std::erase(beats_, &beat); }

private:
    BeatClock()
    {
        time_.start();
        timer_.setTimerType(Qt::PreciseTimer);
        connect(&timer_, &QTimer::timeout, this, &BeatClock::tick);
    }

    void follow(QQuickWindow* window)
    {
        if (!window)
            return;
        connect(window, &QQuickWindow::afterAnimating, this, &BeatClock::look, Qt::UniqueConnection);
        connect(window, &QWindow::activeChanged, this, &BeatClock::look, Qt::UniqueConnection);
    }

    void look()
    {
        // While the timer runs, the ticks themselves find out what is seen, so the frames they
        // cause cost little here.
        if (!timer_.isActive() && std::ranges::any_of(beats_, &Beat::isSeen))
            tick();
    }

    void tick()
    {
        const double now = time_.nsecsElapsed() / 1e9;
        int rate = 0;
        // A beat's signal can run QML that stops or destroys other beats. So the loop goes over a
        // copy, and looks up each pointer in the real list before it uses it.
        const std::vector<Beat*> beats = beats_; // one may end another
        for (Beat* const beat : beats)
            if (std::ranges::find(beats_, beat) != beats_.end() && beat->isSeen()) {
                rate = std::max(rate, beat->rate_);
                beat->show(now);
            }
        // The fastest beat in sight sets the pace: rates of 10 and 20 give 50 ms. A timer that
        // already has the right interval is left alone.
        if (rate == 0)
            timer_.stop();
        else if (!timer_.isActive() || timer_.interval() != 1000 / rate)
            timer_.start(1000 / rate);
    }

    std::vector<Beat*> beats_;
    QElapsedTimer time_;
    QTimer timer_;
};

Beat::~Beat()
{
    if (running_)
        BeatClock::get().remove(*this);
}

void Beat::setRunning(bool running)
{
    // Keeps a beat from being in the clock's list twice.
    if (running_ == running)
        return;
    running_ = running;
    if (running)
        BeatClock::get().add(*this);
    else
        BeatClock::get().remove(*this);
    Q_EMIT runningChanged();
}

bool Beat::isSeen() const
{
    const auto* const item = qobject_cast<QQuickItem*>(parent());
    if (!item || !item->isVisible() || !item->window() || !item->window()->isActive() || !item->window()->isExposed())
        return false;
    // Starts with the item's rectangle in the scene and cuts it by each outer item that clips,
    // such as a scrolled list. What is left must overlap the window.
    QRectF seen = item->mapRectToScene(QRectF(0, 0, item->width(), item->height()));
    for (const QQuickItem* outer = item->parentItem(); outer && !seen.isEmpty(); outer = outer->parentItem())
        if (outer->clip())
            seen &= outer->mapRectToScene(outer->clipRect());
    return seen.intersects(QRectF(QPointF(), item->window()->size()));
}

void Beat::show(double now)
{
    // At a rate of 20, 1.234 s gives step 24, so 1.2. The 0.1 forgives a tick that comes slightly
    // early: 1.248 s already gives step 25, so 1.25.
    const double step = std::floor(now * rate_ + 0.1) / rate_; // all of one rate change together
    // A slow beat is also called at a faster one's pace, and tells only its own steps.
    if (step == seconds_)
        return;
    seconds_ = step;
    Q_EMIT secondsChanged();
}

} // namespace korvo::views
