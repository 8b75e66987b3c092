#pragma once

#include "base/JsonValue.h"
#include "host/process/AgentEnvironment.h"
#include "host/process/Spawn.h"

#include <chrono>

// Short runs of agent programs for the host's own questions: their version, their sign-in, their models. For workers:
// these calls wait, though never past the deadline, and end at once when the host stops. Nothing of a run outlives it.
namespace korvo::host {

using ProviderDeadline = std::chrono::steady_clock::time_point;

// From now on; how long a command may take.
inline constexpr std::chrono::seconds commandTime{4};
inline constexpr std::chrono::seconds conversationTime{10};
ProviderDeadline after(std::chrono::nanoseconds time);

struct ProgramRun {
    std::string program;
    std::vector<std::string> arguments;  // without the program's name
    std::string folder;                  // to start in
    const HomeScope* account = nullptr;  // else the program runs on the person's own sign-in
    bool privateHome = false;            // the account's folder serves for temporary files too
};

struct ProgramOutput {
    std::string text; // standard output alone
    bool succeeded;   // ended with status 0
};

// `ProviderProbeTimeout`, `ProviderProbeOutputLimit`, `ProviderProbeFailed`, `AccountCredentialBusy`,
// `PermissionDenied` while sessions are confined.
Result<ProgramOutput> runProviderCommand(const ProgramRun& run, ProviderDeadline deadline, std::size_t outputLimit);

// A program that is talked to line by line. It ends with the object.
class ProviderChannel {
public:
    // `serverPassword` is for OpenCode's server. Errors as above.
    static Result<ProviderChannel> start(const ProgramRun& run, ProviderDeadline deadline,
                                         std::string_view serverPassword = {});
    ProviderChannel(ProviderChannel&&) = default;
    ProviderChannel& operator=(ProviderChannel&&) = delete;
    ~ProviderChannel();

    Outcome write(std::string_view text);

    // Without its end. Good until the next one is read, as is a message.
    Result<std::string_view> readLine();

    // The next line as JSON: `InvalidRequest`, `NestingLimit`, `InvalidProviderMessage` for anything but an object.
    Result<json::Value> readMessage();

    // Passes over whatever else the program says, for at most 128 lines.
    enum class Reply {
        JsonRpc, // gives the "result"
        Control, // gives the "response", which tells its own success
    };
    Result<json::Value> awaitReply(std::string_view id, Reply kind); // `ModelCatalogLimit`, `InvalidModelCatalog`

    // Whether the program has gone by itself, which was seen when talking to it failed.
    bool hasQuit() const { return hasQuit_; }

private:
    ProviderChannel(Spawned program, ProviderDeadline deadline);
    Outcome awaitStart();

    Spawned program_;
    ProviderDeadline deadline_;
    std::string buffer_;
    std::size_t taken_ = 0;
    bool hasQuit_ = false;
    std::unique_ptr<Arena> message_;
};

// Waits until the descriptor is ready for these events of `poll`. `ProviderProbeTimeout`, also when the host stops;
// `ProviderProbeFailed`.
Outcome waitDescriptorReady(int descriptor, short events, ProviderDeadline deadline);

// A line of an agent program: 1 to 1,048,576 bytes of UTF-8 (`InvalidRequest`), nested at most 32 deep.
Result<json::Value> parseProviderJsonLine(std::string_view line, Arena& arena);

} // namespace korvo::host
