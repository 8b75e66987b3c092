/*
 * Turns the settings that an agent offers into a Configuration with a revision, changes its mode,
 * and stores and reads it as record data. OptionReader brings both forms that agents use into the
 * same options. Whatever comes from an agent then passes through makeConfiguration(), which checks
 * it and computes the revision from its text. A change of mode takes the same way, so the revision
 * follows the content.
 */
#include "host/provider/acp/Configuration.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/acp/Capabilities.h"

#include <unordered_set>

namespace korvo::host::acp {
namespace {

constexpr std::size_t mostOptions = 64;
// Applies to each list as it arrives and also to the sum over all groups of an option.
constexpr std::size_t mostChoices = 256;
constexpr std::size_t longestName = 256;
constexpr std::size_t longestDescription = 2048;
constexpr std::string_view dataMember = "korvoACPConfiguration";

// Absent is fine, but present and empty is not, as isAgentText() refuses empty text.
bool isTextOrAbsent(const std::optional<std::string_view>& text, std::size_t longest)
{
    return !text || isAgentText(*text, longest);
}

bool hasSoundTexts(const ConfigOption& option)
{
    return isAgentText(option.id, longestName) && isAgentText(option.name, longestName) &&
           isTextOrAbsent(option.description, longestDescription) && isTextOrAbsent(option.category, longestName) &&
           isTextOrAbsent(option.value, longestName);
}

bool hasSoundTexts(const ConfigChoice& choice)
{
    return isAgentText(choice.value, longestName) && isAgentText(choice.name, longestName) &&
           isTextOrAbsent(choice.description, longestDescription) && isTextOrAbsent(choice.group, longestName);
}

// The equalities work in both directions: a select or mode must have a value and others must not,
// and `enabled` belongs to booleans alone. An option of an unsupported kind thus has neither, and
// no choices.
bool hasWhatItsKindNeeds(const ConfigOption& option)
{
    const bool isSelect = option.kind == OptionKind::Select || option.kind == OptionKind::Mode;
    const bool isBoolean = option.kind == OptionKind::Boolean;
    return option.value.has_value() == isSelect && option.enabled.has_value() == isBoolean &&
           (isSelect || option.choices.empty());
}

Outcome check(const ConfigOption& option)
{
    if (option.choices.size() > mostChoices)
        return Error::ACPConfigurationLimit;
    std::unordered_set<std::string_view> values;
    const bool choicesAreSound = std::ranges::all_of(option.choices, [&](const ConfigChoice& choice) {
        // insert() tells whether the value is new, so two choices with the value "a" make the
        // option invalid even when their names differ.
        return hasSoundTexts(choice) && values.insert(choice.value).second;
    });
    if (!hasSoundTexts(option) || !hasWhatItsKindNeeds(option) || !choicesAreSound)
        return Error::InvalidACPConfiguration;
    return {};
}

// Lists as agents write them; the texts are checked when the configuration is made.
class OptionReader {
public:
    explicit OptionReader(Arena& arena) : arena_(arena) {}

    Result<std::span<const ConfigOption>> read(const json::Value& list)
    {
        if (!list.isArray() || list.elements().size() > mostOptions)
            return Error::ACPConfigurationLimit;
        // The array is filled by constructing each option in place. A failure in any entry fails
        // the whole list, so no partly read list gets out.
        ConfigOption* const options = arena_.tryArray<ConfigOption>(list.elements().size());
        if (!options)
            return Error::OutOfMemory;
        std::size_t count = 0;
        for (const json::Value& entry : list.elements())
            std::construct_at(options + count++, TRY(readOption(entry)));
        return std::span<const ConfigOption>(options, count);
    }

