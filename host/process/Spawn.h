#pragma once

#include "host/process/AgentEnvironment.h"

#include "base/FileDescriptor.h"

#include <optional>

// Starts agent programs, sign-ins and other children of providers.
namespace korvo::host {

struct ProgramStart {
    std::string program;
    std::vector<std::string> arguments; // the program's name first
    std::string folder;
    const HomeScope* scope = nullptr;
    std::string_view serverPassword;
    std::vector<std::string> agentVariables;
};

// A program that has been started, though its file may still turn out not to run.
struct Spawned {
    pid_t process;             // its keeper or guardian: what ProcessControl.h wants
    FileDescriptor connection; // the host's end of its terminal or socket, which doesn't block
    FileDescriptor status;     // see `korvo_host_spawn_status`
};

// `InvalidArgument`, `PermissionDenied` when confinement forbids it, `AccountCredentialBusy`, `SystemResources`,
// `UnsupportedAccountAdapter` for a credential helper or broker, which this build doesn't have.
Result<Spawned> korvo_host_spawn_stream(const ProgramStart& start);
Result<Spawned> korvo_host_spawn_authenticated(const ProgramStart& start); // must have a password
Result<Spawned> korvo_host_spawn_scoped(const ProgramStart& start);        // must have a scope
Result<Spawned> korvo_host_spawn_account_login(const ProgramStart& start); // must have a scope, and no agent variables

enum class SpawnStatus { undecided = 0, running = 1, failed = -1, outOfDescriptors = -2 };
SpawnStatus korvo_host_spawn_status(int status);

// What a guardian is told besides the program. Its key is the guardian's own, not the account's.
struct GuardianStart {
    std::string_view incarnation; // 32 hexadecimal digits
    std::uint64_t epoch;
    Bytes key;                    // 32 bytes
    int project = -1;             // the project's folder
    bool confinementOption = false;
};

struct SessionStart {
    ProgramStart program;
    Connection connection = Connection::stream; // not `signIn`
    std::string packageRoot;
    std::string_view terminalToken;
    int executable = -1; // the program's open file, which alone may run
    std::optional<std::size_t> errorPlace = {}; // for the standard error of a stream (host/platform/ErrorOutput.h)
    GuardianStart guardian;
};

// Through a guardian while the process registry is open, else as a child of this process.
Result<Spawned> korvo_host_spawn_session(const SessionStart& start);
bool korvo_host_spawn_guarded();

// All that a program gets, checked and made before anything runs.
struct PreparedStart {
    std::string program;
    std::vector<std::string> arguments;
    std::vector<std::string> environment; // with secrets: wiped with the object
    std::string folder;
    Connection connection;
    FileDescriptor hostEnd;        // of the terminal or socket
    FileDescriptor programEnd;
    FileDescriptor errors;         // standard error of a stream
    FileDescriptor errorsReading;  // a guardian's copy of its other end
    FileDescriptor statusReading;
    FileDescriptor statusWriting;
    FileDescriptor credentialLock;
    int executable = -1;

    PreparedStart() = default;
    PreparedStart(PreparedStart&&) = default;
    PreparedStart& operator=(PreparedStart&&) = default;
    ~PreparedStart();
};

// Starts the guardian of a prepared program and gives back its id. The prepared descriptors stay the caller's.
using GuardianLauncher = Result<pid_t> (*)(const PreparedStart& start, const GuardianStart& guardian);
void korvo_host_launch_guardians_with(GuardianLauncher launcher);

} // namespace korvo::host
