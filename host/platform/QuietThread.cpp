#include "host/platform/QuietThread.h"

#include <csignal>

namespace korvo::host {
namespace {

class SignalsBlocked {
public:
    SignalsBlocked()
    {
        sigset_t blocked;
        sigfillset(&blocked);
        // A thread that blocks these would be killed by its own fault before the crash can be recorded.
        for (const int fatal : {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGTRAP})
            sigdelset(&blocked, fatal);
        ::pthread_sigmask(SIG_SETMASK, &blocked, &before_);
    }
    ~SignalsBlocked() { ::pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    SignalsBlocked(const SignalsBlocked&) = delete;
    SignalsBlocked& operator=(const SignalsBlocked&) = delete;

private:
    sigset_t before_;
};

} // namespace

std::thread startQuietThread(std::function<void()> work)
{
    const SignalsBlocked inherited; // by the new thread
    return std::thread(std::move(work));
}

} // namespace korvo::host
