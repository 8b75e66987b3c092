#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvo {

// Why the running app refused a workspace command from the command line.
enum class ControlFailure : std::uint8_t {
    unknownWindow,
    nothingToReopen,
    unsupportedAction,
    tabIndexOutOfRange,
    unknownTab,
    missingTabSelection,
    unknownPane,
    splitFailed,
    missingDirectionOrPane,
    missingDirection,
    tabIsNotSplit,
    missingRatio,
    unknownSplit,
    missingDockArguments,
    dockFailed,
    invalidPane,
    cannotDetachLastItem,
    sidebarToggleUnavailable,
    missingSidebarIndex,
    malformedPayload,
    missingArrangement,
};

// What goes over the socket: English, whatever the person's language is.
std::string_view wireWords(ControlFailure failure);
std::optional<ControlFailure> controlFailureOf(std::string_view wireWords);
std::string wireMessage(ControlFailure failure, std::string_view action);

// The same for the person at the terminal, in their language.
std::string explain(ControlFailure failure, std::string_view action);

} // namespace korvo
