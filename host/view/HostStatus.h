#pragma once

#include "base/RecordNames.h"
#include "host/platform/Computer.h"
#include "host/request/Call.h"
#include "host/store/StoreKeyStatus.h"

namespace korvo {
class Store;
}

namespace korvo::host {

class CommandJournal;

// What the host's status tells besides what it finds out itself.
struct HostStanding {
    std::string_view host; // its identifier
    std::optional<std::int64_t> resetAt;
    std::optional<std::string_view> replaces;
    std::size_t runningSessions = 0;
    const StoreKeyStatus& storeKey;
    const std::string& stateDirectory; // whose disk is told of
};

Result<Answer> replyHostStatus(const Call& call, Store& store, const HostStanding& standing);

// The owner's commands for the computer as a whole: `InvalidComputerName`, `InvalidRequest`.
Result<Answer> renameHost(Call& call, CommandJournal& commands);
Result<Answer> pauseHost(Call& call, CommandJournal& commands);

enum class ComputerKind : std::uint8_t { Other, MacStudio, MacMini, Macbook, Imac, LinuxDesktop, MiniPc, Server };

constexpr auto names(Enumeration<ComputerKind>)
{
    using enum ComputerKind;
    return enumeration<ComputerKind>({{"other", Other},
                                      {"mac_studio", MacStudio},
                                      {"mac_mini", MacMini},
                                      {"macbook", Macbook},
                                      {"imac", Imac},
                                      {"linux_desktop", LinuxDesktop},
                                      {"mini_pc", MiniPc},
                                      {"server", Server}});
}

ComputerKind computerKind(const HostFacts& facts);

} // namespace korvo::host
