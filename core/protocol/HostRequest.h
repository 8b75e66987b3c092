#pragma once

#include "core/protocol/AccountMembers.h"
#include "core/protocol/ClientMembers.h"
#include "core/protocol/Method.h"
#include "core/protocol/ModelRouting.h"
#include "core/protocol/PreviewWebRequest.h"
#include "core/protocol/PushRegistrationRequest.h"
#include "core/protocol/RepositoryShipRequest.h"
#include "core/protocol/SessionMembers.h"
#include "core/protocol/TransferMembers.h"

#include <type_traits>

namespace korvo {
class Arena;
}

namespace korvo::protocol {

using OptionalText = std::optional<std::string_view>;
using TextList = std::span<const std::string_view>;

// Everything that can be asked of the host, whatever the method: each method uses a few of the members and says what it
// misses. The texts and lists lie in the request's own text or in its arena, so the record lives as long as its Call.
//
// Members stand in the order in which they are written, which digests of requests depend on. Their wire names are in
// core/protocol/HostRequestMembers.h, which only the code that reads, writes and describes requests includes.
struct HostRequest {
    std::string_view id;
    Method op = Method::Hello;
    std::optional<Compatibility> compatibility;
    bool binarySync = false;
    OptionalText method;

    // Sessions, and on which computer
    OptionalText fleetHost;
    std::optional<SessionReference> fleetOrigin;
    OptionalText commandId;
    std::optional<SessionReference> target;
    OptionalText session;

    // An agent's home
    OptionalText roleName;
    OptionalText description;
    OptionalText instructions;
    OptionalText memory;
    OptionalText appendMemory;

    // Starting, resuming and telling a session
    std::optional<bool> autoFailoverQueued;
    std::optional<AccountAction> accountAction;
    std::optional<bool> carryContext;
    std::optional<SessionReference> resumeFrom;
    OptionalText executable;
    std::optional<TextList> arguments;
    OptionalText project;
    OptionalText data;

    // Attachments and files
    std::optional<AssetDescriptor> asset;
    OptionalText assetId;
    std::optional<TextList> assets;
    std::optional<std::uint64_t> offset;
    std::optional<std::uint64_t> length;
    OptionalText source;
    OptionalText path;
    OptionalText revision;
    OptionalText name;

    // Devices, contacts, gateway
    OptionalText device;
    OptionalText inviteId;
    OptionalText link;
    OptionalText exchange;
    OptionalText contact;
    std::optional<std::uint8_t> trustLevel;
    std::optional<std::uint16_t> gatewayDays;
    OptionalText gatewayAddress;
    OptionalText gatewayItem;
    std::optional<GatewayDecision> gatewayDecision;
    std::optional<SessionPermission> permission;
    std::optional<std::uint8_t> relayVersion;
    std::optional<TrustGenerationReference> trustGeneration;
    std::optional<RelayRetirement> relayRetirement;
    std::uint32_t expiresInSeconds = 600;
    std::optional<std::int64_t> expiresAt;

    // Agents and their accounts
    std::optional<std::span<const QuestionAnswer>> answers;
    RequestedProvider provider;
    std::optional<ProviderKind> resumeProvider;
    bool resumeApproved = false;
    std::optional<bool> practice;
    std::optional<ProviderSettings> settings;
    std::optional<ConfigurationChange> configuration;
    std::optional<TokenQuery> tokenQuery;
    OptionalText accountId;
    OptionalText adoptFrom;
    OptionalText loginAttempt;
    OptionalText accountPool;
    std::optional<std::uint64_t> accountRevision;
    bool accountAmbient = false;
    std::optional<AccountConfigurationUpdate> accountConfiguration;
    OptionalText configurationCommand;

    // Decisions, and following what happens
    std::optional<bool> forSession;
    std::optional<bool> vetoOnly;
    OptionalText providerRequestId;
    std::optional<std::uint64_t> attentionId;
    std::optional<std::uint64_t> since;
    std::optional<std::uint64_t> overviewRevision;
    std::optional<std::uint32_t> aliveEveryMilliseconds;
    bool bootstrap = false;
    std::optional<std::uint32_t> epoch;
    std::optional<WatchPriority> watchPriority;
    bool binary = false;
    std::uint64_t after = 0;

    // Workspaces and what is read of them
    std::optional<WorkspaceMode> workspace;
    OptionalText base;
    std::optional<bool> discard;
    bool stateLog = false;
    std::optional<ReadView> view;
    std::optional<std::int64_t> before;
    std::optional<std::uint16_t> limit;
    std::uint32_t waitMilliseconds = 0;

    // Terminals
    OptionalText geometryId;
    std::uint16_t columns = 80;
    std::uint16_t rows = 24;

    std::optional<ModelRoutingRequest> routing;

    // Previews and tunnels
    std::optional<std::uint32_t> tunnel;
    OptionalText previewId;
    OptionalText browserKey;
    std::optional<PreviewWebRequest> http;
    std::optional<std::uint16_t> port;
    bool ipv6 = false;
    OptionalText dataBase64;

    // Drafts, pushes, repositories
    OptionalText transferId;
    std::optional<DraftTransferRequest> draftTransfer;
    std::optional<PushRegistrationRequest> push;
    std::optional<SurfaceKind> surface;
    OptionalText shown;
    std::optional<bool> paused;
    std::optional<bool> deviceCode;
    std::optional<WorktreeRequest> worktree;
    std::optional<DeviceKind> deviceKind;
    std::optional<RepositoryShipRequest> ship;
    OptionalText fetchId;
    bool pick = false;
    bool probe = false;
    OptionalText confirm;
    OptionalText mode;
    OptionalText challenge;
    std::optional<PresenceReport> presence;
    std::optional<AlertSettings> notificationSettings;
    std::optional<DeliveryTiming> deliver;
    OptionalText queued;
    bool startDefaults = false;

    // Between agents
    OptionalText agentToken;
    OptionalText a2aVerb;
    std::optional<std::int64_t> a2aBefore;
    OptionalText a2aTarget;
    OptionalText taskId;
    OptionalText contextId;
    OptionalText messageId;
    OptionalText a2aState;
    OptionalText a2aArtifact;
    bool outlive = false;
    bool look = false;
    std::optional<bool> includeUsage;
    std::optional<bool> includeStanding;
    std::optional<bool> includeWhere;
    std::optional<AgentConsent> agentConsent;
    std::optional<AgentParentLink> agentParent;

    // The owner's word
    OptionalText ownerConfirmation;
    OptionalText confirmationId;
    OptionalText appKey;
    OptionalText appSignature;
};
static_assert(std::is_trivially_destructible_v<HostRequest>, "it lies in an arena, which destroys nothing");

// The request as JSON. The writer's options decide whether absent members are left out, as in the text that stands for
// a command, or written as null.
void writeJson(json::Writer& writer, const HostRequest& request);

// The text that stands for what was asked, however it was spelled: every member in its place, the request's own `id`
// empty. Equal commands have equal texts, also when they are sent again under another `id`. `ResponseTooLarge` when it
// has more bytes than a reply may have.
Result<std::string_view> canonicalText(const HostRequest& request, Arena& arena);

} // namespace korvo::protocol
