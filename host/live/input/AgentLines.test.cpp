/*
 * Holds the encoders to two tables, one of lines that must come out byte for byte and one of calls
 * that must be refused by name. Both kinds of outcome go through `textOf`, so each table needs
 * only one loop that compares strings. As whole lines are compared, the order of the JSON keys is
 * fixed here too.
 */
#include "host/live/input/AgentLines.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

constexpr AgentAddress claude{AgentKind::Claude, "c1"};
constexpr AgentAddress acp{AgentKind::Acp, "s1"};

// Gives the line, or the name of the error in its place, so that a call that fails unexpectedly
// shows its reason in the test's output and no empty result is read.
std::string textOf(const Result<std::string>& line)
{
    return line ? *line : std::string(errorName(line.error()));
}

TEST(AgentLines, EachAgentIsToldInItsOwnWords)
{
    // The three kinds take different ways: a Select sends its value alone, a Boolean adds a type
    // and sends `enabled`, and a Mode becomes a call of another method.
    const ConfigurationChange select{
        .revision = "r", .id = "model", .kind = ConfigurationOptionKind::Select, .value = "fast"};
    const ConfigurationChange boolean{
        .revision = "r", .id = "web", .kind = ConfigurationOptionKind::Boolean, .enabled = false};
    // The id "mode" appears nowhere in the expected line: `session/set_mode` takes only the value,
    // as `modeId`.
    const ConfigurationChange mode{
        .revision = "r", .id = "mode", .kind = ConfigurationOptionKind::Mode, .value = "plan"};
    // The command's id comes back in different places: Claude gets it bare as `uuid` or
    // `request_id`, ACP behind a prefix. The ACP interrupt is a JSON-RPC notification, which has
    // no id and gets no answer. The mode "manual" goes out under Claude's own word, "default".
    const struct {
        Result<std::string> line;
        std::string_view expected;
    } cases[] = {
        {encodeProviderPrompt(claude, "c-7", "say \"hi\"\n"),
         R"({"type":"user","session_id":"c1","uuid":"c-7","origin":{"kind":"human"},"parent_tool_use_id":null,)"
         R"("message":{"role":"user","content":"say \"hi\"\n"}})"},
        {encodeClaudeUserMessage("", "c-7", "hi", true),
         R"({"type":"user","session_id":"","uuid":"c-7","isSynthetic":true,"client_composed":true,)"
         R"("parent_tool_use_id":null,"message":{"role":"user","content":"hi"}})"},
        {encodeProviderPrompt(acp, "c-7", "hi"),
         R"({"jsonrpc":"2.0","id":"korvo-prompt-c-7","method":"session/prompt","params":{"sessionId":"s1",)"
         R"("prompt":[{"type":"text","text":"hi"}]}})"},
        {encodeProviderInterrupt(claude, "c-7"),
         R"({"type":"control_request","request_id":"c-7","request":{"subtype":"interrupt"}})"},
        {encodeProviderInterrupt(acp, "c-7"),
         R"({"jsonrpc":"2.0","method":"session/cancel","params":{"sessionId":"s1"}})"},
        {encodeProviderPermissionChange(claude, "c-7", "manual"),
         R"({"type":"control_request","request_id":"korvo-permission-c-7",)"
         R"("request":{"subtype":"set_permission_mode","mode":"default"}})"},
        {buildAcpConfigurationCall("s1", "c-7", select),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_config_option",)"
         R"("params":{"sessionId":"s1","configId":"model","value":"fast"}})"},
        {buildAcpConfigurationCall("s1", "c-7", boolean),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_config_option",)"
         R"("params":{"sessionId":"s1","configId":"web","type":"boolean","value":false}})"},
        {buildAcpConfigurationCall("s1", "c-7", mode),
         R"({"jsonrpc":"2.0","id":"korvo-config-c-7","method":"session/set_mode",)"
         R"("params":{"sessionId":"s1","modeId":"plan"}})"},
    };
    // The table leaves out the line feed. It is added here, so a line that lacks it fails.
    for (const auto& [line, expected] : cases)
        EXPECT_EQ(textOf(line), std::string(expected) + '\n');
}

TEST(AgentLines, WhatNoAgentCouldReadIsRefused)
{
    // An id may have 256 characters as the agent sees it. For Claude the command goes bare, so 256
    // pass and one more fails.
    const std::string longest(256, 'c');
    // "default" is refused although it is the word that Claude gets to hear: a caller has to say
    // "manual".
    const struct {
        Result<std::string> line;
        std::string_view error;
    } cases[] = {
        {encodeProviderPrompt(claude, longest + 'c', "hi"), "InvalidIdentifier"},
        {encodeProviderPrompt(acp, longest.substr(0, 244), "hi"), "InvalidIdentifier"}, // with its prefix
        {encodeProviderPrompt({AgentKind::Acp, ""}, "c", "hi"), "InvalidIdentifier"},
        {encodeProviderPrompt(claude, "c", ""), "InvalidPrompt"},
        {encodeProviderPrompt(claude, "c", "/clear"), "InvalidPrompt"},
        {encodeProviderPrompt(claude, "c", "/new start"), "InvalidPrompt"},
        {encodeProviderPrompt(acp, "c", "\xff"), "InvalidPrompt"},
        {encodeProviderPrompt(acp, "c", std::string(1'048'576, 'x')), "ResponseTooLarge"},
        {encodeProviderPrompt({AgentKind::Codex, "t"}, "c", "hi"), "ProviderNotInThisBuild"},
        {encodeProviderPermissionChange(claude, "c", "default"), "UnsupportedPermissionMode"},
        {encodeProviderPermissionChange(acp, "c", "plan"), "UnsupportedPermissionMode"},
        {buildAcpConfigurationCall("s", "c", {.revision = "r", .id = "model"}), "InvalidACPConfiguration"},
    };
    // A call that should be refused for its length but passes would print more than a million
    // characters. The cut keeps such output short, and each name in the table is shorter than 40.
    for (const auto& [line, error] : cases)
        EXPECT_EQ(textOf(line).substr(0, 40), error);
    EXPECT_TRUE(encodeProviderPrompt(claude, longest, "hi"));
    // "korvo-prompt-" takes 13 characters, so 243 + 13 = 256 still pass, while the 244 in the
    // table make 257.
    EXPECT_TRUE(encodeProviderPrompt(acp, longest.substr(0, 243), "hi"));
}

} // namespace
} // namespace korvo::host
