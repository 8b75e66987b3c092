/*
 * Starts an OpenCode server, asks it over HTTP for its providers and turns the answer into a
 * ModelCatalogue. The server's lines are read until one announces the port; then one connection
 * carries one request, signed in with a password made for this run. The JSON is read in two steps,
 * first the providers and then each model from its raw text, and appendCatalogueEntry has the last
 * word on every entry. One deadline is shared by the start and the waits on the socket, and the
 * first error ends the whole listing, with no partial catalogue.
 */
#include "host/provider/programs/OpenCodeModels.h"

#include "base/JsonRecord.h"
#include "base/Random.h"
#include "base/Secret.h"
#include "base/Text.h"
#include "host/platform/Sockets.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/HttpResponse.h"

#include <algorithm>
#include <charconv>
#include <poll.h>

namespace korvo::host {

enum class OpenCodeModelStatus : std::uint8_t { Alpha, Beta, Active, Deprecated };

constexpr auto names(Enumeration<OpenCodeModelStatus>)
{
    return enumeration<OpenCodeModelStatus>({{"alpha", OpenCodeModelStatus::Alpha},
                                             {"beta", OpenCodeModelStatus::Beta},
                                             {"active", OpenCodeModelStatus::Active},
                                             {"deprecated", OpenCodeModelStatus::Deprecated}});
}

// The views don't own their text, so addModels copies what goes into the catalogue.
struct OpenCodeModel {
    std::string_view id;
    std::string_view providerId;
    std::string_view name;
    // A model that gives no status is taken as active, and so is listed.
    OpenCodeModelStatus status = OpenCodeModelStatus::Active;
    json::Value variants;
};

constexpr auto members(Record<OpenCodeModel>)
{
    return record(required("id", &OpenCodeModel::id), required("providerID", &OpenCodeModel::providerId),
                  required("name", &OpenCodeModel::name), optional("status", &OpenCodeModel::status),
                  optional("variants", &OpenCodeModel::variants));
}

struct OpenCodeProvider {
    std::string_view id;
    json::Value models; // by their ids
};

constexpr auto members(Record<OpenCodeProvider>)
{
    return record(required("id", &OpenCodeProvider::id), required("models", &OpenCodeProvider::models));
}

struct OpenCodeConfiguration {
    std::span<const OpenCodeProvider> providers;
    json::Value defaults; // provider → model
};

constexpr auto members(Record<OpenCodeConfiguration>)
{
    return record(required("providers", &OpenCodeConfiguration::providers),
                  required("default", &OpenCodeConfiguration::defaults));
}

namespace {

constexpr int mostLines = 128;
constexpr std::size_t longestAnswer = 8'388'608;
constexpr std::size_t mostProviders = 64;
// Counts deprecated models too, so it can be larger than mostOpenCodeModels, which bounds the
// finished catalogue of all providers together.
constexpr std::size_t mostModelsOfOne = 4096;
// Counts variants that are switched off too. Of 20 variants, 10 enabled ones pass, but 17 enabled
// ones go on to fail at mostModelChoices, which is 16.
constexpr std::size_t mostVariants = 64;

// Members that aren't known here are accepted, so an answer may say more than these records hold.
// Only UnexpectedToken is turned into InvalidModelCatalog; other errors are passed on as they are.
template <class Type>
Result<Type> readPart(std::string_view text, Arena& arena)
{
    auto read = json::read<Type>(text, arena, {.accept = Accept::UnknownMembers});
    if (!read && read.error() == Error::UnexpectedToken)
        return Error::InvalidModelCatalog;
    return read;
}

// Those that the person hasn't switched off.
Result<std::vector<std::string>> enabledVariants(const json::Value& variants)
{
    // A model without variants has null here, which gives an empty list.
    if (!variants.isObject() && !variants.isNull())
        return Error::InvalidModelCatalog;
    if (variants.members().size() > mostVariants)
        return Error::ModelCatalogLimit;
    std::vector<std::string> enabled;
    for (const json::Member& each : variants.members()) {
        const json::Value* const disabled = each.value.find("disabled");
        if (!each.value.isObject() || (disabled && !disabled->boolean()))
            return Error::InvalidModelCatalog;
        // A variant without the member counts as enabled: from a with {} and b with {"disabled":
        // true}, only a is kept.
        if (!disabled || !*disabled->boolean())
            enabled.emplace_back(each.name);
    }
    return enabled;
}

// Adds the models of one provider. `defaultModel` is null when the configuration names no default
// for it; then none of its models is marked.
Outcome addModels(ModelCatalogue& catalogue, const OpenCodeProvider& provider, const json::Value* defaultModel,
                  Arena& arena)
{
    if (!provider.models.isObject())
        return Error::InvalidModelCatalog;
    if (provider.models.members().size() > mostModelsOfOne)
        return Error::ModelCatalogLimit;
    for (const json::Member& each : provider.models.members()) {
        const auto model = TRY(readPart<OpenCodeModel>(each.value.raw(), arena));
        // The key and the model's own ids say the same thing twice. An entry where they differ is
        // refused, as it would be unclear which model is meant.
        if (model.id != each.name || model.providerId != provider.id)
            return Error::InvalidModelCatalog;
        // Left out only after its ids were checked, so a deprecated model with wrong ids still
        // fails the listing. If it was the provider's default, no entry is marked in its place.
        if (model.status == OpenCodeModelStatus::Deprecated)
            continue;
        TRY(appendCatalogueEntry(catalogue,
                                 {.model = std::string(model.id),
                                  .name = std::string(model.name),
                                  .description = {},
                                  .efforts = {},
                                  .defaultEffort = {},
                                  .isDefault = defaultModel && defaultModel->string() == model.id,
                                  .providerId = std::string(provider.id),
                                  .variants = TRY(enabledVariants(model.variants))},
                                 mostOpenCodeModels));
    }
    return {};
}

// Passes over lines that announce nothing. A server that writes 128 lines without a port ends in
// ModelCatalogLimit instead of being read on and on.
Result<std::uint16_t> awaitPort(ProviderChannel& server)
{
    for (int line = 0; line < mostLines; ++line)
        if (const auto port = TRY(announcedPort(TRY(server.readLine()))))
            return *port;
    return Error::ModelCatalogLimit;
}

Result<FileDescriptor> connectTo(std::uint16_t port, ProviderDeadline deadline)
{
    auto connection = korvo_host_connect_loopback(port);
    if (!connection)
        return Error::ProviderProbeFailed;
    // The connection may still be under way. Being writable only tells that the attempt has ended,
    // so its result has to be asked for afterwards.
    TRY(waitDescriptorReady(connection->get(), POLLOUT, deadline));
    if (!korvo_host_connect_result(connection->get()))
        return Error::ProviderProbeFailed;
    return std::move(*connection);
}

Outcome send(int connection, std::string_view text, ProviderDeadline deadline)
{
    while (!text.empty()) {
        TRY(waitDescriptorReady(connection, POLLOUT, deadline));
        const Moved sent = korvo_host_socket_write(connection, asBytes(text));
        // A socket may take only part of the text. The rest stays in the view for the next round:
        // after 100 of 300 bytes, 200 are left.
        if (sent.state == Moved::State::moved)
            text.remove_prefix(sent.bytes);
        else if (sent.state != Moved::State::tryAgain)
            return Error::ProviderProbeFailed;
    }
    return {};
}

// Reads until HttpResponse says that the answer is complete, not until the server closes. A
// connection that ends earlier has cut the answer short, which is an InvalidModelCatalog.
Result<HttpResponse> receive(int connection, ProviderDeadline deadline)
{
    HttpResponse response(longestAnswer);
    std::array<Byte, 16'384> piece;
    for (;;) {
        TRY(waitDescriptorReady(connection, POLLIN, deadline));
        const Moved got = korvo_host_socket_read(connection, piece);
        if (got.state == Moved::State::tryAgain)
            continue;
        if (got.state == Moved::State::failed)
            return Error::ProviderProbeFailed;
        if (got.state == Moved::State::ended)
            return Error::InvalidModelCatalog;
        const auto done = response.add(asText(Bytes(piece).first(got.bytes)));
        // Too long an answer is told apart from a malformed one: the first is a limit, the second
        // an invalid catalogue.
        if (!done)
            return done.error() == Error::ResponseTooLarge ? Error::ModelCatalogLimit : Error::InvalidModelCatalog;
        if (*done)
            return response;
    }
}

// A text that nobody finds in the memory that it leaves.
struct WipedText {
    std::string text;
    ~WipedText() { wipe({reinterpret_cast<Byte*>(text.data()), text.size()}); }

