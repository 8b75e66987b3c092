#pragma once

#include "base/Error.h"
#include "host/entry/Texts.h"
#include "host/entry/UnsafeState.h"
#include "host/state/HostState.h"

// Why the host, or a command that works on its state, didn't start: said to a person, with what to do about it.
namespace korvo::host {

// What the explanation can tell besides the error. Everything may be unknown.
struct StartupFailure {
    std::string stateDirectory; // as the person gave it
    StateReport state;
    std::optional<std::int64_t> storedFormat;
    std::optional<std::int64_t> supportedFormat;
    std::string unsafeFile;
    UnsafeDirectory unsafeDirectory = UnsafeDirectory::no;
    bool hasServed = false; // then it's the end that went wrong
};

std::string explain(const Texts& texts, Error error, const StartupFailure& failure);

// The explanation and, in parentheses, the error's name, which is there however long the rest is.
inline constexpr std::size_t longestReport = 8192;
std::string reportOf(const Texts& texts, Error error, const StartupFailure& failure,
                     std::size_t atMost = longestReport);

// Says on standard error why the program ends, and returns its exit status, 1. For an unsafe state directory it finds
// out what is wrong there.
int fail(const Texts& texts, Error error, StartupFailure failure = {});

// The same for something that this build hasn't got, by its name on the command line: "rotate-keys" is refused as
// `RotateKeysNotInThisBuild`.
int failNotInThisBuild(const Texts& texts, std::string_view name);

} // namespace korvo::host