    // Agents of the older form have modes and nothing else.
    Result<std::span<const ConfigOption>> readModes(const json::Value& modes)
    {
        // Id, name and category are fixed here, since the older form has none for the list of
        // modes as a whole. The kind Mode is what applyCurrentMode() looks for later.
        ConfigOption mode{.id = "mode", .name = "Session mode", .category = "mode", .kind = OptionKind::Mode};
        mode.value = TRY(requiredStringMember(modes, "currentModeId"));
        const json::Value list = TRY(requiredMember(modes, "availableModes"));
        if (!list.isArray() || list.elements().size() > mostChoices)
            return Error::ACPConfigurationLimit;
        // Modes carry their value as "id", where the choices of a select use "value"; from here on
        // both are the same.
        for (const json::Value& entry : list.elements())
            TRY(addChoice(entry, "id", std::nullopt));
        mode.choices = TRY(takeChoices());
        ConfigOption* const option = arena_.tryArray<ConfigOption>(1);
        if (!option)
            return Error::OutOfMemory;
        return std::span<const ConfigOption>(std::construct_at(option, mode), 1);
    }

private:
    Result<ConfigOption> readOption(const json::Value& entry)
    {
        // A type that isn't known below leaves the kind at Unsupported. The option is kept with
        // its texts, but without a value or choices, which is just what hasWhatItsKindNeeds() asks
        // of it.
        ConfigOption option{.id = TRY(requiredStringMember(entry, "id")), .kind = OptionKind::Unsupported};
        const std::string_view type = TRY(requiredStringMember(entry, "type"));
        option.name = TRY(requiredStringMember(entry, "name"));
        option.description = TRY(optionalString(entry, "description"));
        option.category = TRY(optionalString(entry, "category"));
        if (type == "boolean") {
            option.kind = OptionKind::Boolean;
            // A value of another type, such as "yes", leaves `enabled` empty. No error arises
            // here; check() refuses the option afterwards.
            option.enabled = TRY(requiredMember(entry, "currentValue")).boolean();
        } else if (type == "select") {
            option.kind = OptionKind::Select;
            option.value = TRY(requiredStringMember(entry, "currentValue"));
            TRY(addChoices(TRY(requiredMember(entry, "options"))));
            // Empties the reader's list as well, so that the next select starts with no choices.
            option.choices = TRY(takeChoices());
        }
        return option;
    }

    // Takes either plain choices or groups of them, not a mixture: with three entries of which two
    // have a "group", the count of 2 is neither 0 nor 3 and the list is refused.
    Outcome addChoices(const json::Value& list)
    {
        if (!list.isArray() || list.elements().size() > mostChoices)
            return Error::InvalidACPConfiguration;
        const auto isGroup = [](const json::Value& entry) { return optionalMember(entry, "group") != nullptr; };
        const auto groups = std::ranges::count_if(list.elements(), isGroup);
        if (groups != 0 && static_cast<std::size_t>(groups) != list.elements().size())
            return Error::InvalidACPConfiguration;
        for (const json::Value& entry : list.elements())
            TRY(groups != 0 ? addGroup(entry) : addChoice(entry, "value", std::nullopt));
        return {};
    }

    Outcome addGroup(const json::Value& group)
    {
        // The group's own id is checked here because it isn't kept. Its name goes into each of its
        // choices and is checked there with their other texts.
        if (!isAgentText(TRY(requiredStringMember(group, "group")), longestName))
            return Error::InvalidACPConfiguration;
        const std::string_view name = TRY(requiredStringMember(group, "name"));
        const json::Value list = TRY(requiredMember(group, "options"));
        if (!list.isArray() || list.elements().size() > mostChoices)
            return Error::InvalidACPConfiguration;
        for (const json::Value& entry : list.elements())
            TRY(addChoice(entry, "value", name));
        return {};
    }

    Outcome addChoice(const json::Value& entry, std::string_view valueMember, std::optional<std::string_view> group)
    {
        // Counts across groups. Three groups of 100 pass the limit for each list, but the 257th
        // choice, in the third group, fails here.
        if (choices_.size() == mostChoices)
            return Error::ACPConfigurationLimit;
        choices_.push_back({TRY(requiredStringMember(entry, valueMember)), TRY(requiredStringMember(entry, "name")),
                            TRY(optionalString(entry, "description")), group});
        return {};
    }

