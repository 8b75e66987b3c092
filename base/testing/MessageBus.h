#pragma once

#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"

namespace korvo::testing {

// A message bus of the test's own, which its programs take for both the session's and the system's.
class MessageBus {
public:
    MessageBus();

    // One for the whole test program, which finds it through its environment. Use this where the code under test uses
    // GLib: it keeps the first bus that it meets for good, and ends the process when that bus goes.
    static const MessageBus& ofThisProcess();

    const std::string& address() const { return address_; }
    std::vector<std::string> environment() const; // for the programs that a test starts

private:
    TemporaryFolder folder_;
    Program daemon_;
    std::string address_;
};

// gnome-keyring on a bus: its default keyring is empty and unlocked, and lies in a folder of its own.
class Keyring {
public:
    explicit Keyring(const MessageBus& bus);

private:
    TemporaryFolder folder_;
    Program daemon_;
};

} // namespace korvo::testing
