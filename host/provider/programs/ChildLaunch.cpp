/*
 * Works out how a child agent may be launched, given how its parent runs. resolveParentLaunch
 * reads the parent's provider, settings and present permission from the store, and refuses where
 * that permission can't be relied on. boundChildLaunch takes the result and a copy of the child's
 * wishes, and passes them through model, effort and permission in turn: each step fills in what
 * the child left open or refuses what goes too far. The order matters, since the permission step
 * relies on "read-only" having been translated and on the parent's mode having been found known.
 * childRefusalReason turns the errors into text.
 */
#include "host/provider/programs/ChildLaunch.h"

#include "database/Store.h"
#include "host/provider/programs/EffortLevel.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/session/AgentPermission.h"
#include "host/session/SessionLookups.h"

#include <algorithm>

namespace korvo::host {
namespace {

using enum ProviderKind;
using Mode = std::optional<std::string_view>;

constexpr Sql selectProvider = "SELECT provider FROM sessions WHERE id=?";

constexpr std::string_view readOnly = "read-only";
constexpr std::string_view never = "never";
constexpr std::string_view untrusted = "untrusted";
constexpr std::string_view neverReadOnly = "never:read-only";
constexpr std::string_view untrustedReadOnly = "untrusted:read-only";

// A mode of Codex: when it asks, and what it may reach.
struct ApprovalSandbox {
    std::string_view approval;
    std::string_view sandbox;
};

std::optional<ApprovalSandbox> parseApprovalSandbox(std::string_view mode)
{
    // Splits "never:read-only" into "never" and "read-only". A mode without a colon, such as
    // "auto-review", gives nothing even where Codex knows it, so callers must treat nothing as
    // "can't be compared". Both parts are views into `mode`.
    const std::size_t colon = mode.find(':');
    if (colon == std::string_view::npos || !findPermissionMode(Codex, mode))
        return std::nullopt;
    return ApprovalSandbox{mode.substr(0, colon), mode.substr(colon + 1)};
}

// Modes of Claude Code and OpenCode that change nothing by themselves.
bool isWithoutWrites(std::string_view mode)
{
    return mode == "plan" || mode == "dontAsk";
}

Outcome boundModel(const ParentLaunch& parent, bool sameProgram, ProviderSettings& child)
{
    // The parent's model is what switches the limit on: without one, its variant and provider id
    // bind nobody. With one, the child must run the same program and may name only the very same
    // values. A variant that the parent doesn't have is refused too, as a text never equals an
    // empty optional.
    const ProviderSettings& limit = parent.settings;
    if (!limit.model)
        return {};
    const auto fits = [](const Mode& wanted, const Mode& allowed) { return !wanted || wanted == allowed; };
    if (!sameProgram || !fits(child.model, limit.model) || !fits(child.variant, limit.variant) ||
        !fits(child.providerId, limit.providerId))
        return Error::GrantModelLimit;
    // Copied even if the child named nothing, so that it doesn't fall back to a default of its
    // program that differs from the parent's.
    child.model = limit.model;
    child.variant = limit.variant;
    child.providerId = limit.providerId;
    return {};
}

Outcome boundEffort(const ParentLaunch& parent, bool sameProgram, ProviderSettings& child)
{
    const auto& limit = parent.settings.effort;
    if (!limit)
        return {};
    // Levels are compared only within one program. Under "medium", a child may ask for "low" but
    // not "high", and one that asks for nothing gets "medium".
    if (!sameProgram || (child.effort && !isEffortWithin(*child.effort, *limit)))
        return Error::GrantEffortLimit;
    if (!child.effort)
        child.effort = limit;
    return {};
}

// "read-only" means the mode of the child's program that comes nearest.
Outcome resolveReadOnly(const ParentLaunch& parent, ProviderKind kind, Mode& mode)
{
    if (mode != readOnly)
        return {};
    // Must come before the permission is bounded, because the steps after it compare real mode
    // names. A Codex child gets "never:read-only" only if its parent runs in just that mode,
    // otherwise "untrusted:read-only".
    if (kind == Claude || kind == Opencode)
        mode = "plan";
    else if (kind == Codex)
        mode = parent.permission == neverReadOnly ? neverReadOnly : untrustedReadOnly;
    else
        return Error::UnsupportedProviderSettings;
    return {};
}

// Under a parent that can write and asks as its mode says.
Outcome boundByWritingParent(const ParentLaunch& parent, const PermissionMode& limit, ProviderKind kind, Mode& mode)
{
    // Within one kind, a mode that the child names is not compared here; boundChildLaunch still
    // refuses it if it is unknown or needs confirmation. A child that names none inherits a mode
    // of normal risk, but drops to the asking mode under a riskier one: "acceptEdits" gives
    // "manual".
    if (kind == parent.provider) {
        if (!mode && limit.risk == PermissionRisk::Normal)
            mode = limit.id;
        else if (!mode)
            mode = kind == Claude ? "manual" : "ask";
        return {};
    }
    struct Allowed {
        ProviderKind kind;
        std::string_view usual;
        std::string_view other;
    };
    // Modes of different programs have no common order, so a child of another kind may have just
    // these. For Codex both entries are the same, which leaves it a single mode. A kind that isn't
    // listed is refused.
    constexpr Allowed allowed[] = {
        {Claude, "manual", "plan"}, {Opencode, "ask", "plan"}, {Codex, untrustedReadOnly, untrustedReadOnly}};
    const auto found = std::ranges::find(allowed, kind, &Allowed::kind);
    if (found == std::end(allowed))
        return Error::ChildProviderUnbounded;
    if (!mode)
        mode = found->usual;
    if (mode != found->usual && mode != found->other)
        return Error::ChildPermissionWider;
    return {};
}

bool isWithin(std::string_view child, std::string_view parent)
{
    // Both must be Codex modes with a colon; for others this says no, and the caller accepts
    // nothing but the parent's own mode.
    const auto wanted = parseApprovalSandbox(child);
    const auto limit = parseApprovalSandbox(parent);
    if (!wanted || !limit)
        return false;
    // A child that never asks needs a parent that never asks. The reverse holds as well: under
    // "never:workspace-write" even "untrusted:read-only" is refused, and "never:read-only" is the
    // one mode that fits.
    if (child == neverReadOnly)
        return limit->approval == never;
    if (limit->approval == never || (limit->sandbox == readOnly && wanted->sandbox != readOnly))
        return false;
    // The sandbox is compared only against a read-only parent. "untrusted:danger-full-access"
    // under "untrusted:workspace-write" therefore gets through here, and is stopped by the
    // confirmation check in boundChildLaunch.
    return wanted->approval == untrusted || wanted->approval == limit->approval;
}

// Under Codex, or a parent that may change nothing: only its own kind can be held to that.
Outcome boundByStrictParent(const ParentLaunch& parent, const PermissionMode& limit, ProviderKind kind, Mode& mode)
{
    if (kind != parent.provider)
        return Error::ChildProviderUnbounded;
    // A risky mode isn't handed down: "never:workspace-write" becomes "never:read-only", and
    // "auto-review" becomes "untrusted:read-only". A mode of normal risk is inherited as it is.
    if (!mode && kind == Codex && limit.risk != PermissionRisk::Normal)
        mode = limit.id.starts_with("never:") ? neverReadOnly : untrustedReadOnly;
    else if (!mode)
        mode = limit.id;
    else if (*mode != limit.id && !isWithin(*mode, limit.id))
        return Error::ChildPermissionWider;
    return {};
}

Outcome boundPermission(const ParentLaunch& parent, ProviderKind kind, bool pinnedProgram, Mode& mode)
{
    // checkParentPermissionKnown has run before this, so a parent without a mode can only be a
    // Terminal, which sets no bound.
    if (!parent.permission)
        return {};
    if (!pinnedProgram)
        return permissionModes(kind).empty() ? Error::ChildProviderUnbounded : Error::ChildProgramUnpinned;
    // The pointer can't be null here, again because checkParentPermissionKnown found this mode.
    // Keep that call ahead of this one.
    const PermissionMode& limit = *findPermissionMode(parent.provider, *parent.permission);
    if (parent.provider == Codex || isWithoutWrites(limit.id))
        return boundByStrictParent(parent, limit, kind, mode);
    return boundByWritingParent(parent, limit, kind, mode);
}

} // namespace

Result<ParentLaunch> resolveParentLaunch(Store& store, const SessionId& parent, Arena& arena)
{
    const std::string id = parent.text();
    auto row = TRY(store.prepare(selectProvider, id));
    if (!TRY(row.step()))
        return Error::AgentEnded;
    const auto provider = valueNamed<ProviderKind>(row.columnText(0));
    if (!provider)
        return Error::CorruptStorage;
    ParentLaunch launch{.provider = *provider,
                        .settings = TRY(readSessionSettings(store, parent, arena)).value_or(ProviderSettings()),
                        .permission = {}};
    const auto permission = TRY(readAgentPermission(store, parent, arena));
    // Without a record of its own, the permission is the one in the session's settings, which may
    // be empty as well.
    if (!permission) {
        launch.permission = launch.settings.permission;
        return launch;
    }
    // Codex takes the modes that nobody chose for it from its own files, which can say anything.
    const bool isInherited =
        permission->mode ? permission->inherited.value_or(false) : !launch.settings.permission.has_value();
    if (*provider == Codex && isInherited)
        return Error::ParentPermissionInherited;
    // Other programs may go on with a mode that they reported themselves, and the flag tells the
    // caller so. Codex may not.
    launch.isReported = permission->phase == PermissionPhase::Reported;
    if (*provider == Codex && launch.isReported)
        return Error::ParentPermissionReported;
    // While a change is under way or its outcome is unknown, the stored mode may not be the one in
    // force, so no child is measured by it.
    if (permission->isSwitching() || permission->phase == PermissionPhase::Uncertain)
        return Error::ParentPermissionUnsettled;
    launch.permission = permission->mode;
    return launch;
}

Outcome checkWorkspaceWrite(const ParentLaunch& parent)
{
    if (parent.provider == Terminal)
        return {};
    if (!parent.permission)
        return Error::ParentPermissionUnknown;
    if (parent.provider == Codex) {
        // "auto-review" has no sandbox part to look at, so it counts as unknown here although it
        // can bound a child's mode.
        const auto mode = parseApprovalSandbox(*parent.permission);
        if (!mode)
            return Error::ParentPermissionUnknown;
        return mode->sandbox == readOnly ? Outcome(Error::WorkspaceWriteRequired) : Outcome();
    }
    const bool canWrite = (parent.provider == Claude || parent.provider == Opencode) &&
                          !isWithoutWrites(*parent.permission);
    return canWrite ? Outcome() : Outcome(Error::WorkspaceWriteRequired);
}

Outcome checkParentPermissionKnown(const ParentLaunch& parent)
{
    const bool known = parent.permission ? findPermissionMode(parent.provider, *parent.permission) != nullptr
                                         : parent.provider == Terminal;
    return known ? Outcome() : Outcome(Error::ParentPermissionUnknown);
}

Result<ProviderSettings> boundChildLaunch(const ParentLaunch& parent, ProviderKind kind,
                                          const ProviderSettings& wanted, bool pinnedProgram)
{
    ProviderSettings child = wanted;
    const bool sameProgram = pinnedProgram && kind == parent.provider;
    TRY(boundModel(parent, sameProgram, child));
    TRY(boundEffort(parent, sameProgram, child));
    TRY(resolveReadOnly(parent, kind, child.permission));
    TRY(checkParentPermissionKnown(parent));
    TRY(boundPermission(parent, kind, pinnedProgram, child.permission));

    // Still empty only under a parent without a mode, a Terminal. Codex is given one explicitly,
    // as it would otherwise take it from its own files, and could then have no children itself:
    // resolveParentLaunch refuses an inherited mode.
    if (!child.permission && kind == Codex)
        child.permission = "untrusted:workspace-write";
    if (!child.permission)
        return child;
    const PermissionMode* const mode = findPermissionMode(kind, *child.permission);
    if (!mode)
        return Error::UnsupportedProviderSettings;
    // Comes last and applies under each parent, a Terminal too. It also catches the modes that the
    // steps above let through without comparing them.
    if (mode->confirmation)
        return Error::ChildPermissionUnconfirmed;
    return child;
}

std::string_view childRefusalReason(Error error)
{
    struct Reason {
        Error error;
        std::string_view text;
    };
    constexpr Reason reasons[] = {
        {Error::ParentPermissionInherited,
         "the owner must set an explicit permission mode on the parent session before it can start a child"},
        {Error::ParentPermissionReported, "parent runs a permission mode Korvo did not set"},
        {Error::ParentPermissionUnsettled, "parent permission change not settled"},
        {Error::GrantPermissionLimit, "parent permission ceiling"},
        {Error::ParentPermissionUnknown, "parent permission mode unknown"},
        {Error::WorkspaceWriteRequired, "isolated workspace needs a parent that may write"},
        {Error::GrantModelLimit, "parent model ceiling"},
        {Error::GrantEffortLimit, "parent effort ceiling"},
        {Error::ChildProviderUnbounded, "parent mode cannot bound that kind of child"},
        {Error::ChildProgramUnpinned, "child program not pinned by the host"},
        {Error::ChildPermissionWider, "child permission wider than the parent's"},
        {Error::ChildPermissionUnconfirmed, "child permission mode needs the person's confirmation"},
        {Error::AgentDepthLimit, "tree depth limit"},
        {Error::AgentChildLimit, "concurrent child limit"},
    };
    // The texts are literals, so the view that is returned outlives the local table.
    const auto found = std::ranges::find(reasons, error, &Reason::error);
    return found == std::end(reasons) ? std::string_view() : found->text;
}

} // namespace korvo::host
