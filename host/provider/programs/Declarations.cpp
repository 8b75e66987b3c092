/*
 * Keeps one JSON text for each kind of agent program and picks it by kind. The texts are string
 * literals, so the views handed out stay valid for the whole run and nothing is copied. Nothing
 * here parses them: a misplaced comma still builds and shows only when the text is read. Their
 * members differ by program, so a reader can't expect the same set in each. Explanations have to
 * stand outside the raw strings, because JSON has no comments and anything inside becomes part of
 * the text.
 */
#include "host/provider/programs/Declarations.h"

namespace korvo::host {
namespace {

// What was reviewed, and against which public sources. Stored verdicts hold for exactly these bytes: any change, even
// of a blank, has every program checked anew.
constexpr std::string_view claude = R"json({
  "version": 1,
  "profile": "claude-code-stream-json",
  "cli_version": "2.1.303",
  "newer_versions": "same_minor",
  "linux_credential_vault_versions": ["2.1.290", "2.1.293", "2.1.296", "2.1.303"],
  "launch_arguments": [
    "--print",
    "--input-format",
    "stream-json",
    "--output-format",
    "stream-json",
    "--verbose",
    "--permission-mode",
    "manual",
    "--permission-prompts",
    "host",
    "--permission-prompt-tool",
    "stdio",
    "--include-partial-messages"
  ],
  "required_help_options": [
    "--print",
    "--input-format",
    "--output-format",
    "--verbose",
    "--permission-mode",
    "--permission-prompts",
    "--resume",
    "--include-partial-messages",
    "--add-dir",
    "--append-system-prompt",
    "--system-prompt-snapshot",
    "--model",
    "--effort",
    "--plugin-dir",
    "--mcp-config"
  ],
  "required_choices": {
    "--input-format": "stream-json",
    "--output-format": "stream-json",
    "--permission-mode": "manual",
    "--permission-prompts": "host"
  },
  "permission_mode_choices": ["manual", "plan", "dontAsk", "acceptEdits", "auto", "bypassPermissions"],
  "sdk_repository": "anthropics/claude-agent-sdk-python",
  "sdk_commit": "7bb2753754c9725bccc972a5530ae8d572921658",
  "sdk_sources": [
    {"path": "src/claude_agent_sdk/types.py"},
    {"path": "src/claude_agent_sdk/_internal/message_parser.py"},
    {"path": "src/claude_agent_sdk/_internal/transport/subprocess_cli.py"},
    {"path": "src/claude_agent_sdk/_internal/query.py"}
  ],
  "proof": "Public SDK 0.3.303 get_usage contract, default metadata read with synthetic fixtures. Earlier 2.1.290/293/296 compatibility evidence remains version-specific. Managed live sign-in, usage reads, cross-account resume and concurrent refresh remain unqualified.",
  "stream_repository": "anthropics/anthropic-sdk-python",
  "stream_commit": "18f25547f20cf5f01da69ac611e700e3bc9ebf21",
  "stream_sources": [
    {"path": "src/anthropic/types/citations_delta.py"},
    {"path": "src/anthropic/types/input_json_delta.py"},
    {"path": "src/anthropic/types/raw_content_block_delta.py"},
    {"path": "src/anthropic/types/raw_content_block_delta_event.py"},
    {"path": "src/anthropic/types/raw_content_block_start_event.py"},
    {"path": "src/anthropic/types/raw_content_block_stop_event.py"},
    {"path": "src/anthropic/types/raw_message_delta_event.py"},
    {"path": "src/anthropic/types/raw_message_start_event.py"},
    {"path": "src/anthropic/types/raw_message_stop_event.py"},
    {"path": "src/anthropic/types/signature_delta.py"},
    {"path": "src/anthropic/types/text_delta.py"},
    {"path": "src/anthropic/types/thinking_delta.py"}
  ],
  "compatible_cli_versions": ["2.1.290", "2.1.293", "2.1.296", "2.1.303"],
  "usage_contract": {
    "version": "0.3.303"
  }
}
)json";

