#pragma once

#include "core/review/Words.h"

namespace korvo::core {

// What the words themselves give away, whatever program they go to: a new meaning for KORVO, a command hidden in a
// word, a redirection that writes where it mustn't.
Finding reviewWords(Words words, const ReviewContext& context);

// $KORVO or ${KORVO}, by itself or in double quotes.
bool isAgentClient(const ShellWord& word);

// The words after the agent's client ask for nothing that needs a person.
bool isSafeAgentCommand(Words arguments);

} // namespace korvo::core
