#pragma once

#include <string>
#include <string_view>

namespace korvo::testing {

// Puts an agent program at `path` that plays this script over its standard input and output, line by line. It is one
// native executable that needs no other file, so it can be started, copied and confined like a real one.
//
//     < "method":"initialize"      reads a line, which must have this part
//     take id id                   keeps the JSON value of that line's member "id" under the name `id`
//     > {"id":${id},"result":{}}   writes a line; ${…} is a kept value or else one of the environment
//     << "session/prompt"          passes over lines until one has this part
//     repeat 1000                  … up to `end`; `repeat forever`
//     > {"chunk":${count}}
//     end
//     ! low on memory              writes a line to standard error
//     connect /…/agent.sock        connects to a host, anew each time
//     ask {"id":"1","op":"hello"}  asks it, and has the reply for `take` as if it had read that line
//     leave                        goes on as a process that has left its parent and its login session
//     >- {"half                    writes a text without the end of its line
//     hush                         ends its output and stays
//     become /bin/tool             goes on as that program, with the same arguments
//     die 9                        ends by this signal
//     exit 3
//
//     [--version]                  what follows is for starts with this argument, what stands before for all others
//     > 2.1.303 (${arguments})
//
// Behind its last line it waits for the end of its input and exits with 0. Input that isn't as expected ends it with 97
// and a word about it on standard error. Empty lines and those with a `#` in front say nothing.
void putStandInAgent(const std::string& path, std::string_view script);

} // namespace korvo::testing
