/*
 * Runs a provider's program behind walls to decide whether it may run sessions, and keeps the
 * decision in the database. `qualifyExecutable` notes which file it has, gives it a throwaway home
 * and lets `judge` ask for the version first, then probe its conduct only if that version is
 * acceptable. An error means that nothing was decided, whereas a refusal is a finished verdict.
 * Storing is a separate step for the caller: `storeQualification` keeps one row per provider and
 * path, and `readQualification` returns it only while the file's identity and the contract still
 * match.
 */
#include "host/provider/programs/Qualification.h"

#include "base/Hash.h"
#include "base/Random.h"
#include "base/Text.h"
#include "database/Store.h"
#include "host/process/guardian/Walls.h"
#include "host/provider/programs/Conformance.h"
#include "host/provider/programs/Declarations.h"
#include "host/provider/programs/ProbeWalls.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <algorithm>
#include <filesystem>
#include <sys/stat.h>

namespace korvo::host {
namespace {

namespace files = std::filesystem;

constexpr std::size_t longestVersionText = 16'384;
constexpr std::string_view refused = "refused";
// Shared by `PrivateHome::make` and `removeForgottenHomes`. Whatever in the state folder begins
// with it is deleted at the next judging, so nothing else there may take such a name.
constexpr std::string_view homePrefix = "qualify-";

// `readQualification` takes these columns by position, from 0 for the identity to 5 for the
// refusal, so both must change together.
constexpr Sql selectVerdict = "SELECT identity,contract,version,reviewed,state,refusal FROM provider_qualifications "
                              "WHERE provider=? AND executable=?";
constexpr Sql insertVerdict =
    "INSERT INTO provider_qualifications(provider,executable,identity,contract,version,reviewed,state,refusal,"
    "checked_at) VALUES(?,?,?,?,?,?,?,?,?) ON CONFLICT(provider,executable) DO UPDATE SET identity=excluded.identity,"
    "contract=excluded.contract,version=excluded.version,reviewed=excluded.reviewed,state=excluded.state,"
    "refusal=excluded.refusal,checked_at=excluded.checked_at";

// A program can lock folders that it made, even against their owner.
void unlockFolders(const files::path& folder)
{
    std::error_code failed;
    // Rights come first, since a folder can't be listed before its owner may read and enter it.
    // Hence the walk goes from the top down.
    files::permissions(folder, files::perms::owner_all, failed);
    // `symlink_status` tells the type of the entry itself, so a link to a folder isn't followed.
    // Otherwise rights would change outside the home.
    for (files::directory_iterator entry(folder, failed), end; !failed && entry != end; entry.increment(failed))
        if (entry->symlink_status(failed).type() == files::file_type::directory)
            unlockFolders(entry->path());
}

void removeHome(const files::path& home)
{
    std::error_code failed;
    files::remove_all(home, failed);
    if (!failed)
        return;
    unlockFolders(home);
    files::remove_all(home, failed); // what is left even so holds nothing of the person's
}

// Programs are judged one after the other. A daemon that was killed meanwhile has left the home of its last one.
void removeForgottenHomes(const std::string& stateFolder)
{
    std::error_code failed;
    std::vector<files::path> forgotten;
    for (files::directory_iterator entry(stateFolder, failed), end; !failed && entry != end; entry.increment(failed))
        if (entry->path().filename().native().starts_with(homePrefix))
            forgotten.push_back(entry->path());
    // Only after the listing has ended, so that the folder doesn't change under its iterator.
    std::ranges::for_each(forgotten, removeHome);
}

// All that the program may write to. Gone with the object.
class PrivateHome {
public:
    static Result<PrivateHome> make(const std::string& stateFolder, RandomSource& random)
    {
        // Has to come before `mkdir`, because the new home begins with the same prefix and would
        // be deleted too.
        removeForgottenHomes(stateFolder);
        std::string path = fmt::format("{}/{}{}", stateFolder, homePrefix, hexText(TRY(random.draw<16>())));
        if (::mkdir(path.c_str(), 0700) != 0)
            return storageError(errno, Error::ProviderProbeFailed);
        return PrivateHome(std::move(path));
    }
    // The source is left with an empty path, by which its destructor knows that the folder is no
    // longer its own. Otherwise handing the object on through `Result` could delete the home at
    // once.
    PrivateHome(PrivateHome&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    PrivateHome& operator=(PrivateHome&&) = delete;
    ~PrivateHome()
    {
        if (!path_.empty())
            removeHome(path_);
    }

    const std::string& path() const { return path_; }

private:
    explicit PrivateHome(std::string path) : path_(std::move(path)) {}

    std::string path_;
};

Outcome probeConformance(ProviderKind kind, const WalledProgram& program, std::string_view version)
{
    if (kind == ProviderKind::Claude)
        return probeClaudeConformance(program);
    if (kind == ProviderKind::Codex)
        return probeCodexConformance(program, version);
    // Other kinds have no probe here and pass, so for them the version alone decides.
    return {};
}

// Whether a check came to no end: then nothing is known of the program, and one slow moment must not lock it out.
bool isUndecided(Error error)
{
    constexpr Error undecided[] = {Error::ProviderProbeTimeout, Error::ProviderProbeFailed, Error::OutOfMemory,
                                   Error::SystemResources,      Error::StorageFull,         Error::PermissionDenied};
    return std::ranges::find(undecided, error) != std::end(undecided);
}

// Expects a verdict with neither state nor refusal. A refusal is returned as success, because the
// judging itself came to an end.
Outcome judge(ProviderKind kind, const WalledProgram& program, ExecutableVerdict& verdict)
{
    const ProgramOutput output =
        TRY(runProviderCommand(program.run({"--version"}), after(commandTime), longestVersionText));
    // Where walls can't be made, nothing ran that could be judged.
    if (!output.succeeded)
        return tryWalls() ? Error::ProviderProbeFailed : Error::SessionConfinementUnavailable;
    const auto version = reportedVersion(kind, output.text);
    if (!version) {
        verdict.refusal = VersionRefusal::Unrecognized;
        return {};
    }
    // Kept before it is judged, so that a refusal for an older version still tells which version
    // it was.
    verdict.version = *version;
    const VersionVerdict judged = judgeVersion(programDeclaration(kind)->versions(), *version);
    verdict.refusal = judged.refusal;
    if (judged.refusal)
        return {};
    const Outcome conforms = probeConformance(kind, program, *version);
    // Good conduct doesn't lift a program above its version: the state is the one that
    // `judgeVersion` gave. A timeout in the probe is handed on as an error, while a failure that
    // `isUndecided` doesn't list becomes a refusal.
    if (conforms)
        verdict.state = judged.qualification;
    else if (isUndecided(conforms.error()))
        return conforms;
    else
        verdict.refusal = VersionRefusal::Conformance;
    return {};
}

bool hasStoredVerdicts(ProviderKind kind)
{
    return kind == ProviderKind::Claude || kind == ProviderKind::Codex;
}

} // namespace

Result<ExecutableVerdict> qualifyExecutable(ProviderKind kind, const std::string& path, const std::string& stateFolder,
                                            RandomSource& random)
{
    const ProgramDeclaration* const declared = programDeclaration(kind);
    if (!declared)
        return Error::UnsupportedProvider;
    const ProgramFile program = TRY(openProgram(path));
    ExecutableVerdict verdict{.executable = program.path,
                              .identity = program.identity,
                              .version = {},
                              .reviewed = std::string(withoutReleasePrefix(declared->reviewedVersion)),
                              .state = {},
                              .refusal = {}};
    // Lives until the function returns, also with an error, so the folder outlasts the program's
    // run.
    const PrivateHome home = TRY(PrivateHome::make(stateFolder, random));
    TRY(judge(kind, WalledProgram(program.path, home.path()), verdict));
    // The program was run by its path, and an update may have exchanged the file there meanwhile.
    // The verdict would then carry the identity of a file other than the one that ran, so it is
    // dropped.
    const auto after = openProgram(path);
    if (!after || after->path != program.path || after->identity != program.identity)
        return Error::ProviderExecutableChanged;
    return verdict;
}

std::string qualificationContract(ProviderKind kind)
{
    // The length of 25 counts 24 characters and the zero byte, which a view of the bare literal
    // would leave out. It parts the label from the declaration. A change to either gives another
    // digest, and verdicts stored before no longer match.
    const auto hash =
        digest<Sha256>(std::string_view("offline-qualification-v2\0", 25), launchDeclaration(kind));
    return hexText(Bytes(hash).first(12));
}

Result<std::optional<ExecutableVerdict>> readQualification(Store& store, ProviderKind kind, const ProgramFile& program)
{
    if (!hasStoredVerdicts(kind))
        return std::nullopt;
    const std::string_view provider = nameOf(kind);
    auto row = TRY(store.prepare(selectVerdict, provider, program.path));
    // Columns may be read only once `step` has found a row, which the order of the `||` ensures.
    if (!TRY(row.step()) || row.columnText(0) != program.identity ||
        row.columnText(1) != qualificationContract(kind))
        return std::nullopt;
    ExecutableVerdict verdict{.executable = program.path,
                              .identity = program.identity,
                              .version = std::string(row.columnText(2)),
                              .reviewed = std::string(row.columnText(3)),
                              .state = valueNamed<Qualification>(row.columnText(4)),
                              .refusal = valueNamed<VersionRefusal>(row.columnText(5))};
    // A row whose names yield neither a state nor a refusal can't say whether the program may run,
    // so it counts as no verdict.
    if (!verdict.state && !verdict.refusal)
        return std::nullopt;
    return verdict;
}

Outcome storeQualification(Store& store, ProviderKind kind, const ExecutableVerdict& verdict,
                           std::int64_t unixMilliseconds)
{
    if (!hasStoredVerdicts(kind))
        return {};
    const std::string_view provider = nameOf(kind);
    const std::string contract = qualificationContract(kind);
    const std::string_view state = verdict.state ? nameOf(*verdict.state) : refused;
    const std::string_view refusal = verdict.refusal ? nameOf(*verdict.refusal) : std::string_view();
    // The arguments follow the nine placeholders of `insertVerdict`. On a second verdict for the
    // same provider and path every other column is overwritten, so nothing of the old one is left
    // beside the new.
    TRY(store.execute(insertVerdict, provider, verdict.executable, verdict.identity, contract, verdict.version,
                      verdict.reviewed, state, refusal, unixMilliseconds));
    return {};
}

} // namespace korvo::host
