/*
 * Follows attached files from their ids to the prompt and into the store. `findMessageFiles` turns
 * ids into files with a path, `composePromptWithAttachments` names these paths to the agent, and
 * `attachMessageAssets` keeps the text and a JSON list of the files under the command's id. That
 * list also decides whether `forgetMessageText` may delete the row.
 */
#include "host/live/input/MessageFiles.h"

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "database/Store.h"
#include "host/request/StoredAsset.h"

namespace korvo::host {
namespace {

constexpr Sql insertMessage = "INSERT INTO message_assets(command,text,descriptors) VALUES(?,?,?)";
// '[]' is what the writer below leaves for a message without files, so rows with files don't
// match. Another way of writing the empty list would break this.
constexpr Sql deleteText = "DELETE FROM message_assets WHERE command=? AND descriptors='[]'";
constexpr Sql keepAsset = "UPDATE assets SET referenced=1 WHERE id=?";

// "/srv/state//" becomes "/srv/state". For "/" nothing is found, npos + 1 wraps to 0 and the
// result is empty, so that the path still begins with a single slash.
std::string_view withoutEndingSlashes(std::string_view folder)
{
    return folder.substr(0, folder.find_last_not_of('/') + 1);
}

} // namespace

Result<std::vector<AttachedFile>> findMessageFiles(Store& store, const HostId& host, const SessionReference& target,
                                                   std::span<const std::string_view> ids, std::string_view stateFolder)
{
    if (ids.size() > core::mostAttachments)
        return Error::AssetLimit;
    std::vector<AttachedFile> files;
    for (const std::string_view id : ids) {
        Arena arena;
        const StoredAsset asset = TRY(readStoredAsset(store, host, target, id, arena));
        // One file that isn't ready refuses the whole message; none is left out silently.
        if (asset.state != AssetState::Ready)
            return asset.state == AssetState::Failed ? Error::AssetImportFailed : Error::AssetImportPending;
        // Strings of its own, which outlast the arena of this round.
        AttachedFile file{.id = std::string(id),
                          .name = std::string(asset.descriptor.name),
                          .mime = std::string(asset.descriptor.mime),
                          .size = asset.descriptor.size};
        TRY(readHex(asset.descriptor.sha256, file.sha256));
        // With the folder "/srv/state/" and the name "a.txt" this gives "/srv/state/assets/", then
        // the session, the id and "a.txt".
        file.path = fmt::format("{}/assets/{}/{}/{}", withoutEndingSlashes(stateFolder), target.session, id, file.name);
        files.push_back(std::move(file));
    }
    return files;
}

std::string composePromptWithAttachments(std::string_view text, std::span<const AttachedFile> files)
{
    std::string prompt(text);
    // An empty line parts the files from the text. Without files the text stays exactly as it was.
    if (!files.empty())
        prompt += "\n\n";
    for (const AttachedFile& file : files)
        fmt::format_to(std::back_inserter(prompt), "Attached files (readable): {} ({}, {} bytes)\n", file.path,
                       file.mime, file.size);
    return prompt;
}

Outcome attachMessageAssets(Store& store, const core::SessionTarget& target, std::string_view command,
                            std::string_view text, std::span<const AttachedFile> files)
{
    if (text.empty() && files.empty())
        return {};
    const std::string host = target.host.text();
    const std::string session = target.session.text();
    const std::string incarnation = target.incarnation.text();
    std::string descriptors;
    json::Writer writer(descriptors);
    // The array is written even without files, as "[]", which `deleteText` looks for.
    writer.beginArray();
    for (const AttachedFile& file : files) {
        const std::string sha256 = hexText(file.sha256);
        writer.value(AssetDescriptor{.target = {host, session, incarnation},
                                     .id = file.id,
                                     .sha256 = sha256,
                                     .size = file.size,
                                     .name = file.name,
                                     .mime = file.mime});
    }
    TRY(writer.endArray().finish());
    TRY(store.execute(insertMessage, command, text, descriptors));
    // Marks the assets as used by a message, after the row that names them.
    for (const AttachedFile& file : files)
        TRY(store.execute(keepAsset, file.id));
    return {};
}

Outcome forgetMessageText(Store& store, std::string_view command)
{
    // The number of rows isn't checked: no row, or one kept for its files, is no error.
    TRY(store.execute(deleteText, command));
    return {};
}

} // namespace korvo::host