    // A text that grows leaves pieces behind.
    static WipedText joined(std::string_view one, std::string_view other)
    {
        WipedText both;
        // Room for both parts is made at once, so neither append has to move the text and leave an
        // unwiped piece.
        both.text.reserve(one.size() + other.size());
        both.text.append(one).append(other);
        return both;
    }
};

} // namespace

Result<std::optional<std::uint16_t>> announcedPort(std::string_view line)
{
    constexpr std::string_view announcement = "listening on http://";
    constexpr std::string_view address = "127.0.0.1:";
    const std::size_t place = line.find(announcement);
    if (place == std::string_view::npos)
        return std::nullopt;
    line.remove_prefix(place + announcement.size());
    line = line.substr(0, line.find_first_of(" \r/"));
    if (!line.starts_with(address))
        return Error::InvalidModelCatalog;
    line.remove_prefix(address.size());
    std::uint16_t port = 0;
    const char* const end = line.data() + line.size();
    const auto read = std::from_chars(line.data(), end, port);
    // The whole rest has to be a number from 1 to 65535: 70000 doesn't fit the type, 4096x leaves
    // a character over, and an empty text has no digits.
    if (read.ec != std::errc() || read.ptr != end || port == 0)
        return Error::InvalidModelCatalog;
    return port;
}

Result<ModelCatalogue> readOpenCodeModels(std::string_view text)
{
    // Has to outlive the loop, as the records read below are kept with its help. The catalogue
    // owns its strings and can be returned.
    Arena arena;
    const auto configuration = TRY(readPart<OpenCodeConfiguration>(text, arena));
    if (configuration.providers.size() > mostProviders)
        return Error::ModelCatalogLimit;
    if (!configuration.defaults.isObject())
        return Error::InvalidModelCatalog;
    ModelCatalogue catalogue;
    std::vector<std::string_view> seen;
    // addModels can't notice a provider that comes twice without models, so ids are checked here.
    for (const OpenCodeProvider& provider : configuration.providers) {
        // Its id may show nowhere else, when it has no model.
        if (provider.id.empty() || provider.id.size() > 256 || std::ranges::find(seen, provider.id) != seen.end())
            return Error::InvalidModelCatalog;
        seen.push_back(provider.id);
        TRY(addModels(catalogue, provider, configuration.defaults.find(provider.id), arena));
    }
    return catalogue;
}

Result<ModelCatalogue> listOpenCodeModels(const std::string& executable, const std::string& folder,
                                          RandomSource& random)
{
    // Taken before anything else, so that starting the server uses up the same time as the
    // request.
    const ProviderDeadline deadline = after(commandTime);
    Secret<32> key;
    TRY(random.fill(key.mutableBytes()));
    const WipedText password{hexText(key)};
    // With port 0 the system picks a free port, so the number is known only once the server has
    // announced it.
    auto server = TRY(ProviderChannel::start(
        {.program = executable, .arguments = {"serve", "--hostname", "127.0.0.1", "--port", "0"}, .folder = folder},
        deadline, password.text));
    const FileDescriptor connection = TRY(connectTo(TRY(awaitPort(server)), deadline));

    // Basic authorization is the name and the password, joined by a colon and put in base64. Each
    // step has a WipedText of its own, since each holds the password in some form.
    const WipedText login = WipedText::joined("opencode:", password.text);
    const WipedText encoded{base64Text(asBytes(login.text))};
    const WipedText authorization = WipedText::joined("Basic ", encoded.text);
    const WipedText request{TRY(openCodeRequest({.method = "GET",
                                                 .path = "/config/providers",
                                                 .requestId = "korvo-models",
                                                 .folder = folder,
                                                 .authorization = authorization.text}))};
    TRY(send(connection.get(), request.text, deadline));
    const HttpResponse response = TRY(receive(connection.get(), deadline));
    // An error page or another kind of text is refused before it is read as JSON.
    if (response.status() != 200 || !equalsIgnoringCase(response.mediaType(), "application/json"))
        return Error::InvalidModelCatalog;
    return readOpenCodeModels(response.body());
}

} // namespace korvo::host
