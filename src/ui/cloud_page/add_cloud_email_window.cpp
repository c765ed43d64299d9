/*
 * Puts an AddCloudEmailPage into a dialog and shows it only if Refresh found an address to add.
 * The window is created before SetEmails, which looks up a control in it, and is fitted and
 * centred after the rows are in.
 */
#include "ui/cloud_page/add_cloud_email_window.h"

#include "ui/cloud_page/add_cloud_email_page.h"

namespace ui {

bool AddCloudEmailWindow::SetEmails(const std::vector<std::string>& addresses) {
  auto* const page = new AddCloudEmailPage;
  FindControl<Box>("email_box")->Add(page);
  const bool is_left = page->Refresh(addresses);
  FitToContent();
  CenterWindow();
  return is_left;
}

void AddCloudEmailWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") Close(1);
}

void ShowAddCloudEmailWindow(WindowId owner, const std::vector<std::string>& addresses) {
  if (DialogWindow::ActivateOpen(AddCloudEmailWindow::kName)) return;
  auto* const window = new AddCloudEmailWindow;
  if (!window->CreateOver(owner)) return;
  window->SetEmails(addresses) ? window->ShowAsModal() : window->Close(1);
}

}  // namespace ui
