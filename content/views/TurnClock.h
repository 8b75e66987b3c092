#pragma once

#include <QtCore/QObject>
#include <QtCore/QTimer>
#include <QtQml/QQmlEngine>

namespace korvo::content {

// How long an agent has been at it, counted each second by the clock of its computer; in the end, how long it took.
class TurnClock : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(double startedAt MEMBER startedAt_ WRITE setStartedAt NOTIFY changed) // milliseconds since 1970; 0: not known
    Q_PROPERTY(double endedAt MEMBER endedAt_ WRITE setEndedAt NOTIFY changed)
    Q_PROPERTY(double ahead MEMBER ahead_ WRITE setAhead NOTIFY changed) // by which that computer's clock is ahead of ours
    Q_PROPERTY(bool isRunning MEMBER isRunning_ WRITE setRunning NOTIFY changed) // else `text` stands still
    Q_PROPERTY(QString text READ text NOTIFY changed)     // "1:05", in the end "1m"
    Q_PROPERTY(QString spoken READ spoken NOTIFY changed) // "1 minute, 5 seconds"

public:
    explicit TurnClock(QObject* parent = nullptr);

    void setStartedAt(double time) { set(startedAt_, time); }
    void setEndedAt(double time) { set(endedAt_, time); }
    void setAhead(double time) { set(ahead_, time); }
    void setRunning(bool isRunning) { set(isRunning_, isRunning); }
    QString text() const;
    QString spoken() const;

Q_SIGNALS:
    void changed();

private:
    template <class Value>
    void set(Value& member, Value value)
    {
        if (member != value) {
            member = value;
            tick();
        }
    }
    void tick();
    double seconds() const;

    double startedAt_ = 0, endedAt_ = 0, ahead_ = 0;
    bool isRunning_ = false;
    QTimer timer_;
};

} // namespace korvo::content
