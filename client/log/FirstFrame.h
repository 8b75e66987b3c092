#pragma once

// How long it takes from the start of the app until a person can use it. It goes to the journal, once. On the window's
// thread.
namespace korvo {

void appBegins();
void firstFrameIsShown();

} // namespace korvo
