#pragma once

#include "host/provider/programs/ProgramSearch.h"
#include "host/provider/programs/Qualification.h"

#include "base/Hash.h"

// Which program a session runs, and whether it may.
namespace korvo::host {

// The host's own choice for each kind, looked up beforehand: a start never walks over PATH.
class DefaultPrograms {
public:
    // For a worker, as it looks at files.
    static DefaultPrograms find(const ExecutablePins& pins, const ProgramPlaces& places);

    const std::string* of(ProviderKind kind) const; // nullptr when there is none

    // Whether the person has pinned the kind's program, so that no other may run.
    bool isOnlyChoice(ProviderKind kind) const;

private:
    struct Program {
        std::string path;
        bool pinned = false;
    };
    std::array<Program, 6> programs_; // by kind
};

// The program for a start that names `wanted` or leaves the choice to the host. `ProviderNotReady`,
// `ProviderExecutableMismatch`, `GrokNotQualified`. Nothing for kinds without a default when none is named.
Result<std::optional<std::string>> resolveProviderExecutable(ProviderKind kind, std::optional<std::string_view> wanted,
                                                             const DefaultPrograms& defaults,
                                                             const ProgramPlaces& places);

// Whether an ended session of the kind `stored` may go on with the agent program of another. `ResumeNotSupported`, with
// the kind that can't take part in `culprit`.
Outcome checkProviderSwitch(ProviderKind stored, ProviderKind wanted, ProviderKind& culprit);

enum class Standing {
    judged,  // there is a verdict, and the program may run
    unknown, // it must be qualified first
};

// Raises a stored refusal as its error.
Result<Standing> standingOf(Store& store, ProviderKind kind, const ProgramFile& program);

// OpenCode has no stored verdicts: one program at a time is remembered while the host runs.
class RememberedProgram {
public:
    void remember(const ProgramFile& program) { digest_ = digestOf(program); }
    bool isSame(const ProgramFile& program) const { return digest_ == digestOf(program); }

private:
    static std::array<Byte, 32> digestOf(const ProgramFile& program)
    {
        return digest<Sha256>(program.path, std::string_view("\0", 1), program.identity);
    }
    std::optional<std::array<Byte, 32>> digest_;
};

} // namespace korvo::host
