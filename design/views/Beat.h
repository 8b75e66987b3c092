#pragma once

#include <QtCore/QObject>
#include <QtQml/qqmlregistration.h>

namespace korvo::views {

// The one clock of all that moves without end. Put it into what moves:
//
//     Arc { start: beat.seconds * 90; Beat { id: beat; rate: 20; running: Theme.loops && works } }
//
// It runs only while somebody can see that item: not scrolled away, and in the active window. Places follow from the time
// itself, so what turns turns in step, and goes on where it would be.
class Beat : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(bool running READ isRunning WRITE setRunning NOTIFY runningChanged)
    Q_PROPERTY(int rate MEMBER rate_) // steps a second
    Q_PROPERTY(qreal seconds READ seconds NOTIFY secondsChanged)

public:
    explicit Beat(QObject* parent = nullptr) : QObject(parent) {}
    ~Beat() override;

    bool isRunning() const { return running_; }
    void setRunning(bool running);
    double seconds() const { return seconds_; }

Q_SIGNALS:
    void runningChanged();
    void secondsChanged();

private:
    friend class BeatClock;

    bool isSeen() const;
    void show(double now);

    bool running_ = false;
    int rate_ = 20;
    double seconds_ = 0;
};

} // namespace korvo::views
