#pragma once

#include "platform/base/command_line.h"

// The ways in which the client ends without a question; MainTrayMenu::Quit is the one that asks. UI thread.
namespace ui {

void QuitApplication();  // destroys every window, and ends the loops

// The desktop session ends, or the process is told to. Drafts get a few seconds to be saved: nobody waits longer.
void QuitWithSession();

// Ends the client and starts it anew, with the words of `line`. Drafts are saved first; when one cannot be, its window
// says so and the client goes on. The new one opens them again, and shows what the user was reading (resume_point.h).
void ReLaunchAppHelper(const platform::CommandLine& line);
void ReLaunchApp();
platform::CommandLine GetRelaunchCommandLine();  // the program, and no word

}  // namespace ui
