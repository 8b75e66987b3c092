/*
 * Computes the digest by which a repeated command is recognised. The request's canonical text is
 * hashed first; for a message with attachments, the files' descriptors are then read from the
 * store and hashed together with target and text. Such a digest can therefore fail when an
 * attachment can't be read, even if the request itself is well formed.
 */
#include "host/request/CommandDigest.h"

#include "base/Arena.h"
#include "base/Hash.h"
#include "core/protocol/HostRequest.h"
#include "host/request/StoredAsset.h"

namespace korvo::host {
namespace {

Result<core::AssetDigest> digestOfMessage(const HostRequest& request, Store& store, const HostId& host, Arena& arena)
{
    if (!request.target)
        return Error::InvalidTarget;
    if (request.target->host != host.text())
        return Error::WrongHost;
    const auto target = request.target->target();
    if (!target)
        return Error::InvalidAsset;
    // Counted before the first one is looked up, so an overlong list costs no reads.
    if (request.assets->size() > core::mostAttachments)
        return Error::AssetLimit;
    std::vector<core::AssetDescriptor> assets;
    for (const std::string_view id : *request.assets)
        assets.push_back(
            TRY(decodeAsset(TRY(readStoredAsset(store, host, *request.target, id, arena)).descriptor)));
    return core::messageDigest(*target, request.data.value_or(""), assets);
}

} // namespace

Result<CommandDigest> digestOf(const HostRequest& request, Store& store, const HostId& host)
{
    // A request can hold a sign-in code, so nothing of its text is left behind.
    std::array<Byte, 16'384> scratch;
    // Stands before the arena, so it is destroyed after it: the bytes are wiped once nobody uses
    // them, also when a TRY returns early.
    const struct Wiped {
        MutableBytes bytes;
        ~Wiped() { wipe(bytes); }
    } wiped{scratch};
    Arena arena(scratch, std::pmr::new_delete_resource());

    // The grant is blanked in a copy; the caller's request keeps it for the checks and records
    // that need it.
    HostRequest command = request;
    if (command.agentConsent) {
        // By which grant the sender may write can change between two tries.
        command.agentConsent->grant = "";
        command.agentConsent->rule = "";
    }
    const CommandDigest whole = digest<Sha256>(TRY(canonicalText(command, arena)));
    if (request.op != Method::SessionMessage || !request.assets || request.assets->empty())
        return whole;
    const core::AssetDigest message = TRY(digestOfMessage(request, store, host, arena));
    // With a consent, the request's own digest is mixed in, so that what else the consent says
    // still counts. Without one, the message's digest stands alone.
    return request.agentConsent ? digest<Sha256>(whole, message) : message;
}

} // namespace korvo::host
