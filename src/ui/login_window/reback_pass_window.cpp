#include "ui/login_window/reback_pass_window.h"

#include "ui/base/web_page_setting.h"

namespace ui {

void RebackPassWindow::OnClick(const std::string& name) {
  if (name == "btn_close") return Close(1);
  if (name == "btn_Ostrel" || name == "btn_Ferrow" || name == "btn_Wendle") OpenWebPageSetting("FindPasswordUrl");
  if (name == "btn_vipOstrel" || name == "btn_vipFerrow" || name == "btn_Calder") OpenWebPageSetting("VipGuideUrl");
}

void ShowRebackPassWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(RebackPassWindow::kName)) return;
  auto* const window = new RebackPassWindow;
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
