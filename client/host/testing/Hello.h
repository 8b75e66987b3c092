#pragma once

#include <string_view>

namespace korvo::testing {

// What a host says first.
inline constexpr std::string_view helloReply =
    R"({"id":"x","ok":true,"protocol":1,"negotiated":{"protocol":1,"supported":{"min":1,"max":1},"envelope_version":1,)"
    R"("terminal_frame_version":6,"encoding":"json_control_binary_terminal","max_request_bytes":2097152,)"
    R"("max_envelope_bytes":2101248,"max_terminal_columns":500,"max_terminal_rows":300},"now":1,"host":"h",)"
    R"("host_name":"n","version":"1","host_build":1,"release_protocol":1,"capabilities":[],"unavailable":[]})";

} // namespace korvo::testing
