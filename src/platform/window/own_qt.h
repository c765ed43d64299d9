#pragma once

namespace platform {

// An installation has Qt, its plugins and a Chinese font in the folder "qt" beside this library, or beside the folder
// of setup; a build takes those of the computer.
void UseOwnQt();     // before the application object
void AddOwnFonts();  // after it

}  // namespace platform
