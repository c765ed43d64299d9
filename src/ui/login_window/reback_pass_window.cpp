#include "ui/login_window/reback_pass_window.h"

#include <algorithm>

#include "ui/base/web_page_setting.h"

namespace ui {
namespace {

constexpr struct {
  const char *button, *page;
} kPages[] = {{"btn_Ostrel", "FindPasswordUrl"}, {"btn_Ferrow", "FindPasswordUrl"}, {"btn_Wendle", "FindPasswordUrl"},
              {"btn_vipOstrel", "VipGuideUrl"},  {"btn_vipFerrow", "VipGuideUrl"},  {"btn_Calder", "VipGuideUrl"}};

}  // namespace

void RebackPassWindow::InitWindow() {
  for (const auto& [button, page] : kPages) FindControl(button)->SetVisible(HasWebPageSetting(page));
}

void RebackPassWindow::OnClick(const std::string& name) {
  if (name == "btn_close") return Close(1);
  for (const auto& [button, page] : kPages) {
    if (name == button) OpenWebPageSetting(page);
  }
}

bool HasRebackPassPages() {
  return std::ranges::any_of(kPages, [](const auto& each) { return HasWebPageSetting(each.page); });
}

void ShowRebackPassWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(RebackPassWindow::kName)) return;
  auto* const window = new RebackPassWindow;
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
