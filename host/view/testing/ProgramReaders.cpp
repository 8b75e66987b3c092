/*
 * Parses a host's JSON reply about its agent programs and gives back the first fault recorded, or
 * an empty string when there is none. The three public functions take one path: `faultOf` reads
 * the text into a `ProgramReply`, compares the host, then runs the caller's own check on the
 * record. The `members` descriptions say which members must be there and how large they may be,
 * while the `isSound` overloads hold the rules between members. The records are made of string
 * views, so they are used only while the `Reading` and the reply text are alive.
 */
#include "host/view/testing/ProgramReaders.h"

#include "core/protocol/AgentSettings.h"
#include "host/view/testing/Reading.h"

#include <algorithm>
#include <set>

namespace korvo::host::testing {
namespace {

using Text = std::optional<std::string_view>;
template <class Type>
using Maybe = std::optional<Type>;
using Texts = std::vector<std::string_view>;

struct Mode {
    std::string_view id, label, detail, risk;
    Text confirmation;
    bool switchable = false;
};
constexpr auto members(Record<Mode>)
{
    return record(required("id", &Mode::id, atMost(64)), required("label", &Mode::label, atMost(64)),
                  required("detail", &Mode::detail, atMost(256)), required("risk", &Mode::risk),
                  optional("confirmation", &Mode::confirmation), required("switchable", &Mode::switchable));
}

struct Program {
    std::string_view id, provider, executableName, state, action;
    Texts arguments;
    Text executable, version, expectedVersion, defaultPermission;
    Maybe<protocol::acp::Capabilities> capabilities;
    std::vector<Mode> modes;
    Maybe<bool> startBlocked;
};
constexpr auto members(Record<Program>)
{
    return record(required("id", &Program::id, atMost(64)), required("provider", &Program::provider),
                  required("executable_name", &Program::executableName, atMost(64)),
                  required("arguments", &Program::arguments, atMost(64)),
                  optional("executable", &Program::executable, atMost(4096)),
                  optional("version", &Program::version, atMost(40)),
                  optional("expected_version", &Program::expectedVersion, atMost(40)),
                  required("state", &Program::state), optional("acp_capabilities", &Program::capabilities),
                  required("permission_modes", &Program::modes, atMost(32)),
                  optional("default_permission", &Program::defaultPermission),
                  required("action", &Program::action, atMost(512)),
                  optional("start_blocked", &Program::startBlocked));
}

struct Model {
    std::string_view model, name, description;
    Texts efforts, variants;
    Text defaultEffort, providerId;
    bool isDefault = false;
};
constexpr auto members(Record<Model>)
{
    return record(required("model", &Model::model), required("name", &Model::name),
                  required("description", &Model::description, atMost(4096)),
                  required("efforts", &Model::efforts, atMost(16)), optional("variants", &Model::variants, atMost(16)),
                  optional("default_effort", &Model::defaultEffort), optional("provider_id", &Model::providerId),
                  required("is_default", &Model::isDefault));
}

// One record serves three different replies, so only the host is required here. Each public
// function's check demands the members that its own reply can't do without.
struct ProgramReply {
    std::string_view host;
    Text home, name, path;
    Maybe<std::vector<Program>> providers;
    Maybe<Program> installation;
    Maybe<protocol::ProviderSettings> startDefaults;
    Maybe<std::vector<Model>> models;
};
constexpr auto members(Record<ProgramReply>)
{
    return record(required("host", &ProgramReply::host), optional("home", &ProgramReply::home, atMost(4096)),
                  optional("name", &ProgramReply::name), optional("path", &ProgramReply::path),
                  optional("providers", &ProgramReply::providers, atMost(32)),
                  optional("installation", &ProgramReply::installation),
                  optional("start_defaults", &ProgramReply::startDefaults),
                  optional("models", &ProgramReply::models));
}

bool isPlain(std::string_view text)
{
    // The byte is taken as unsigned because UTF-8 bytes from 0x80 up would be negative in a signed
    // char and count as control characters. Tabs and line breaks are refused, and an empty text
    // passes.
    return std::ranges::none_of(text, [](unsigned char byte) { return byte < 0x20 || byte == 0x7f; });
}

bool isName(std::string_view text)
{
    // The limit counts bytes, not characters: 256 pass, 257 don't.
    return !text.empty() && text.size() <= 256 && isPlain(text);
}

// `emplace` reports false for a key that is already in the set, so the search ends at the first
// repeat. An empty list passes. Keys are copied into strings, so `key` may return a temporary, and
// `std::invoke` lets it be a member pointer as well as a function.
template <class List, class Key>
bool allDiffer(const List& list, Key key)
{
    std::set<std::string> keys;
    return std::ranges::all_of(list, [&](const auto& each) { return keys.emplace(std::invoke(key, each)).second; });
}

// An empty list passes, so a model without efforts or variants gets through here.
bool areChoices(const Texts& choices)
{
    return std::ranges::all_of(choices, isName) && allDiffer(choices, std::identity());
}

bool isSound(const Mode& mode)
{
    // Each risk fixes the confirmation that goes with it: "normal" must have none, "elevated"
    // takes "simple" or "named", and "bypass" takes only "named". So "bypass" with "simple" fails,
    // and so does an unknown risk, which falls through to the last comparison. An absent
    // confirmation equals no text.
    const bool isConfirmed = mode.risk == "normal"     ? !mode.confirmation
                             : mode.risk == "elevated" ? mode.confirmation == "simple" || mode.confirmation == "named"
                                                       : mode.risk == "bypass" && mode.confirmation == "named";
    return !mode.id.empty() && !mode.label.empty() && isConfirmed;
}

bool isSound(const Program& program)
{
    constexpr std::string_view kinds[] = {"terminal", "claude", "acp", "codex", "opencode", "grok"};
    constexpr std::string_view states[] = {"missing", "found", "incompatible", "ready", "needs_sign_in",
                                           "setup_required"};
    const auto isDefault = [&](const Mode& mode) { return mode.id == program.defaultPermission; };
    // The tables hold each word once, so a count of 1 means that the word is known. An absent
    // executable is replaced by "/" and passes, but one that is present must be an absolute path,
    // and an empty one fails.
    return !program.id.empty() && std::ranges::count(kinds, program.provider) == 1 &&
           std::ranges::count(states, program.state) == 1 && program.executable.value_or("/").starts_with('/') &&
           std::ranges::all_of(program.arguments, [](std::string_view text) { return text.size() <= 8192; }) &&
           std::ranges::all_of(program.modes, [](const Mode& mode) { return isSound(mode); }) &&
           allDiffer(program.modes, &Mode::id) &&
           (!program.defaultPermission || std::ranges::any_of(program.modes, isDefault));
}

bool isSound(const Model& model, bool isOpenCode)
{
    // The two families of models exclude each other's members. An OpenCode model must name its
    // provider and may have variants but no efforts, while another model may have efforts but
    // neither variants nor a provider.
    const bool fitsProvider = isOpenCode
        ? model.providerId && isName(*model.providerId) && model.efforts.empty() && !model.defaultEffort
        : model.variants.empty() && !model.providerId;
    // The description needs only to be plain, so it may be empty, while both names may not. With
    // efforts "low" and "high", a default of "medium" is counted 0 times and fails, as does a
    // default without efforts.
    return fitsProvider && areChoices(model.variants) && areChoices(model.efforts) && isName(model.model) &&
           isName(model.name) && isPlain(model.description) &&
           (!model.defaultEffort || std::ranges::count(model.efforts, *model.defaultEffort) == 1);
}

bool isSound(const protocol::ProviderSettings& settings)
{
    // The binding has to name each member of the settings, so a member added there stops the build
    // here until it is handled too. An absent setting passes, but a present one must be a name, so
    // an empty text fails.
    const auto& [model, effort, provider, variant, permission] = settings;
    return std::ranges::all_of(std::array{model, effort, provider, variant, permission},
                               [](const Text& text) { return !text || isName(*text); });
}

// The reply, if all that it holds can be read. `check` tells the rest.
template <class Check>
std::string faultOf(std::string_view text, const HostId& host, Check check)
{
    Reading reading(text);
    // After a failed read the fault is already recorded and `check` isn't called, so checks can
    // count on a complete record.
    if (const auto reply = reading.read<ProgramReply>()) {
        reading.expect(reply->host == host.text(), "another host");
        check(reading, *reply);
    }
    return reading.fault();
}

} // namespace

std::string faultOfCatalogue(std::string_view text, const HostId& host)
{
    return faultOf(text, host, [](Reading& reading, const ProgramReply& reply) {
        reading.expect(reply.home && reply.home->starts_with('/'), "no home");
        // A missing list is refused, but an empty one passes.
        reading.expect(reply.providers && allDiffer(*reply.providers, &Program::id), "no programs, or one twice");
        for (const Program& program : reply.providers.value_or(std::vector<Program>()))
            reading.expect(isSound(program), program.id);
    });
}

std::string faultOfInstallation(std::string_view text, const HostId& host, std::string_view asked)
{
    return faultOf(text, host, [&](Reading& reading, const ProgramReply& reply) {
        reading.expect(reply.installation && reply.installation->id == asked, "another program");
        // A failed `expect` doesn't leave the function, so the installation must be tested again
        // before it is dereferenced.
        reading.expect(reply.installation && isSound(*reply.installation), "a malformed installation");
        reading.expect(!reply.startDefaults || isSound(*reply.startDefaults), "malformed defaults");
    });
}

std::string faultOfModels(std::string_view text, const HostId& host, std::string_view program, std::string_view folder)
{
    return faultOf(text, host, [&](Reading& reading, const ProgramReply& reply) {
        const bool isOpenCode = program == "opencode";
        // The key starts with the provider's length so that two different pairs can't run
        // together: "ab" with "c" gives "2:abc", and "a" with "bc" gives "1:abc". The same model
        // may thus appear under two providers, but not twice under one.
        const auto id = [](const Model& model) {
            const std::string_view provider = model.providerId.value_or("");
            return fmt::format("{}:{}{}", provider.size(), provider, model.model);
        };
        // An absent name or path equals nothing, not even an empty argument, so both must be in
        // the reply.
        reading.expect(reply.name == program && reply.path == folder, "another program or folder");
        // The limit depends on the program, which the record's description doesn't know, so it is
        // applied here: 1024 models for OpenCode, 128 for others.
        reading.expect(reply.models && reply.models->size() <= (isOpenCode ? 1024 : 128), "no models, or too many");
        reading.expect(reply.models && allDiffer(*reply.models, id), "a model twice");
        for (const Model& model : reply.models.value_or(std::vector<Model>()))
            reading.expect(isSound(model, isOpenCode), model.model);
    });
}

} // namespace korvo::host::testing