    // Moves the gathered choices into the arena, because the vector is used again for the next
    // option while the finished one keeps its span. The exchange leaves choices_ empty and still
    // yields the old list, whose size the span needs.
    Result<std::span<const ConfigChoice>> takeChoices()
    {
        ConfigChoice* const choices = arena_.tryArray<ConfigChoice>(choices_.size());
        if (!choices)
            return Error::OutOfMemory;
        std::ranges::uninitialized_copy(choices_, std::span(choices, choices_.size()));
        return std::span<const ConfigChoice>(choices, std::exchange(choices_, {}).size());
    }

    Arena& arena_;
    std::vector<ConfigChoice> choices_; // of the option under way
};

} // namespace

// Every option is checked by itself first, then its id against those before it. Having no options
// is valid and gives a revision too.
Result<Configuration> makeConfiguration(std::span<const ConfigOption> options, Arena& arena)
{
    if (options.size() > mostOptions)
        return Error::ACPConfigurationLimit;
    std::unordered_set<std::string_view> ids;
    for (const ConfigOption& option : options) {
        TRY(check(option));
        if (!ids.insert(option.id).second)
            return Error::InvalidACPConfiguration;
    }
    // The digest covers the written text of the whole list, so the order of the options counts as
    // well as their values. It depends on nothing else: a mode that goes from "a" to "b" and back
    // to "a" has its first revision again.
    const std::string text = TRY(json::toText(options, {.limit = 65'536}));
    // The hex text is a temporary string, so it is copied into the arena before the Configuration
    // refers to it.
    return Configuration{TRY(arena.copy(hexText(digest<Sha256>(text)))), options};
}

Result<Configuration> readAgentConfiguration(const json::Value& object, Arena& arena)
{
    OptionReader reader(arena);
    // The newer form wins when an agent sends both; `modes` isn't looked at then. With neither,
    // the result is a configuration without options, not an error.
    if (const json::Value* const options = optionalMember(object, "configOptions"))
        return makeConfiguration(TRY(reader.read(*options)), arena);
    if (const json::Value* const modes = optionalMember(object, "modes"))
        return makeConfiguration(TRY(reader.readModes(*modes)), arena);
    return makeConfiguration({}, arena);
}

Result<Configuration> applyCurrentMode(const Configuration& configuration, const json::Value& message, Arena& arena)
{
    const std::string_view mode = TRY(requiredStringMember(message, "currentModeId"));
    if (!isAgentText(mode, longestName))
        return Error::InvalidACPConfiguration;
    // The options given are const and may still be in use by the caller, so the change is made in
    // a copy.
    ConfigOption* const options = arena.tryArray<ConfigOption>(configuration.options.size());
    if (!options)
        return Error::OutOfMemory;
    const std::span copy(options, configuration.options.size());
    std::ranges::uninitialized_copy(configuration.options, copy);
    for (ConfigOption& option : copy)
        if (option.kind == OptionKind::Mode)
            option.value = mode;
    return makeConfiguration(copy, arena);
}

Result<std::string_view> writeConfigurationData(const Configuration& configuration, Arena& arena)
{
    // This limit is for the whole data with its wrapper, apart from the 65,536 bytes that
    // makeConfiguration() allows the options.
    json::Writer writer(arena, {.limit = 1'048'575});
    return writer.beginObject().member(dataMember, configuration).endObject().finish();
}

// An absent member gives an empty optional, while one that can't be read gives an error, so
// callers can tell the two apart. makeConfiguration() isn't called here: the revision is the
// stored one.
Result<std::optional<Configuration>> readConfigurationData(const json::Value& data, Arena& arena)
{
    const json::Value* const configuration = data.find(dataMember);
    if (!configuration)
        return std::nullopt;
    return TRY(json::read<Configuration>(configuration->raw(), arena));
}

} // namespace korvo::host::acp
