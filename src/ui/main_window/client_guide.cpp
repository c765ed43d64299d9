#include "ui/main_window/client_guide.h"

#include <algorithm>

namespace ui {

ClientGuide::ClientGuide(Window* window)
    : box_(window->FindControl("box_client_guide")), main_box_(window->FindControl("box_main_window")) {
  while (Control* page = window->FindControl("guide_page_" + std::to_string(pages_.size() + 1))) pages_.push_back(page);
}

void ClientGuide::Start() {
  box_->SetVisible(true);
  main_box_->SetVisible(false);
  ShowNextPage();
}

void ClientGuide::ShowNextPage() {
  const auto shown = std::ranges::find_if(pages_, &Control::IsVisible);
  const auto next = shown == pages_.end() ? pages_.begin() : shown + 1;
  if (next == pages_.end()) return Close();
  for (Control* page : pages_) page->SetVisible(page == *next);
}

void ClientGuide::Close() {
  for (Control* page : pages_) page->SetVisible(false);
  box_->SetVisible(false);
  main_box_->SetVisible(true);
}

}  // namespace ui
