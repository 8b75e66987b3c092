/*
 * Pins down the exact bytes that the Claude and ACP protocols send, and the errors for what can't
 * be sent. Both tests build a table of results through `protocolOf` or `acp::settingRequest`, and
 * `textOf` turns each result into text, so that lines and errors are compared in the same way. No
 * agent is started. A change in the order of members fails here too, as whole strings are
 * compared.
 */
#include "host/provider/AgentProtocol.h"

#include "host/provider/acp/SessionRequests.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using enum AgentKind;

// Permission, settings and state keep their defaults, so the lines below depend on the
// conversation's id and the project alone.
constexpr AgentAddress conversation{.conversation = "s1", .project = "/p"};

Result<std::string> prompt(AgentKind agent, std::string_view command, std::string_view text, bool composed = false)
{
    return protocolOf(agent).prompt(conversation, {.command = command, .text = text, .composed = composed});
}

Result<std::string> mode(AgentKind agent, std::string_view command, std::string_view mode)
{
    return protocolOf(agent).changePermission(conversation, command, mode);
}

std::string textOf(const Result<std::string>& line)
{
    // An error becomes its name, so a case that fails unexpectedly shows which error it was
    // instead of reading a missing value.
    return line ? *line : std::string(errorName(line.error()));
}

TEST(AgentProtocol, EachAgentIsToldInItsOwnWords)
{
    // One change for each form of request: a select sends its value as a string, a boolean adds a
    // type and sends a bare false, and a mode goes out by another method, `session/set_mode`.
    const ConfigurationChange select{
        .revision = "r", .id = "model", .kind = ConfigurationOptionKind::Select, .value = "fast"};
    const ConfigurationChange boolean{
        .revision = "r", .id = "web", .kind = ConfigurationOptionKind::Boolean, .enabled = false};
    const ConfigurationChange plan{
        .revision = "r", .id = "mode", .kind = ConfigurationOptionKind::Mode, .value = "plan"};
    // The second case has no conversation yet: Claude's line then carries an empty session id,
    // whereas ACP refuses the same in the next test. The mode "manual" goes out as "default".
    const struct {
        Result<std::string> line;
        std::string_view expected;
    } cases[] = {
        {prompt(Claude, "c-7", "say \"hi\"\n"),
         R"({"type":"user","session_id":"s1","uuid":"c-7","origin":{"kind":"human"},"parent_tool_use_id":null,)"
         R"("message":{"role":"user","content":"say \"hi\"\n"}})"},
        {protocolOf(Claude).prompt({}, {.command = "c-7", .text = "hi", .composed = true}),
         R"({"type":"user","session_id":"","uuid":"c-7","isSynthetic":true,"client_composed":true,)"
         R"("parent_tool_use_id":null,"message":{"role":"user","content":"hi"}})"},
        {prompt(Acp, "c-7", "hi"),
         R"({"jsonrpc":"2.0","id":"korvo-prompt-c-7","method":"session/prompt","params":{"sessionId":"s1",)"
         R"("prompt":[{"type":"text","text":"hi"}]}})"},
        {protocolOf(Claude).interrupt(conversation, "c-7"),
         R"({"type":"control_request","request_id":"c-7","request":{"subtype":"interrupt"}})"},
        {protocolOf(Acp).interrupt(conversation, "c-7"),
         R"({"jsonrpc":"2.0","method":"session/cancel","params":{"sessionId":"s1"}})"},
        {mode(Claude, "c-7", "manual"),
         R"({"type":"control_request","request_id":"korvo-permission-c-7",)"
         R"("request":{"subtype":"set_permission_mode","mode":"default"}})"},
        {acp::settingRequest("s1", "c-7", select),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_config_option",)"
         R"("params":{"sessionId":"s1","configId":"model","value":"fast"}})"},
        {acp::settingRequest("s1", "c-7", boolean),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_config_option",)"
         R"("params":{"sessionId":"s1","configId":"web","type":"boolean","value":false}})"},
        {acp::settingRequest("s1", "c-7", plan),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_mode",)"
         R"("params":{"sessionId":"s1","modeId":"plan"}})"},
    };
    // The table leaves out the line feed; adding it here checks that each line ends in exactly
    // one.
    for (const auto& [line, expected] : cases)
        EXPECT_EQ(textOf(line), std::string(expected) + '\n');
}

TEST(AgentProtocol, WhatNoAgentCouldReadIsRefused)
{
    // An identifier may have 256 bytes. Claude gets the command's id bare, so 256 pass and 257
    // fail. ACP puts the 13 bytes of "korvo-prompt-" before it, so 243 pass (243 + 13 = 256) and
    // 244 fail.
    const std::string longest(256, 'c');
    // The prompt of 1'048'576 bytes is already one more than `longestSent`, before any JSON is put
    // around it.
    const struct {
        Result<std::string> line;
        std::string_view error;
    } cases[] = {
        {prompt(Claude, longest + 'c', "hi"), "InvalidIdentifier"},
        {prompt(Acp, longest.substr(0, 244), "hi"), "InvalidIdentifier"}, // with its prefix
        {protocolOf(Acp).prompt({}, {.command = "c", .text = "hi"}), "InvalidIdentifier"},
        {prompt(Claude, "c", ""), "InvalidPrompt"},
        {prompt(Claude, "c", "/clear"), "InvalidPrompt"},
        {prompt(Claude, "c", "/new start"), "InvalidPrompt"},
        {prompt(Acp, "c", "\xff"), "InvalidPrompt"},
        {prompt(Acp, "c", std::string(1'048'576, 'x')), "ResponseTooLarge"},
        {prompt(Terminal, "c", "hi"), "ProviderNotInThisBuild"},
        {mode(Claude, "c", "default"), "UnsupportedPermissionMode"},
        {mode(Acp, "c", "plan"), "UnsupportedPermissionMode"},
        {acp::settingRequest("s", "c", {.revision = "r", .id = "model"}), "InvalidACPConfiguration"},
    };
    // Cut to 40 characters, which is more than any error name in the table, so that a huge line
    // sent by mistake doesn't flood the failure message.
    for (const auto& [line, error] : cases)
        EXPECT_EQ(textOf(line).substr(0, 40), error);
    // The longest ids that fit, to show that the refusals above begin exactly one byte later.
    EXPECT_TRUE(prompt(Claude, longest, "hi"));
    EXPECT_TRUE(prompt(Acp, longest.substr(0, 243), "hi"));
}

} // namespace
} // namespace korvo::host
