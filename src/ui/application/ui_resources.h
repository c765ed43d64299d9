#pragma once

#include <string>

// What all windows need before the first one opens. UI thread.
namespace qx {

void ApplyDisplayScale(int dpi);             // 0: as the settings say
void SelectSkin(const std::string& stored);  // "": the one of the settings; see ui::SkinManager::SkinFromJson
void InitUIResources();                      // skins, images and texts of the package beside the library
void ReleaseUIResources();                   // after the last window

}  // namespace qx
