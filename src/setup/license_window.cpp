#include "setup/license_window.h"

#include "setup/setup_ui.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/rich_edit.h"

void LicenseWindow::InitWindow() {
  const std::string path = installer::GetLanguageFolder() + "license.txt";
  FindControl<ui::RichEdit>("re_license")->SetText(ui::ReadResource(path).value_or(""));
}

bool LicenseWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down || event.key != platform::kKeyEscape) return InstallerWindowEx::OnKey(event);
  Close(1);
  return true;
}
