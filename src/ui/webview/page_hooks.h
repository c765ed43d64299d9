#pragma once

namespace ui {

void InstallPageHooks();  // once, at the start: what pages may ask of windows and dialogs

}  // namespace ui
