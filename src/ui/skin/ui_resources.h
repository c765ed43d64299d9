#pragma once

#include <string>

// What all windows need before the first one opens. UI thread.
namespace qx {

void ApplyDisplayScale(int dpi);             // 0: as the settings say
void SelectSkin(const std::string& stored);  // "": the one of the settings; see ui::SkinManager::SkinFromJson
// Skins, images and texts of the package beside the library. False: it is missing or damaged, and no window can open.
bool InitUIResources();
void ReleaseUIResources();  // the exit manager does it, once no thread reads them any more

}  // namespace qx
