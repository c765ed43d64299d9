#pragma once

#include <string>

namespace installer {

// Runs the window that installs or removes, until it is closed. False: it could not be shown, or another setup has
// taken our place.
bool ShowSetupUI(bool install);

bool LoadSkinPackage();           // with the texts of the user's language
std::string GetLanguageFolder();  // of the package; ends in "/"

}  // namespace installer