// The Codex probe appends the output folder to `schema_command`, so `--out` must remain its last
// word. The probe hands `checkCodexSchema` nothing but that folder, so a change to
// `schema_requirements` calls for a look at that check and its test, too. The sandbox modes are
// listed in two spellings because the protocol has both: "read-only" belongs to `sandbox` when a
// thread starts or resumes, "readOnly" to the `type` within `sandboxPolicy` when a turn starts.
// Unlike Claude's text, this one says "same_major" for newer versions, and its version names carry
// the "rust-v" prefix throughout, in `cli_version` as in the compatible ones.
constexpr std::string_view codex = R"json({
  "version": 1,
  "profile": "codex-app-server-stdio",
  "cli_version": "rust-v0.165.0",
  "newer_versions": "same_major",
  "schema_command": ["app-server", "generate-json-schema", "--out"],
  "schema_requirements": {
    "ServerRequest.json": [
      "item/commandExecution/requestApproval",
      "item/fileChange/requestApproval",
      "item/tool/requestUserInput"
    ],
    "CommandExecutionRequestApprovalResponse.json": ["accept", "decline"],
    "FileChangeRequestApprovalResponse.json": ["accept", "decline"],
    "ToolRequestUserInputResponse.json": ["answers"],
    "ClientRequest.json": [
      "initialize",
      "thread/start",
      "thread/resume",
      "turn/start",
      "turn/steer",
      "turn/interrupt",
      "approvalPolicy",
      "sandbox",
      "sandboxPolicy",
      "approvalsReviewer",
      "developerInstructions",
      "untrusted",
      "on-request",
      "never",
      "read-only",
      "workspace-write",
      "danger-full-access",
      "readOnly",
      "workspaceWrite",
      "dangerFullAccess",
      "user",
      "auto_review"
    ]
  },
  "launch_arguments": ["app-server"],
  "help_command": ["app-server"],
  "required_help_options": ["--config"],
  "required_choices": {},
  "sdk_repository": "openai/codex",
  "sdk_commit": "360319d8dee62d87e2d59fc0c21805d79519cfed",
  "sdk_sources": [
    {"path": "codex-rs/app-server-protocol/src/rpc.rs"},
    {"path": "codex-rs/app-server-protocol/src/protocol/common.rs"},
    {
      "path": "codex-rs/app-server-protocol/schema/json/codex_app_server_protocol.v2.schemas.json"
    },
    {"path": "codex-rs/app-server-protocol/src/protocol/v2/item.rs"},
    {"path": "codex-rs/core/src/tools/handlers/request_user_input_async.rs"},
    {"path": "codex-rs/protocol/src/items.rs"},
    {"path": "codex-rs/app-server/src/request_processors/turn_processor.rs"},
    {"path": "codex-rs/app-server/src/error_code.rs"},
    {"path": "codex-rs/login/src/auth/storage.rs"},
    {"path": "codex-rs/keyring-store/src/lib.rs"},
    {"path": "codex-rs/core/src/config/auth_keyring.rs"}
  ],
  "proof": "Public-source contract qualification through 0.165.0 with isolated native account/read and account/rateLimits/read acceptance; synthetic runtime fixtures. Browser OAuth persists in its selected CODEX_HOME. Cross-account live continuation remains unqualified.",
  "compatible_cli_versions": ["rust-v0.160.1", "rust-v0.162.1", "rust-v0.163.0", "rust-v0.164.0", "rust-v0.165.0"]
}
)json";

constexpr std::string_view openCode = R"json({
  "version": 1,
  "profile": "opencode-http-sse",
  "cli_version": "v1.18.34",
  "launch_arguments": ["serve", "--hostname", "127.0.0.1", "--port", "0"],
  "help_command": ["serve"],
  "required_help_options": ["--hostname", "--port"],
  "required_choices": {},
  "sdk_repository": "anomalyco/opencode",
  "sdk_commit": "aec0b9a6d8898f68f923aaf08b7306d931fd9d76",
  "sdk_sources": [
    {"path": "packages/opencode/src/cli/cmd/serve.ts"},
    {"path": "packages/opencode/src/server/server.ts"},
    {"path": "packages/opencode/src/server/routes/instance/httpapi/groups/session.ts"},
    {"path": "packages/opencode/src/server/routes/instance/httpapi/handlers/event.ts"},
    {"path": "packages/schema/src/v1/session.ts"},
    {"path": "packages/sdk/openapi.json"},
    {"path": "packages/opencode/src/server/auth.ts"},
    {"path": "packages/schema/src/v1/question.ts"},
    {"path": "packages/opencode/src/question/index.ts"},
    {"path": "packages/opencode/src/server/routes/instance/httpapi/groups/question.ts"},
    {"path": "packages/opencode/src/server/routes/instance/httpapi/handlers/question.ts"},
    {"path": "packages/opencode/src/server/routes/instance/httpapi/handlers/config.ts"},
    {"path": "packages/opencode/src/event-v2-bridge.ts"},
    {"path": "packages/opencode/src/session/session.ts"}
  ],
  "proof": "Synthetic conformance against the pinned server sources only; no live OpenCode binary has been launched by Korvo. `--port 0` upstream prefers 4096 before a free port, so the host always parses the printed listening line."
}
)json";

