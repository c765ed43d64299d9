/*
 * Offers buttons that open service pages for renewing a password. One table pairs button and page,
 * and it decides which buttons show, what a click opens and whether there is anything to offer at
 * all. A new button therefore needs a row in the table as well as its control in the XML.
 */
#include "ui/login_window/reback_pass_window.h"

#include <algorithm>

#include "ui/base/service_page.h"

namespace ui {
namespace {

constexpr struct {
  const char *button, *page;
} kPages[] = {{"btn_Ostrel", "password_recovery"},         {"btn_Ferrow", "password_recovery"},
              {"btn_Wendle", "password_recovery"},         {"btn_vipOstrel", "paid_password_recovery"},
              {"btn_vipFerrow", "paid_password_recovery"}, {"btn_Calder", "paid_password_recovery"}};

}  // namespace

void RebackPassWindow::InitWindow() {
  for (const auto& [button, page] : kPages) FindControl(button)->SetVisible(HasServicePage(page));
}

void RebackPassWindow::OnClick(const std::string& name) {
  if (name == "btn_close") return Close(1);
  for (const auto& [button, page] : kPages) {
    if (name == button) OpenServicePage(page);
  }
}

bool HasRebackPassPages() {
  // When this is false, InitWindow would hide every button of the table.
  return std::ranges::any_of(kPages, [](const auto& each) { return HasServicePage(each.page); });
}

void ShowRebackPassWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(RebackPassWindow::kName)) return;
  auto* const window = new RebackPassWindow;
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
