/*
 * Shows a privacy notice with links, but only after a query has said that the user is in the EU.
 * ShowGDPRNotifyWindow creates the window, DoQuery asks while it is still unseen, and DidQuery
 * shows or closes it. The OK button turns off the setting that lets it appear.
 */
#include "ui/remind/gdpr_notify_window.h"

#include "ui/base/service_page.h"
#include "ui/base/sys_setting.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

WindowId FindOwner() {
  // The main window is preferred to the login window, and hidden ones are passed over. 0 means no
  // owner.
  for (const char* name : {"MainWindow", "LoginWindow"}) {
    for (const WindowEx* window : WindowsManager::GetInstance()->GetWindowsByName(name)) {
      if (platform::IsVisible(window->GetHandle())) return window->GetHandle();
    }
  }
  return 0;
}

}  // namespace

void GDPRNotifyWindow::InitWindow() {
  auto* const content = FindControl<RichEdit>("rchedt_content");
  const auto add_link = [content](const char* text_id, const char* page, const char* link) {
    const std::string text = GetStringById(text_id);
    // Where the service has no such page, the same words go in as plain text, so the sentence
    // stays whole without a dead link.
    HasServicePage(page) ? content->AppendLinkText(text, "sk_theme_button_text0", link)
                         : content->AppendText(text, false);
  };
  content->AppendText(GetStringById("STRID_GDPR_CONTENT1"), false);
  add_link("STRID_GDPR_CONTENT2", "privacy", "en_legal");
  content->AppendText(GetStringById("STRID_GDPR_CONTENT3"), false);
  add_link("STRID_GDPR_CONTENT4", "legal", "ch_legal");
  content->AppendText(GetStringById("STRID_GDPR_CONTENT5"), false);
  content->SetCaretHiddenWhenReadOnly();
  content->AttachEvent(kEventLinkClick, [content](const EventArgs& args) {
    std::string link;
    content->GetLinkAtPoint(args.mouse_point, &link);
    if (link == "en_legal") OpenServicePage("privacy");
    if (link == "ch_legal") OpenServicePage("legal");
    return true;
  });
}

void GDPRNotifyWindow::DoQuery() {
  // No answer counts as outside the EU, so a failed query closes the window unseen.
  query_.Start(ToWeakCallback([this](std::optional<bool> in_eu) { DidQuery(in_eu.value_or(false)); }));
}

void GDPRNotifyWindow::DidQuery(bool in_eu) {
  in_eu ? ShowAsModal() : Close(1);
}

void GDPRNotifyWindow::OnClick(const std::string& name) {
  // Leaving by another button keeps the setting, so the notice can come again.
  if (name == "btn_ok") SetSysSetting(&config::SysSettingConfigValue::ShowGDPRProtocol, false);
  Close(1);
}

// It comes unasked: a key that was meant for another window must not answer it.
bool GDPRNotifyWindow::OnKey(const platform::KeyEvent& event) {
  // Escape and Return are reported as handled, which keeps them from the base class.
  return event.key == platform::kKeyEscape || event.key == platform::kKeyReturn || DialogWindow::OnKey(event);
}

void ShowGDPRNotifyWindow() {
  if (!protocol::HasServiceEndpoint(protocol::Service::kAppConfig) || !GetSysSettingConfig().ShowGDPRProtocol) return;
  // This also finds a window that still waits for its query.
  if (WindowsManager::GetInstance()->FindWindow<GDPRNotifyWindow>(GDPRNotifyWindow::kName)) return;
  auto* const window = new GDPRNotifyWindow;
  if (window->CreateOver(FindOwner())) window->DoQuery();
}

}  // namespace ui
