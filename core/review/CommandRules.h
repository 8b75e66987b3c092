#pragma once

#include "core/review/Words.h"

namespace korvo::core {

// What a program would do to files: delete, erase, move, write, change permissions.
Finding reviewFileCommand(std::string_view program, Words arguments, const ReviewContext& context, bool byXargs);

// The actions of `find` that run a command for what it finds.
constexpr WordList findActions = "-exec -execdir -ok -okdir";

Finding reviewGit(Words arguments, const ReviewContext& context);

// Git's own options end where the subcommand begins; the arguments' number when there is none.
struct GitCommand {
    std::size_t subcommand;
    bool worksOutside; // an option names a directory outside the project
};
GitCommand findGitSubcommand(Words arguments, const ReviewContext& context);

} // namespace korvo::core
