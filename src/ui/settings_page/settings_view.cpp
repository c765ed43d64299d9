#include "ui/settings_page/settings_view.h"

#include "engine/pages/js_ui_module.h"
#include "ui/folders/letter_classification_window.h"
#include "ui/framework/window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

SettingsView::SettingsView() = default;
SettingsView::~SettingsView() = default;

void SettingsView::Start(const PageViewParams& params) {
  controller_ = std::make_shared<SettingsViewController>(this);
  const auto host = std::make_shared<qx::AppHost>();
  const auto module = std::make_shared<qx::JsUIModule>();
  controller_->RegisterEventHandler(module.get());
  host->RegisterModule(module);
  host->SetWebReadyCallback(
      controller_->ToWeakCallback([this](const std::string& report) { controller_->OnWebReady(report); }));
  constexpr uint32_t kListColor = 0xF5F6F7;
  CreateBrowser({.background = kListColor, .app_host = host, .on_key = params.on_key});
  controller_->InitController();
}

void SettingsView::ShowConfirm(const std::string& subject_id, const std::string& yes_id, const std::string& no_id,
                               const std::string& cancel_id, std::function<void(int answer)> answered) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(subject_id);
  box->SetButtonTexts(yes_id, no_id, cancel_id);
  box->ShowModal(GetMainWindowHWND(), std::move(answered));
}

void SettingsView::OpenRuleWindow(int64_t account, int index, const shared::filter::Rule& rule,
                                  std::function<void(int index, const shared::filter::Rule& rule)> saved) {
  LetterClassificationWindow::Show(account, index, rule, std::move(saved));
}

}  // namespace ui
