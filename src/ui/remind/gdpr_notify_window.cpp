#include "ui/remind/gdpr_notify_window.h"

#include "ui/base/sys_setting.h"
#include "ui/base/web_page_setting.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

WindowId FindOwner() {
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
  content->AppendText(GetStringById("STRID_GDPR_CONTENT1"), false);
  content->AppendLinkText(GetStringById("STRID_GDPR_CONTENT2"), "sk_theme_button_text0", "en_legal");
  content->AppendText(GetStringById("STRID_GDPR_CONTENT3"), false);
  content->AppendLinkText(GetStringById("STRID_GDPR_CONTENT4"), "sk_theme_button_text0", "ch_legal");
  content->AppendText(GetStringById("STRID_GDPR_CONTENT5"), false);
  content->SetCaretHiddenWhenReadOnly();
  content->AttachEvent(kEventLinkClick, [content](const EventArgs& args) {
    std::string link;
    content->GetLinkAtPoint(args.mouse_point, &link);
    if (link == "en_legal") OpenWebPageSetting("PrivacyPolicyUrl");
    if (link == "ch_legal") OpenWebPageSetting("LegalNoticeUrl");
    return true;
  });
}

void GDPRNotifyWindow::DoQuery() {
  query_.Start(ToWeakCallback([this](std::optional<bool> in_eu) { DidQuery(in_eu.value_or(false)); }));
}

void GDPRNotifyWindow::DidQuery(bool in_eu) {
  in_eu ? ShowAsModal() : Close(1);
}

void GDPRNotifyWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") SetSysSetting(&config::SysSettingConfigValue::ShowGDPRProtocol, false);
  Close(1);
}

// It comes unasked: a key that was meant for another window must not answer it.
bool GDPRNotifyWindow::OnKey(const platform::KeyEvent& event) {
  return event.key == platform::kKeyEscape || event.key == platform::kKeyReturn || DialogWindow::OnKey(event);
}

void ShowGDPRNotifyWindow() {
  if (!protocol::HasServiceEndpoint(protocol::Service::kAppConfig) || !GetSysSettingConfig().ShowGDPRProtocol) return;
  if (WindowsManager::GetInstance()->FindWindow<GDPRNotifyWindow>(GDPRNotifyWindow::kName)) return;
  auto* const window = new GDPRNotifyWindow;
  if (window->CreateOver(FindOwner())) window->DoQuery();
}

}  // namespace ui
