/*
 * Holds the conversations in which Codex and Claude Code name their models. Both start the program
 * in the project's folder, write a request as a line of JSON, wait for the reply with the same id
 * and turn each entry into a `ProviderModel` of the catalogue. Codex needs a handshake first and
 * then answers in pages, while Claude Code tells everything in the reply to its first request.
 * `TRY` leaves at the first fault, so a catalogue is returned whole or not at all.
 */
#include "host/provider/programs/ProviderModels.h"

#include "base/JsonRecord.h"
#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::string_view claudeRequestId = "korvo-models-init";
// Only a wish sent to Codex: a longer page is read all the same, and `mostModels` limits the
// catalogue.
constexpr int pageSize = 32;

Result<std::string> text(const json::Value& object, std::string_view name)
{
    return std::string(TRY(requiredStringMember(object, name)));
}

// A member that is absent counts as false, but one of another type is an error, so that "yes"
// isn't taken for either.
Result<bool> flag(const json::Value& object, std::string_view name)
{
    const json::Value* const member = optionalMember(object, name);
    if (!member)
        return false;
    if (!member->boolean())
        return Error::InvalidProviderField;
    return *member->boolean();
}

Result<json::Value> list(const json::Value& object, std::string_view name)
{
    const json::Value member = TRY(requiredMember(object, name));
    if (!member.isArray())
        return Error::InvalidProviderField;
    return member;
}

// The declaration is used without a check, so `kind` must be one that has a declaration.
std::vector<std::string> launchArguments(ProviderKind kind)
{
    const auto declared = programDeclaration(kind)->launchArguments;
    return {declared.begin(), declared.end()};
}

// The names and the list of efforts are required, `isDefault` and the default effort are not. An
// entry such as {"reasoningEffort":"low"} adds "low" to the efforts.
Result<ProviderModel> readCodexModel(const json::Value& model)
{
    ProviderModel read{.model = TRY(text(model, "model")),
                       .name = TRY(text(model, "displayName")),
                       .description = TRY(text(model, "description")),
                       .isDefault = TRY(flag(model, "isDefault"))};
    const json::Value efforts = TRY(list(model, "supportedReasoningEfforts"));
    // Checked before anything is copied, so that a huge list costs no more memory than its reply.
    if (efforts.elements().size() > mostModelChoices)
        return Error::ModelCatalogLimit;
    for (const json::Value& effort : efforts.elements())
        read.efforts.push_back(TRY(text(effort, "reasoningEffort")));
    // Taken as it is told; whether it is one of the efforts isn't compared here.
    if (const auto effort = TRY(optionalString(model, "defaultReasoningEffort")))
        read.defaultEffort = std::string(*effort);
    return read;
}

Result<std::string> codexPageRequest(const std::string& id, const std::optional<std::string>& cursor)
{
    std::string request;
    json::Writer writer(request);
    writer.beginObject().member("id", id).member("method", "model/list").key("params").beginObject();
    writer.member("limit", pageSize).member("includeHidden", false).key("cursor");
    // The first page has no cursor and asks with an explicit null; later ones repeat the cursor of
    // the reply before.
    if (cursor)
        writer.value(*cursor);
    else
        writer.null();
    TRY(writer.endObject().endObject().finish());
    // The newline ends the message, as the program reads one for each line.
    return request + '\n';
}

// The levels that a model of Claude Code offers.
Result<std::vector<std::string>> claudeEfforts(const json::Value& model)
{
    std::vector<std::string> efforts;
    // A model without this member has no levels, whatever `supportsEffort` says.
    const json::Value* const levels = optionalMember(model, "supportedEffortLevels");
    if (!levels)
        return efforts;
    if (!levels->isArray())
        return Error::InvalidProviderField;
    for (const json::Value& level : levels->elements()) {
        if (!level.string())
            return Error::InvalidProviderField;
        efforts.emplace_back(*level.string());
    }
    // An absent `supportsEffort` counts as false, so ["low"] without it is refused like ["low"]
    // with false. An empty list goes with either.
    if (!efforts.empty() && !TRY(flag(model, "supportsEffort")))
        return Error::InvalidModelCatalog;
    return efforts;
}

} // namespace

Result<ModelCatalogue> listCodexModels(const std::string& executable, const std::string& folder,
                                       ProviderDeadline deadline)
{
    auto codex = TRY(ProviderChannel::start(
        {.program = executable, .arguments = launchArguments(ProviderKind::Codex), .folder = folder}, deadline));
    // The order is that of the protocol: `initialized` may follow only once the reply is there,
    // and the models are asked for after both.
    TRY(codex.write(TRY(codexInitializeRequest(initializeId))));
    TRY(codex.awaitReply(initializeId, ProviderChannel::Reply::JsonRpc));
    TRY(codex.write("{\"method\":\"initialized\"}\n"));

    ModelCatalogue catalogue;
    std::optional<std::string> cursor;
    for (int page = 0;; ++page) {
        // Pages of hidden models alone add nothing, and could go on for ever.
        if (page > static_cast<int>(mostModels))
            return Error::ModelCatalogLimit;
        // Each page has its own id, "korvo-models-0", "korvo-models-1" and so on, so a reply to an
        // earlier page can't be taken for this one.
        const std::string id = fmt::format("korvo-models-{}", page);
        TRY(codex.write(TRY(codexPageRequest(id, cursor))));
        const json::Value result = TRY(codex.awaitReply(id, ProviderChannel::Reply::JsonRpc));
        // `hidden` is looked at first, so a hidden model needs no other valid field and takes no
        // room in the catalogue.
        for (const json::Value& model : TRY(list(result, "data")).elements())
            if (!TRY(flag(model, "hidden")))
                TRY(appendCatalogueEntry(catalogue, TRY(readCodexModel(model)), mostModels));
        // No cursor means that this was the last page. A page without models but with a cursor
        // goes on.
        const auto next = TRY(optionalString(result, "nextCursor"));
        if (!next)
            return catalogue;
        // Copied, as `result` ends with this pass and the next request still needs the text.
        cursor = std::string(*next);
    }
}

Result<ModelCatalogue> listClaudeModels(const std::string& executable, const std::string& folder,
                                        ProviderDeadline deadline)
{
    auto claude = TRY(ProviderChannel::start(
        {.program = executable, .arguments = launchArguments(ProviderKind::Claude), .folder = folder}, deadline));
    TRY(claude.write(TRY(claudeInitializeRequest(claudeRequestId))));
    const json::Value answer = TRY(claude.awaitReply(claudeRequestId, ProviderChannel::Reply::Control));
    // A reply with the right id can still tell a failure, and then has no list to read.
    if (TRY(requiredStringMember(answer, "subtype")) != "success")
        return Error::InvalidModelCatalog;

    ModelCatalogue catalogue;
    for (const json::Value& model : TRY(list(TRY(requiredMember(answer, "response")), "models")).elements()) {
        // Read before the entry is built, as it is both the model's name for the program and the
        // sign of the default: this list marks that one by the value "default".
        const std::string id = TRY(text(model, "value"));
        TRY(appendCatalogueEntry(catalogue,
                                 {.model = id,
                                  .name = TRY(text(model, "displayName")),
                                  .description = TRY(text(model, "description")),
                                  .efforts = TRY(claudeEfforts(model)),
                                  .defaultEffort = {},
                                  .isDefault = id == "default",
                                  .providerId = {},
                                  .variants = {}},
                                 mostModels));
    }
    return catalogue;
}

} // namespace korvo::host
