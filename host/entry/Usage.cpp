/*
 * Builds what the program prints about itself: usage, help, version and the line at the start. The
 * commands and options stand here, untranslated, while their explanations come from `Texts` as one
 * text with many lines, which `nextLine` takes apart from the top. Lines are matched to places
 * only by their order, so a line added to the text `usage` or `help` needs its counterpart at the
 * same position here. `helpText` contains the whole of `usageText`.
 */
#include "host/entry/Usage.h"

#include "host/platform/Release.h"
#include "host/state/DaemonOptions.h"

namespace korvo::host {
namespace {

// The service installer's choice when nobody names another one.
constexpr std::string_view defaultRelay = "https://relay.korvo.example";

// Each place is filled with one line of the text `usage`.
constexpr fmt::format_string<std::string_view&, std::string_view&, std::string_view&, std::string_view&> synopsis =
    "{}: korvo-host --state-dir /absolute/private/directory [--listen literal-IP --port number [--advertise]] "
    "[--browse] [--direct-peers] [--relay URL] [--push-url URL] [--relay-registration v1|v2] "
    "[--relay-mailbox-access transition|keys] [--owner-proof session|required] "
    "[--session-confinement none|state|project] [--home-kind container|apple_vm] [--agent-mcp off|on] "
    "[--a2a-session-bytes N] [--a2a-total-bytes N] [--a2a-tombstones N] [--veto-window-seconds 0|30..300] "
    "[--store-key os|file] [--provider-executable NAME=/absolute/path] [--contact-setup /absolute/private/file] "
    "[--exit-with-parent pid]\n"
    "       korvo-host state-data guardians --state-dir DIR    {}\n"
    "       korvo-host backup --state-dir DIR --output NEW-FILE (--passphrase-file FILE | --generate-passphrase "
    "[--passphrase-out NEW-FILE]) [--store-key-file FILE]\n"
    "       korvo-host restore --state-dir NEW-DIR --input FILE --passphrase-file FILE [--store-key file]\n"
    "       korvo-host rotate-keys --state-dir DIR\n"
    "       korvo-host choose-copy --state-dir DIR --confirm-host HOST [--take-over]\n"
    "       korvo-host end-sessions --state-dir DIR [--confirm-host ID]    {}\n"
    "       korvo-host store-key move-to-keyring --state-dir /absolute/state/directory\n"
    "       korvo-host store-key export|import --state-dir /absolute/state/directory --file /absolute/key/file\n"
    "       korvo-host device invite|approve --state-dir /absolute/state/directory --permission view|control "
    "[--device PUBLIC_KEY]\n"
    "       korvo-host agent help    {}\n";

// Each is explained by one line of the text `help`, from its second line on.
constexpr std::string_view options[] = {
    "--state-dir DIR",
    "--listen IP --port N",
    "--advertise",
    "--browse",
    "--direct-peers",
    "--relay URL",
    "--push-url URL",
    "--veto-window-seconds N",
    "--store-key os|file",
    "--session-confinement state",
    "--session-confinement project",
    "--home-kind container|apple_vm",
    "--agent-mcp on",
    "--a2a-session-bytes N",
    "--a2a-total-bytes N",
    "--a2a-tombstones N",
    "--provider-executable NAME=/absolute/path",
    "--contact-setup FILE",
    "--help, --version",
};
constexpr std::size_t explanationColumn = 30; // behind the indent; a longer option is followed by two spaces

constexpr std::size_t longestStartLine = 8192;

// Takes the first line off `text`.
std::string_view nextLine(std::string_view& text)
{
    // Without a line break this is `npos`, and the line is all that is left.
    const std::size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end);
    // "ab\ncd" loses 3 characters, the break included; a last line "cd" has no break to drop, and
    // the minimum keeps the removal at 2. Once the text is used up, further calls give empty
    // lines.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

// One of four messages, by whether there is a listener and whether there is a relay.
std::string describeServing(const Texts& texts, const DaemonOptions& options)
{
    const std::string& directory = options.stateDirectory;
    // Passed along even when empty: `say` picks values by number and ignores one that no place
    // asks for, so the messages without a relay can take the same list.
    const std::string relay = options.relay.value_or("");
    if (!options.listener)
        return texts.say(options.relay ? Message::servingWithRelay : Message::serving,
                         {hostVersion, directory, directory, relay});
    const auto& [address, port] = *options.listener;
    // The relay comes last, behind address and port, so its number differs from the one in the
    // messages without a listener.
    return texts.say(options.relay ? Message::servingAtWithRelay : Message::servingAt,
                     {hostVersion, directory, directory, address, port, relay});
}

} // namespace

std::string usageText(const Texts& texts)
{
    std::string_view lines = texts[Message::usage];
    // The lines are taken in statements of their own because the order in which arguments of a
    // call are evaluated isn't fixed. They also have to be variables: the format string is
    // declared for references to `std::string_view`.
    std::string_view usage = nextLine(lines);
    std::string_view guardians = nextLine(lines);
    std::string_view endSessions = nextLine(lines);
    std::string_view agent = nextLine(lines);
    return fmt::format(synopsis, usage, guardians, endSessions, agent);
}

std::string helpText(const Texts& texts)
{
    // Has to live until the end of the function, since `lines` and what is taken from it point
    // into it.
    const std::string text = texts.say(Message::help, {defaultRelay});
    std::string_view lines = text;
    // The first line of the help is its heading; the explanations begin with the second.
    std::string help = fmt::format("{}\n{}\n\n", usageText(texts), nextLine(lines));
    for (const std::string_view option : options) {
        // "--advertise" with 11 characters is padded to 30. "--provider-executable
        // NAME=/absolute/path" has 41 and gets 43, so its explanation starts further right but
        // never touches it.
        const std::size_t width = std::max(explanationColumn, option.size() + 2);
        help += fmt::format("  {:<{}}{}\n", option, width, nextLine(lines));
    }
    return help;
}

std::string versionLine()
{
    return fmt::format("korvo-host {} (build {}, protocol {})\n", hostVersion, hostBuild, releaseProtocol);
}

std::string startLine(const Texts& texts, const DaemonOptions& options)
{
    const std::string line = describeServing(texts, options);
    // A line of exactly 8192 bytes still passes. A longer one is replaced as a whole and not cut,
    // so no half path is ever shown.
    return line.size() <= longestStartLine ? line : "korvo-host\n";
}

std::string agentHint(const Texts& texts)
{
    // It is enough that the variable exists; its value, even an empty one, isn't looked at.
    return std::getenv("KORVO_AGENT") ? std::string(texts[Message::agentHint]) : std::string();
}

} // namespace korvo::host
