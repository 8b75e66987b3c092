#pragma once

#include "host/view/KeptAnswers.h"
#include "host/view/SessionCommands.h"

namespace korvo::host {

// Where a session works, as people call it.
struct ProjectPlace {
    std::string name;
    std::optional<std::string> worktree; // the project is one of a repository's further working trees
};

// `gitFile` is what stands in the project's ".git", when that is a file.
ProjectPlace placeOfProject(std::string_view project, const std::optional<std::string>& gitFile);

// What the projects' own files say about sessions.
class SessionProjects {
public:
    // `home` is the person's, or empty; `arrived` lets those look again who wait. The workers go before this does.
    SessionProjects(Workers& workers, std::string home, std::function<void()> arrived);

    ProjectPlace place(std::string_view project, AnswerWait& wait);

    // Skills and command files for an agent of this kind.
    SlashCommands commands(std::string_view provider, std::string_view project, AnswerWait& wait);

private:
    KeptAnswers<ProjectPlace> places_;
    KeptAnswers<SlashCommands> commands_;
};

} // namespace korvo::host
