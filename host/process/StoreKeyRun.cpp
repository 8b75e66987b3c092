/*
 * Runs the store key helper, gathers its output piece by piece in one secret buffer and returns
 * that, cut to the length received, together with the exit status.
 */
#include "host/process/StoreKeyRun.h"

#include "host/process/Capture.h"

#include <algorithm>

namespace korvo::host {

StoreKeyHelperRun runStoreKeyProgram(const std::string& action, const std::string& account, int folder)
{
    constexpr std::size_t longestOutput = 65; // a key as text, and a newline
    StoreKeyHelperRun run{std::nullopt, SecretBytes(longestOutput)};
    std::size_t length = 0;
    const auto collect = [&](Bytes piece) {
        std::ranges::copy(piece, run.output.mutableBytes().begin() + static_cast<std::ptrdiff_t>(length));
        length += piece.size();
    };
    // The limit is the size of the buffer that `collect` fills, so the two have to change
    // together. A program that ended with a bad status still keeps that status.
    const Captured captured = korvo_host_run_store_key(action, account, folder, collect, longestOutput, run.exitStatus);
    if (captured != Captured::done && captured != Captured::exitedBadly)
        run.exitStatus.reset();
    run.output.shorten(length);
    return run;
}

} // namespace korvo::host
