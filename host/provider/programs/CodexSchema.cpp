/*
 * Decides whether the JSON schemas in a folder describe a Codex that the host can talk to.
 * checkCodexSchema goes through the files that the program's declaration requires, parses each,
 * looks for the required names anywhere in it and then has isSound check the structure that
 * belongs to that file. Schema answers the structural questions: it follows references, looks into
 * alternatives and counts its steps. What is missing or malformed travels as a null Node and ends
 * as a no, so the checks can be chained without testing each link.
 */
#include "host/provider/programs/CodexSchema.h"

#include "base/Arena.h"
#include "base/FileDescriptor.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

constexpr off_t largestFile = 4 * 1024 * 1024;
// How far `oneOf` and `anyOf` may be nested: accepts looks at depths 0 to 5 and says no from 6 on,
// which also ends a definition that refers to itself.
constexpr int deepest = 6;
constexpr std::size_t mostSteps = 2'000'000; // for one file; the genuine ones take a few thousand

constexpr std::string_view serverRequests = "ServerRequest.json";
constexpr std::string_view clientRequests = "ClientRequest.json";
constexpr std::string_view userAnswers = "ToolRequestUserInputResponse.json";

using Node = const json::Value*; // nullptr for what a schema doesn't have; every question about it is answered with no

Node member(Node node, std::string_view name)
{
    return node ? node->find(name) : nullptr;
}

bool lists(Node array, std::string_view text)
{
    return array && std::ranges::any_of(array->elements(), [&](const json::Value& each) {
        return each.string() == text;
    });
}

// For an `enum` or `required` that must hold this text and nothing else; one further entry makes
// it fail.
bool listsOnly(Node array, std::string_view text)
{
    return array && array->elements().size() == 1 && array->elements()[0].string() == text;
}

// One schema file, with the definitions that its parts refer to.
class Schema {
public:
    // Keeps a reference, so the parsed value has to outlive the Schema.
    explicit Schema(const json::Value& root) : root_(root) {}

    Node root() const { return &root_; }

    Node resolve(Node node) const
    {
        // Follows one reference for each call. "#/definitions/Turn" leads to the member "Turn" of
        // the root's definitions; a reference of another form, or to something that is no object,
        // gives nullptr. A node without a reference comes back as it is.
        constexpr std::string_view prefix = "#/definitions/";
        const Node reference = member(node, "$ref");
        if (!reference)
            return node;
        const auto text = reference->string();
        if (!text || !text->starts_with(prefix))
            return nullptr;
        const Node definitions = member(&root_, "definitions");
        // Charged with the number of definitions, so that many references into a large table use
        // up the budget as well.
        if (!definitions || !spend(definitions->members().size()))
            return nullptr;
        const Node definition = member(definitions, text->substr(prefix.size()));
        return definition && definition->isObject() ? definition : nullptr;
    }

    Node property(Node node, std::string_view name) const
    {
        return resolve(member(member(resolve(node), "properties"), name));
    }

    // Whether a value of this type fits, and if one is given, this very value. An object's value is the one that its
    // member "type" has, as variants are told apart by it.
    bool accepts(Node node, std::string_view type, std::optional<std::string_view> value = {}, int depth = 0) const
    {
        node = resolve(node);
        if (!node || depth >= deepest || !spend(1))
            return false;
        const Node own = member(node, "type");
        // "type" may be one name or a list such as ["string", "null"]. If the type fits but the
        // value doesn't, the search goes on through the alternatives below, where one match is
        // enough.
        if (own && (own->string() == type || lists(own, type)) && (!value || offers(node, type, *value)))
            return true;
        for (const std::string_view choice : {"oneOf", "anyOf"})
            if (const Node schemas = member(node, choice))
                for (const json::Value& schema : schemas->elements())
                    if (accepts(&schema, type, value, depth + 1))
                        return true;
        return false;
    }

    // What a request of this method carries.
    Node parameters(std::string_view method) const
    {
        const Node variants = member(&root_, "oneOf");
        if (!variants)
            return nullptr;
        for (const json::Value& each : variants->elements()) {
            const Node variant = resolve(&each);
            const Node required = member(variant, "required");
            // The variant must be for this method alone and must require id, method and params.
            // One that serves two methods, or leaves one of the three optional, is passed over.
            if (accepts(variant, "object") && listsOnly(member(property(variant, "method"), "enum"), method) &&
                lists(required, "id") && lists(required, "method") && lists(required, "params"))
                return property(variant, "params");
        }
        return nullptr;
    }

