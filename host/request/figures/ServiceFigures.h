/*
 * Plain counters, changed in place without locks or atomics, so counting from a second thread
 * would be a data race. Where a type has a members() function beside it, that function ties each
 * output name to a field and so gives the JSON form. ServiceFigures holds the types by value,
 * except for ConnectionFigures, so a filled report is a copy that doesn't follow later changes.
 * Apart from SessionFigures::live() nothing is worked out here: whoever changes one count has to
 * keep the related ones in step.
 */
#pragma once

#include "host/request/figures/StoreWork.h"

#include <vector>

// What the host's services count of their own work, for `stats`. Each service keeps its own type up to date and knows
// of no other. For the event loop's thread.
namespace korvo::host {

struct ConnectionFigures {
    std::uint64_t clients = 0;
    std::uint64_t remoteChannels = 0;
    std::uint64_t agentClients = 0;
    std::uint64_t sessionSubscriptions = 0;
    std::uint64_t terminalWatchers = 0;
    std::uint64_t fleetReaders = 0;
    // Like the other counts, this is unsigned: taking off one more than was added gives a huge
    // number, not -1.
    std::uint64_t pendingCommands = 0; // clients that wait for a promised answer
    std::uint64_t queuedBytes = 0;     // of replies
    std::uint64_t localRefusals = 0;   // clients beyond capacity that are being told so
    std::uint64_t directRefusals = 0;

    std::uint64_t mostClients = 0;
    std::uint64_t mostRemoteChannels = 0;
    std::uint64_t mostAgentClients = 0;
    // Holds for localRefusals and directRefusals one by one, not for their sum.
    std::uint64_t mostRefusals = 0; // of each kind
};

// A session that moves on has to leave one state's count as it enters the next, or live() counts
// it twice or not at all.
struct SessionFigures {
    std::uint64_t starting = 0; // each live session is in one of these four
    std::uint64_t running = 0;
    std::uint64_t stopping = 0;
    std::uint64_t ending = 0;
    // Part of the live sessions and not added to them: with 1 starting, 3 running and 1 ending,
    // live() is 5, and 2 agents leave 3 terminals.
    std::uint64_t agents = 0; // the others are terminals
    std::uint64_t agentChildren = 0;
    std::uint64_t runningProcesses = 0;
    // Sessions that are ending are left out, so the length of this list can be less than live().
    std::vector<std::int32_t> processes; // of sessions that aren't ending

