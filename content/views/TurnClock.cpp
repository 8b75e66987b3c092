/*
 * Turns a start and an end into texts, and wakes itself whenever a running second is full. Setters
 * that change a value call `tick`, which sets the timer anew and emits `changed`.
 */
#include "content/views/TurnClock.h"

#include "localization/Duration.h"
#include "localization/texts/steps.h"

#include <QtCore/QDateTime>

#include <cmath>

namespace korvo::content {

TurnClock::TurnClock(QObject* parent) : QObject(parent)
{
    timer_.setSingleShot(true);
    timer_.setTimerType(Qt::PreciseTimer);
    connect(&timer_, &QTimer::timeout, this, &TurnClock::tick);
}

double TurnClock::seconds() const
{
    const double now = isRunning_ ? static_cast<double>(QDateTime::currentMSecsSinceEpoch()) + ahead_ : endedAt_;
    // A start that lies ahead of now gives 0, not a negative time.
    return startedAt_ > 0 ? std::max(0.0, (now - startedAt_) / 1000) : 0;
}

void TurnClock::tick()
{
    timer_.stop();
    // At 3.25 seconds it waits 750 ms. Rounding up keeps it from waking just before the second is
    // full.
    if (isRunning_ && startedAt_ > 0)
        timer_.start(static_cast<int>(std::ceil((1 - std::fmod(seconds(), 1)) * 1000))); // when the next second is full
    Q_EMIT changed();
}

QString TurnClock::text() const
{
    const durations::Seconds time(seconds());
    // Stopped without an end after the start, there is no duration to show.
    if (startedAt_ <= 0 || (!isRunning_ && endedAt_ <= startedAt_))
        return {};
    return QString::fromStdString(isRunning_ ? durations::clock(time) : durations::compact(time));
}

QString TurnClock::spoken() const
{
    if (text().isEmpty())
        return {};
    const std::string time = durations::spoken(durations::Seconds(seconds()));
    return QString::fromStdString(isRunning_ ? time : texts::turnTook(time));
}

} // namespace korvo::content
