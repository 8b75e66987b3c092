#pragma once

#include "base/FileDescriptor.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

namespace korvo::testing {

// A stand-in of OpenCode: an HTTP server on a port of this computer, which tells what the test tells it to, and a
// program that says where it listens.
class OpenCodeServer {
public:
    OpenCodeServer();
    ~OpenCodeServer();

    void putProgram(const std::string& path) const;

    // An event for whoever listens, R"("type":"session.idle","properties":{})". Waits until somebody does.
    void tell(std::string_view members);
    void tellRaw(std::string_view bytes); // of the stream

    // The next request that has this part: "POST /session/ses_1/abort {…}". Waits for it.
    std::string request(std::string_view part);

    void answerNext(std::string_view response) { nextAnswer_ = response; } // the whole HTTP response
    void hangUp(); // on those who listen

private:
    struct Connection {
        FileDescriptor socket;
        std::jthread thread;
    };

    void listen();
    void serve(int socket);
    std::string answerTo(std::string_view request);

    FileDescriptor listener_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> requests_;
    std::vector<int> streams_;
    std::string nextAnswer_;
    std::list<Connection> connections_;
    std::jthread listening_; // last: it uses all the others
};

} // namespace korvo::testing