    std::uint64_t live() const { return starting + running + stopping + ending; }
};

struct AgentNoteFigures {
    std::uint64_t queued = 0;
    std::uint64_t withdrawn = 0;
    std::uint64_t dropped = 0;
    std::uint64_t capacityFull = 0;
    std::uint64_t escalated = 0;
    std::uint64_t pending = 0; // told of elsewhere
};

// The texts are what readers of the report see. A field can get another name without harm, but a
// changed text changes the output.
constexpr auto members(Record<AgentNoteFigures>)
{
    return record(required("notes_queued", &AgentNoteFigures::queued),
                  required("notes_withdrawn", &AgentNoteFigures::withdrawn),
                  required("notes_dropped", &AgentNoteFigures::dropped),
                  required("capacity_full", &AgentNoteFigures::capacityFull),
                  required("escalated", &AgentNoteFigures::escalated));
}

struct TerminalMemoryFigures {
    std::uint64_t pageBytes = 0;
    // A state among counts, written as true or false.
    bool pressure = false;
    std::uint64_t compressionSteps = 0;
    std::uint64_t compressionPasses = 0;
};

constexpr auto members(Record<TerminalMemoryFigures>)
{
    return record(required("page_bytes", &TerminalMemoryFigures::pageBytes),
                  required("pressure", &TerminalMemoryFigures::pressure),
                  required("compression_steps", &TerminalMemoryFigures::compressionSteps),
                  required("compression_passes", &TerminalMemoryFigures::compressionPasses));
}

// The counts only add up separate things; averages are left to the reader. For instance, 6000
// frameBytes in 20 frames make 300 bytes a frame, which can't be worked out while frames is 0.
struct TerminalEncoderFigures {
    std::uint64_t checks = 0;
    std::uint64_t rowsScanned = 0;
    std::uint64_t cellsScanned = 0;
    std::uint64_t rowsEncoded = 0;
    std::uint64_t frames = 0;
    std::uint64_t frameBytes = 0;
};

constexpr auto members(Record<TerminalEncoderFigures>)
{
    return record(required("checks", &TerminalEncoderFigures::checks),
                  required("rows_scanned", &TerminalEncoderFigures::rowsScanned),
                  required("cells_scanned", &TerminalEncoderFigures::cellsScanned),
                  required("rows_encoded", &TerminalEncoderFigures::rowsEncoded),
                  required("frames", &TerminalEncoderFigures::frames),
                  required("frame_bytes", &TerminalEncoderFigures::frameBytes));
}

// Bytes through the host's main pipes.
struct ByteFigures {
    // Read from pseudo-terminals, as the output name pty_read_bytes tells; agentRead comes from
    // the standard streams of agent programs.
    std::uint64_t terminalRead = 0;
    std::uint64_t agentRead = 0;
    std::uint64_t historySource = 0;
    std::uint64_t historyStream = 0;
    // The bytes that go into sealing and those of the sealed records are counted apart, so adding
    // the two would count the same content twice.
    std::uint64_t sealPlaintext = 0;
    std::uint64_t sealedRecord = 0;
    std::uint64_t directSocketWritten = 0;
    std::uint64_t statusInput = 0;
};

// Several output names differ from their fields, so a search for one doesn't find the other; this
// list is where they meet.
constexpr auto members(Record<ByteFigures>)
{
    return record(required("pty_read_bytes", &ByteFigures::terminalRead),
                  required("provider_stdio_read_bytes", &ByteFigures::agentRead),
                  required("history_source_bytes", &ByteFigures::historySource),
                  required("history_stream_bytes", &ByteFigures::historyStream),
                  required("seal_plaintext_bytes", &ByteFigures::sealPlaintext),
                  required("sealed_record_bytes", &ByteFigures::sealedRecord),
                  required("direct_socket_written_bytes", &ByteFigures::directSocketWritten),
                  required("status_json_input_bytes", &ByteFigures::statusInput));
}

struct MediaFigures {
    std::uint64_t active = 0;
    // Meant to go up and down, unlike peakBytes, which has to be raised whenever this passes it.
    std::uint64_t reservedBytes = 0;
    std::uint64_t peakBytes = 0;
    std::uint64_t prepared = 0;
    std::uint64_t released = 0;
};

constexpr auto members(Record<MediaFigures>)
{
    return record(required("active", &MediaFigures::active), required("reserved_bytes", &MediaFigures::reservedBytes),
                  required("peak_bytes", &MediaFigures::peakBytes), required("prepared", &MediaFigures::prepared),
                  required("released", &MediaFigures::released));
}

struct NotificationFigures {
    std::uint64_t routed = 0;
    std::uint64_t loud = 0;
    std::uint64_t duplicateLoud = 0;
    std::uint64_t unreachable = 0;
    std::uint64_t upgrades = 0;
    std::uint64_t escalations = 0;
    std::uint64_t opened = 0;
    std::uint64_t cleared = 0;
    // Histograms and not sums, so one very late notification doesn't hide among many quick ones.
    LatencyHistogram timeToLoud;
    LatencyHistogram timeToClear;
};

// The last two members are histograms, so their type needs a JSON form of its own for this record
// to be written.
constexpr auto members(Record<NotificationFigures>)
{
    return record(required("routed", &NotificationFigures::routed), required("loud", &NotificationFigures::loud),
                  required("duplicate_loud", &NotificationFigures::duplicateLoud),
                  required("unreachable_count", &NotificationFigures::unreachable),
                  required("upgrades", &NotificationFigures::upgrades),
                  required("escalations", &NotificationFigures::escalations),
                  required("opened", &NotificationFigures::opened),
                  required("cleared", &NotificationFigures::cleared),
                  required("time_to_loud", &NotificationFigures::timeToLoud),
                  required("time_to_clear", &NotificationFigures::timeToClear));
}

// Pages of events on their way through the relay, each owned by the event loop until it has gone.
struct RelayPageFigures {
    // The three lists of names go with the counters below by position: continuationsEnded[1]
    // counts "pruned", and firstVeto[2] counts "observation_changed". They stand first because the
    // sizes of those arrays are taken from them. A new name makes its array longer by itself, but
    // one put in the middle shifts the meaning of each place after it.
    static constexpr std::array<std::string_view, 3> endNames = {"empty", "pruned", "retired"};
    static constexpr std::array<std::string_view, 2> turnNames = {"full", "extra"};
    static constexpr std::array<std::string_view, 9> vetoNames = {
        "budget",
        "ready_input",
        "observation_changed",
        "publication_or_power",
        "due_owner_or_control",
        "incoming_application",
        "unavailable_manager_or_epoch",
        "no_output_credit",
        "no_admission_progress",
    };

    std::uint64_t queued = 0;
    std::uint64_t queuedBytes = 0;
    std::uint64_t admittedBytes = 0;
    std::uint64_t markerUnavailable = 0;
    // Tells more than the time: also how many of the waits had store work in them and how much, so
    // a wait that the store caused can be told from another.
    PhaseTiming queueToAdmission;
    std::uint64_t continuationsStarted = 0;
    PhaseTiming continuationToQueue;
    // The braces matter: without them the places of the array would start with undefined values.
    std::array<std::uint64_t, endNames.size()> continuationsEnded{};
    // Place 0 is for full turns and place 1 for extra ones, as in turnNames.
    std::array<std::uint64_t, turnNames.size()> admittedByTurn{};
    std::uint64_t serviceAttempts = 0;
    std::uint64_t fullTurns = 0;
    std::uint64_t extraTurns = 0;
    std::array<std::uint64_t, vetoNames.size()> firstVeto{};
    // The state of the present turn and not a count, so it has to be set again when the kind of
    // turn changes.
    bool isExtraTurn = false;

    // Live and abandoned ones are counted apart, for pages as for continuations, so neither number
    // contains the other by itself.
    std::uint64_t livePages = 0;
    std::uint64_t abandonedPages = 0;
    std::uint64_t liveContinuations = 0;
    std::uint64_t abandonedContinuations = 0;
};

// All of them, for the report alone.
struct ServiceFigures {
    SessionFigures sessions;
    AgentNoteFigures agentNotes;
    TerminalMemoryFigures terminalMemory;
    TerminalEncoderFigures terminalEncoder;
    ByteFigures bytes;
    MediaFigures media;
    NotificationFigures notifications;
    RelayPageFigures relayPages;
    // Running totals of the store's work. The work within an interval comes from comparing two
    // snapshots of them, so they must not be set back in between.
    StorePhases storePhases;
    // Reservations and settlements have the same type but separate counts; nothing here ties one
    // to the other.
    Cohorts reservations;
    Cohorts settlements;
    LatencyHistogram outputLatency;
    // Separate from terminalMemory.pressure; setting one doesn't change the other.
    bool memoryPressure = false;
};

} // namespace korvo::host
