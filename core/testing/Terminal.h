#pragma once

#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

// Real programs on a pseudo-terminal, for tests of what is typed into them. A program that keeps quiet for half a
// minute fails the test.
namespace korvo::testing {

class ProgramOnTerminal {
public:
    explicit ProgramOnTerminal(std::vector<std::string> arguments, std::vector<std::string> environment = {});
    ~ProgramOnTerminal();
    ProgramOnTerminal(const ProgramOnTerminal&) = delete;
    ProgramOnTerminal& operator=(const ProgramOnTerminal&) = delete;

    void type(std::string_view keys);

    // What comes next on the screen, and from the program's descriptor 9, which is for the test alone.
    std::string readScreen();
    std::string readReport();
    bool hasReport() const;

private:
    int terminal_ = -1;
    int report_ = -1;
    pid_t process_ = -1;
};

// An interactive bash with its own way of editing lines, and no programs to run.
class Bash {
public:
    Bash();

    // Types the keys, which must end a line, and tells the lines that bash has run once it is back at its prompt. Blank
    // ones are left out.
    std::vector<std::string> run(std::string_view keys);

private:
    void waitForPrompt();

    ProgramOnTerminal program_;
    int prompts_ = 0;
};

} // namespace korvo::testing
