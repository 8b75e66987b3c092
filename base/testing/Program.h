#pragma once

#include "base/FileDescriptor.h"

#include <chrono>
#include <optional>
#include <vector>

namespace korvo::testing {

struct ProgramSettings {
    std::vector<std::string> environment;       // "NAME=value", added to the test's own or in place of it
    std::string folder;                         // to start in
    std::chrono::milliseconds patience{30'000}; // for each wait
};

// A real program that a test starts, talks to and waits for. Who waits in vain gets an exception that shows what the
// program said. When the object goes, so do the program and all that it left in its process group.
class Program {
public:
    explicit Program(std::vector<std::string> command, ProgramSettings settings = {});
    ~Program();
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    void write(std::string_view text);
    void closeInput();

    std::optional<std::string> readLine();             // the next line of its output, or nothing at the end
    std::string waitForLine(std::string_view part);    // passes over lines without this part
    std::string readToEnd();                           // the rest of its output
    void waitForError(std::string_view part);          // anywhere in what it wrote to standard error
    const std::string& errors() const { return errors_; }

    void signal(int number);
    int wait(); // its exit status, or 128 and the number of the signal that ended it
    pid_t id() const { return id_; }

private:
    // Takes in what the program writes until `done`. False when it has ended before.
    template <class Done>
    bool pumpUntil(std::string_view awaited, Done done, bool writing = false);
    void receive(FileDescriptor& from, std::string& into);
    void takeStatus();

    const std::string name_;
    const ProgramSettings settings_;
    pid_t id_ = -1;
    FileDescriptor process_;
    FileDescriptor input_;
    FileDescriptor output_;
    FileDescriptor error_;
    std::string unread_;
    std::string errors_;
    std::optional<int> status_;
};

// The path of a program of this build, which lies beside the test's.
std::string builtProgram(std::string_view name);

} // namespace korvo::testing
