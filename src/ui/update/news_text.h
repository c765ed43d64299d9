#pragma once

#include <string_view>

namespace ui {

class RichEdit;

// What a new version brings: a point for each line; links open the browser.
void ShowNews(RichEdit* edit, std::string_view news);

}  // namespace ui