    // The only member that an object must have.
    Node onlyRequired(Node node, std::string_view name) const
    {
        node = resolve(node);
        // A second required member would be one that the host doesn't know to send, so the whole
        // object counts as unfit.
        if (!accepts(node, "object") || !listsOnly(member(node, "required"), name))
            return nullptr;
        return property(node, name);
    }

    bool requiresTexts(Node node, std::initializer_list<std::string_view> names) const
    {
        return accepts(node, "object") && std::ranges::all_of(names, [&](std::string_view name) {
            return lists(member(resolve(node), "required"), name) && accepts(property(node, name), "string");
        });
    }

private:
    bool offers(Node node, std::string_view type, std::string_view value) const
    {
        // A plain value has to be in the `enum`. For an object, "type" must be all that is
        // required: "readOnly" is accepted only if {"type": "readOnly"} is complete by itself.
        if (type != "object")
            return lists(member(node, "enum"), value);
        return listsOnly(member(node, "required"), "type") && lists(member(property(node, "type"), "enum"), value);
    }

    // Schemas can be made so that looking through them would never end.
    bool spend(std::size_t steps) const
    {
        // Taking the smaller number keeps the unsigned count from wrapping: with 10 steps left,
        // spending 12 leaves 0. From then on each call says no, so a schema that uses up its
        // budget is refused.
        steps_ -= std::min(steps, steps_);
        return steps_ != 0;
    }

    const json::Value& root_;
    // Mutable because the questions are const but still cost steps. Each file gets a Schema of its
    // own, and with it a full budget.
    mutable std::size_t steps_ = mostSteps;
};

bool isServerRequestSound(const Schema& schema, std::string_view method)
{
    // These three ids are demanded of each server request, whatever its method; only two methods
    // have further demands.
    const Node parameters = schema.parameters(method);
    if (!schema.requiresTexts(parameters, {"threadId", "turnId", "itemId"}))
        return false;
    if (method == "item/tool/requestUserInput") {
        const Node questions = schema.property(parameters, "questions");
        return lists(member(schema.resolve(parameters), "required"), "questions") &&
               schema.accepts(questions, "array") &&
               schema.requiresTexts(member(questions, "items"), {"id", "header", "question"});
    }
    // These have to be possible with the given types, but need not be required.
    if (method == "item/commandExecution/requestApproval")
        return schema.accepts(schema.property(parameters, "command"), "string") &&
               schema.accepts(schema.property(parameters, "cwd"), "string") &&
               schema.accepts(schema.property(parameters, "networkApprovalContext"), "object");
    return true;
}

// How freely Codex may act is chosen with these, so a value that it no longer knows could mean anything.
struct Policy {
    std::string_view name;
    std::string_view type;
    std::span<const std::string_view> values;
};
constexpr std::string_view approvals[] = {"untrusted", "on-request", "never"};
constexpr std::string_view reviewers[] = {"user", "auto_review"};
constexpr std::string_view sandboxes[] = {"read-only", "workspace-write", "danger-full-access"};
constexpr std::string_view sandboxPolicies[] = {"readOnly", "workspaceWrite", "dangerFullAccess"};
// Threads take the sandbox as a text such as "read-only", while turns take an object whose type is
// "readOnly". Hence the two tables and two spellings.
constexpr Policy threadPolicies[] = {{"approvalPolicy", "string", approvals},
                                     {"approvalsReviewer", "string", reviewers},
                                     {"sandbox", "string", sandboxes}};
constexpr Policy turnPolicies[] = {{"approvalPolicy", "string", approvals},
                                   {"approvalsReviewer", "string", reviewers},
                                   {"sandboxPolicy", "object", sandboxPolicies}};

