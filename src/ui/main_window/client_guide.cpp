/*
 * Shows one guide page at a time in place of the window's other parts; which one comes next is
 * read from their visibility alone.
 */
#include "ui/main_window/client_guide.h"

#include <algorithm>

namespace ui {

ClientGuide::ClientGuide(Window* window) : box_(window->FindControl("box_client_guide")) {
  while (Control* page = window->FindControl("guide_page_" + std::to_string(pages_.size() + 1))) pages_.push_back(page);
  for (const char* name : {"tab_box", "main_content", "box_window_buttons"}) {
    others_.push_back(window->FindControl(name));
  }
}

void ClientGuide::SetShown(bool shown) {
  box_->SetVisible(shown);
  for (Control* other : others_) other->SetVisible(!shown);
}

void ClientGuide::Start() {
  SetShown(true);
  ShowNextPage();
}

void ClientGuide::ShowNextPage() {
  // With pages 1 to 3: none visible leads to 1, 2 visible leads to 3, and 3 visible reaches the
  // end, so it closes.
  const auto shown = std::ranges::find_if(pages_, &Control::IsVisible);
  const auto next = shown == pages_.end() ? pages_.begin() : shown + 1;
  if (next == pages_.end()) return Close();
  for (Control* page : pages_) page->SetVisible(page == *next);
}

void ClientGuide::Close() {
  for (Control* page : pages_) page->SetVisible(false);
  SetShown(false);
}

}  // namespace ui
