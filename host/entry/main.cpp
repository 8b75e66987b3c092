/*
 * Hands the words after the program's name to `runCommandLine` and returns its result as the exit
 * status.
 */
#include "host/entry/CommandLine.h"

int main(int count, char** words)
{
    // A program can be started with no words at all; with a count of 0 the end would lie before
    // the beginning, so it counts as 1 and the list is empty.
    return korvo::host::runCommandLine({words + 1, words + std::max(count, 1)});
}
