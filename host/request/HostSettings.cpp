/*
 * Keeps the computer's name and its paused state as texts in the store's meta table, each under a
 * key of its own, and turns them back into values when read.
 */
#include "host/request/HostSettings.h"

#include "host/platform/Computer.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::string_view nameKey = "computer_name";
constexpr std::string_view pausedKey = "computer_paused";

} // namespace

Result<std::string> readComputerName(Store& store)
{
    // The system's name stands in only when none is stored; a failed read is passed on as an
    // error.
    if (auto name = TRY(readMetaText(store, nameKey)))
        return *std::move(name);
    return korvo_host_facts().computerName;
}

Outcome writeComputerName(Store& store, std::string_view name)
{
    return writeMetaText(store, nameKey, name);
}

Result<bool> isHostPaused(Store& store)
{
    // Nothing stored, or any text but "1", means not paused.
    return TRY(readMetaText(store, pausedKey)) == "1";
}

Outcome writeHostPaused(Store& store, bool isPaused)
{
    return writeMetaText(store, pausedKey, isPaused ? "1" : "0");
}

} // namespace korvo::host