bool areClientRequestsSound(const Schema& schema)
{
    // Each listed value must be accepted, not just one of them. With no policies, it is enough
    // that the method exists and its parameters are an object.
    const auto takes = [&](std::string_view method, std::span<const Policy> policies) {
        const Node parameters = schema.parameters(method);
        return schema.accepts(parameters, "object") && std::ranges::all_of(policies, [&](const Policy& policy) {
            return std::ranges::all_of(policy.values, [&](std::string_view value) {
                return schema.accepts(schema.property(parameters, policy.name), policy.type, value);
            });
        });
    };
    return takes("initialize", {}) && takes("thread/start", threadPolicies) && takes("thread/resume", threadPolicies) &&
           takes("turn/start", turnPolicies) && takes("turn/steer", {}) && takes("turn/interrupt", {});
}

// Answers by question, each a list of texts.
bool areUserAnswersSound(const Schema& schema)
{
    // The shape looked for is {"answers": {question: {"answers": [text, ...]}}}. The questions are
    // free names, so the inner type stands under `additionalProperties`.
    const Node answers = schema.onlyRequired(schema.root(), "answers");
    const Node texts = schema.onlyRequired(member(answers, "additionalProperties"), "answers");
    return schema.accepts(answers, "object") && schema.accepts(texts, "array") &&
           schema.accepts(member(texts, "items"), "string");
}

bool areDecisionsSound(const Schema& schema, const json::Value& decisions)
{
    // The answer must need nothing but a decision, and each name that the declaration lists must
    // be one that it can take.
    const Node decision = schema.onlyRequired(schema.root(), "decision");
    return std::ranges::all_of(decisions.elements(), [&](const json::Value& each) {
        return schema.accepts(decision, "string", each.string());
    });
}

bool isSound(std::string_view file, const Schema& schema, const json::Value& names)
{
    if (file == serverRequests)
        return std::ranges::all_of(names.elements(), [&](const json::Value& method) {
            return isServerRequestSound(schema, *method.string());
        });
    if (file == clientRequests)
        return areClientRequestsSound(schema);
    // A file with none of the three names is taken for an answer that carries a decision, so a new
    // kind of file in the declaration needs a branch of its own here.
    return file == userAnswers ? areUserAnswersSound(schema) : areDecisionsSound(schema, names);
}

// Anywhere, as a text or as a member's name.
bool mentions(const json::Value& value, std::string_view name)
{
    // Compares whole texts, not parts of them, and follows no references. A hit says nothing about
    // where the name stands, which is why isSound comes after it.
    return value.string() == name || std::ranges::any_of(value.elements(), [&](const json::Value& each) {
        return mentions(each, name);
    }) || std::ranges::any_of(value.members(), [&](const json::Member& each) {
        return each.name == name || mentions(each.value, name);
    });
}

Result<std::string> readFile(int folder, std::string_view name)
{
    // O_NONBLOCK keeps the opening of a pipe from waiting for a writer. The type is then asked of
    // the open descriptor, so it belongs to the very file that is read.
    const FileDescriptor file = openEntry(folder, std::string(name), O_RDONLY | O_NONBLOCK);
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return Error::FileNotFound;
    // Checked before the buffer is made, so a huge file costs no memory.
    if (status.st_size > largestFile)
        return Error::ValueTooLong;
    std::string text(static_cast<std::size_t>(status.st_size), '\0');
    // Cut to what was really read, in case the file has become shorter since its size was taken.
    text.resize(TRY(readUpTo(file.get(), {reinterpret_cast<Byte*>(text.data()), text.size()})));
    return text;
}

} // namespace

Outcome checkCodexSchema(const std::string& path)
{
    // The files are opened relative to this descriptor, so all of them come from the same folder
    // even if the path is changed meanwhile.
    const FileDescriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        return Error::FileNotFound;
    for (const json::Member& file : programDeclaration(ProviderKind::Codex)->schemaRequirements.members()) {
        const std::string text = TRY(readFile(folder.get(), file.name));
        // Made anew for each file, so the values of one are gone before the next is parsed.
        Arena arena;
        const json::Value root = TRY(json::parse(text, arena));
        const bool complete = std::ranges::all_of(file.value.elements(), [&](const json::Value& name) {
            return mentions(root, *name.string());
        });
        // The cheap search for names decides first; the structure is looked at only if none is
        // missing. The first file that fails ends the check.
        if (!complete || !isSound(file.name, Schema(root), file.value))
            return Error::ProviderConformanceFailed;
    }
    return {};
}

} // namespace korvo::host
