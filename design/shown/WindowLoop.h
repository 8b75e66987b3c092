#pragma once

#include "client/observe/Loop.h"

#include <QtCore/QObject>

namespace korvo::views {

// The toolkit's own loop as the window's thread's.
class WindowLoop final : public Loop {
public:
    WindowLoop();
    ~WindowLoop() override;

    void post(Work work) override;
    void postAfter(std::chrono::nanoseconds pause, Work work) override;

private:
    QObject receiver_; // what is posted ends with it
};

} // namespace korvo::views