// One text serves many agents, so it pins the protocol instead of a program's version:
// `protocol_version` is the protocol's, while `version` stands in every reviewed declaration
// beside it. The keys under `agents` are names of their own and needn't match the executable:
// "opencode-acp" starts `opencode` with the argument "acp", and "muse" starts `muse-acp` with
// none. Each entry has the same four members, so a new agent needs all of them, with an empty list
// where there are no arguments. `load_session` is set for each agent separately and differs among
// them, so it can't be assumed from the protocol. "fake-acp" is a synthetic peer for tests, as its
// source says.
constexpr std::string_view acp = R"json({
  "version": 1,
  "protocol_version": 1,
  "profile": "acp-stdio-v1",
  "schema_repository": "agentclientprotocol/agent-client-protocol",
  "schema_commit": "487ad3eacd30bb19f75f462f815e78d678e393c4",
  "schema_sources": [
    {"path": "schema/v1/schema.json"}
  ],
  "registry_repository": "agentclientprotocol/registry",
  "registry_commit": "34036ca75eeba8a776837850b96be10b66763e86",
  "proof": "Synthetic ACP v1 conformance only. No listed agent has been launched by Korvo; executable names and arguments are copied from the registry or the agent's own documentation at the pinned revisions.",
  "agents": {
    "muse": {
      "executable_name": "muse-acp",
      "arguments": [],
      "load_session": true,
      "source": "BrokkAi/muse-acp 906db139a8f1283863348166a763b4939211711a; the adapter spawns `muse serve` (Meta's Muse Session Protocol, not ACP) itself and advertises loadSession"
    },
    "openclaw": {
      "executable_name": "openclaw",
      "arguments": ["acp"],
      "load_session": true,
      "source": "openclaw/openclaw de2993ac45342a39bbbcdf37663e82cf6a000967 docs/cli/acp.md sha256 63796b5a; loadSession is documented as partial"
    },
    "gemini": {
      "executable_name": "gemini",
      "arguments": ["--acp"],
      "load_session": false,
      "source": "registry gemini/agent.json 0.62.0; --experimental-acp is deprecated upstream"
    },
    "claude-agent-acp": {
      "executable_name": "claude-agent-acp",
      "arguments": [],
      "load_session": false,
      "source": "registry claude-acp/agent.json 0.86.0"
    },
    "codex-acp": {
      "executable_name": "codex-acp",
      "arguments": [],
      "load_session": false,
      "source": "registry codex-acp/agent.json 2.1.1"
    },
    "goose": {
      "executable_name": "goose",
      "arguments": ["acp"],
      "load_session": false,
      "source": "registry goose/agent.json 1.53.0"
    },
    "kimi": {
      "executable_name": "kimi",
      "arguments": ["acp"],
      "load_session": false,
      "source": "registry kimi/agent.json 1.52.0"
    },
    "qwen-code": {
      "executable_name": "qwen-code",
      "arguments": ["--acp", "--experimental-skills"],
      "load_session": false,
      "source": "registry qwen-code/agent.json 0.25.0"
    },
    "agy": {
      "executable_name": "agy",
      "arguments": ["acp"],
      "load_session": true,
      "source": "Antigravity CLI agy 1.5.16 (`agy acp --help`); verified ACP v1 initialize, session/new, session/load, configOptions, modes, and session/request_permission"
    },
    "opencode-acp": {
      "executable_name": "opencode",
      "arguments": ["acp"],
      "load_session": true,
      "source": "OpenCode CLI v2.2.7 (`opencode acp`); verified ACP v1 initialize with loadSession, image, embeddedContext, and steering"
    },
    "fake-acp": {
      "executable_name": "fake_acp.py",
      "arguments": ["serve"],
      "load_session": true,
      "source": "Korvo synthetic ACP peer under Core/test/providers; never a real agent"
    }
  }
}
)json";

// Much shorter than the others: it has no version, no help requirements and no sources, but a
// `qualification_blocker` that gives the reason why this program isn't qualified yet. That
// sentence addresses the user as "you", so it should stay readable for people. The executable and
// its arguments stand at the top level here, not in a table of agents as for ACP.
constexpr std::string_view grok = R"json({
  "executable_name": "grok",
  "arguments": ["agent", "--no-leader", "stdio"],
  "qualification_blocker": "Starting Grok Build requires live qualification to confirm that Korvo can ask you before every tool use."
}
)json";

} // namespace

// The view refers to constant text and may be kept as long as the caller likes. An empty view
// means that the kind has no declaration, so callers must allow for it before they parse.
std::string_view launchDeclaration(ProviderKind kind)
{
    // There is no `default`, so that a compiler with the usual warnings points here when a kind is
    // added without a declaration.
    switch (kind) {
    case ProviderKind::Claude:
        return claude;
    case ProviderKind::Codex:
        return codex;
    case ProviderKind::Opencode:
        return openCode;
    case ProviderKind::Acp:
        // The kind alone doesn't tell which agent is meant. The caller gets the whole table and
        // has to choose an entry under `agents`.
        return acp;
    case ProviderKind::Grok:
        return grok;
    // A terminal runs no agent program, so it leaves the switch for the empty result below.
    case ProviderKind::Terminal:
        break;
    }
    // Also reached by a value outside the enumeration, which therefore counts as a kind without a
    // declaration.
    return {};
}

} // namespace korvo::host
