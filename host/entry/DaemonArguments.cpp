/*
 * Turns the words of a command line into the daemon's options, or refuses them as a whole. Each
 * word is looked up in a table of flags and then in one of options, whose entry holds the function
 * that checks the next word and stores it in a draft. What depends on several words, such as an
 * address with its port, is checked once they are all read, so their order doesn't matter there.
 * Only then does the draft become the result. A separate check picks, from finished options, the
 * requested service to report.
 */
#include "host/entry/DaemonArguments.h"


namespace korvo::host {
namespace {

// What is read word by word and fits together only at the end.
struct Draft : DaemonOptions {
    // Optional, so that a word that wasn't given differs from an empty or zero one: "--port 0"
    // counts as given.
    std::optional<std::string> directory;
    std::optional<std::string> listen;
    std::optional<std::uint16_t> port;
    bool defaultDirectory = false;
};

// Decimal digits, with underscores between them if one likes, and a sign.
template <std::integral Number>
std::optional<Number> readNumber(std::string_view text)
{
    // std::from_chars takes a leading minus but no plus, so only the minus is kept: "+2048" is
    // read as "2048".
    std::string digits;
    if (text.starts_with('-') || text.starts_with('+')) {
        if (text[0] == '-')
            digits = "-";
        text.remove_prefix(1);
    }
    // One sign is off already, so a minus here means a second one, as in "+-1".
    if (text.starts_with('-') || text.starts_with('_') || text.ends_with('_'))
        return std::nullopt;
    std::ranges::copy_if(text, std::back_inserter(digits), [](char letter) { return letter != '_'; });

    std::int64_t number = 0;
    const char* const end = digits.data() + digits.size();
    const auto [stopped, fault] = std::from_chars(digits.data(), end, number);
    // The digits have to reach the end, which refuses "0x1" after its zero. Reading into 64 bits
    // first lets the range be checked before the cast: 65536 is refused for a 16-bit port rather
    // than becoming 0, while "-0" is 0 and passes.
    if (fault != std::errc() || stopped != end || !std::in_range<Number>(number))
        return std::nullopt;
    return static_cast<Number>(number);
}

bool set(std::string& into, std::string_view text)
{
    into = text;
    return true;
}

template <std::integral Number>
bool set(Number& into, std::string_view text)
{
    const auto number = readNumber<Number>(text);
    into = number.value_or(Number{});
    return number.has_value();
}

template <NamedEnumeration Enum>
bool set(Enum& into, std::string_view text)
{
    const auto value = valueNamed<Enum>(text);
    into = value.value_or(into);
    return value.has_value();
}

// The optional is filled before the text is read and stays filled on failure, which doesn't matter
// because the draft is then given up.
template <class Value>
bool set(std::optional<Value>& into, std::string_view text)
{
    return set(into.emplace(), text);
}

// A repeated option replaces the earlier value, so the last one counts.
template <auto member>
bool setting(Draft& draft, std::string_view text)
{
    return set(draft.*member, text);
}

// Looks at presence, not at the value, so a second "--port" is refused even after "--port 0".
template <auto member>
bool settingOnce(Draft& draft, std::string_view text)
{
    return !(draft.*member) && set(draft.*member, text);
}

template <auto limit>
bool messageLimit(Draft& draft, std::string_view text)
{
    return set(draft.agentMessages.*limit, text);
}

bool contactSetup(Draft& draft, std::string_view text)
{
    return text.starts_with('/') && text.size() <= 4096 && settingOnce<&Draft::contactSetup>(draft, text);
}

bool vetoWindow(Draft& draft, std::string_view text)
{
    const bool hasSign = text.starts_with('+') || text.starts_with('-');
    const std::uint16_t& seconds = draft.vetoWindowSeconds;
    // The sign is ruled out beforehand because readNumber would accept "+30". The reference sees
    // the value just stored, as && goes from left to right: 29 and 301 are refused, 0 and 30 to
    // 300 pass.
    return !hasSign && set(draft.vetoWindowSeconds, text) && (seconds == 0 || (seconds >= 30 && seconds <= 300));
}

bool agentTools(Draft& draft, std::string_view text)
{
    draft.agentTools = text == "on";
    return draft.agentTools || text == "off";
}

// What is wrong with a pin has an error of its own, which comes later.
bool providerPin(Draft& draft, std::string_view text)
{
    // Only the first "=" splits. Without one, find gives npos, and the two minimums make the whole
    // text the provider and leave the path empty; substr would throw for a start beyond the end.
    const std::size_t middle = std::min(text.find('='), text.size());
    const std::string_view path = text.substr(std::min(middle + 1, text.size()));
    draft.providerPins.push_back({std::string(text.substr(0, middle)), std::string(path)});
    return true;
}

struct Option {
    std::string_view word;
    bool (*take)(Draft& draft, std::string_view value); // false: this can't be its value, or not a second one
};
constexpr Option options[] = {
    {"--state-dir", settingOnce<&Draft::directory>},
    {"--listen", settingOnce<&Draft::listen>},
    {"--port", settingOnce<&Draft::port>},
    {"--relay", settingOnce<&Draft::relay>},
    {"--push-url", settingOnce<&Draft::pushUrl>},
    {"--a2a-listen", settingOnce<&Draft::gatewayPort>},
    {"--contact-setup", contactSetup},
    {"--exit-with-parent", settingOnce<&Draft::exitWithParent>},
    {"--store-key", setting<&Draft::storeKey>},
    {"--relay-registration", setting<&Draft::relayRegistration>},
    {"--relay-mailbox-access", setting<&Draft::relayMailboxAccess>},
    {"--owner-proof", setting<&Draft::ownerProof>},
    {"--session-confinement", setting<&Draft::sessionConfinement>},
    {"--home-kind", setting<&Draft::homeKind>},
    {"--agent-mcp", agentTools},
    {"--veto-window-seconds", vetoWindow},
    {"--a2a-session-bytes", messageLimit<&AgentMessageLimits::bytesPerAuthor>},
    {"--a2a-total-bytes", messageLimit<&AgentMessageLimits::bytes>},
    {"--a2a-tombstones", messageLimit<&AgentMessageLimits::tombstonesPerAuthor>},
    {"--provider-executable", providerPin},
};

struct Flag {
    std::string_view word;
    bool Draft::*option;
};
constexpr Flag flags[] = {
    {"--advertise", &Draft::advertise},
    {"--browse", &Draft::browse},
    {"--direct-peers", &Draft::directPeers},
    {"--default-state-dir", &Draft::defaultDirectory},
};

bool readWords(Draft& draft, std::span<const std::string_view> words)
{
    while (!words.empty()) {
        const std::string_view word = words[0];
        if (const auto flag = std::ranges::find(flags, word, &Flag::word); flag != std::end(flags)) {
            // The other flags may be repeated without effect.
            if (flag->option == &Draft::defaultDirectory && draft.defaultDirectory)
                return false;
            draft.*flag->option = true;
            words = words.subspan(1);
            continue;
        }
        const auto option = std::ranges::find(options, word, &Option::word);
        // The size is checked before words[1] is touched. The next word is the value whatever it
        // looks like, so "--listen --browse" makes "--browse" the address.
        if (option == std::end(options) || words.size() < 2 || !option->take(draft, words[1]))
            return false;
        words = words.subspan(2);
    }
    return true;
}

// Exactly one of a path and the default folder has to be asked for, and advertising needs an
// address. The total may not be below the limit per author, so lowering the total alone can fail
// against the other's default.
bool fitTogether(const Draft& draft)
{
    const AgentMessageLimits& messages = draft.agentMessages;
    return draft.directory.has_value() != draft.defaultDirectory && //
           draft.listen.has_value() == draft.port.has_value() && (draft.listen || !draft.advertise) &&
           messages.bytesPerAuthor >= 1'024 && messages.bytesPerAuthor <= 1'073'741'824 &&
           messages.bytes >= messages.bytesPerAuthor && messages.bytes <= 4'294'967'296 &&
           messages.tombstonesPerAuthor >= 1 && messages.tombstonesPerAuthor <= 1'000'000;
}

} // namespace

std::optional<DaemonArguments> readDaemonArguments(std::span<const std::string_view> words)
{
    Draft draft;
    if (!readWords(draft, words) || !fitTogether(draft))
        return std::nullopt;
    if (draft.listen)
        draft.listener = {std::move(*draft.listen), *draft.port};
    // Empty for the default folder but also for an empty path; defaultStateDirectory tells the two
    // apart.
    draft.stateDirectory = std::move(draft.directory).value_or("");
    // Only the DaemonOptions part is moved from, so defaultDirectory, which Draft itself adds, can
    // still be read afterwards.
    return DaemonArguments{std::move(draft), draft.defaultDirectory};
}

std::string_view missingService(const DaemonOptions& options)
{
    const std::pair<std::string_view, bool> wanted[] = {
        {"relay", options.relay.has_value()},
        {"push-url", options.pushUrl.has_value()},
        {"listen", options.listener.has_value()},
        {"advertise", options.advertise},
        {"browse", options.browse},
        {"direct-peers", options.directPeers},
        {"a2a-listen", options.gatewayPort.has_value()},
        {"contact-setup", options.contactSetup.has_value()},
    };
    for (const auto& [name, isWanted] : wanted)
        if (isWanted)
            return name;
    return {};
}

} // namespace korvo::host
