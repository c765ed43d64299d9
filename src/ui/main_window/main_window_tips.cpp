#include "engine/pages/default_mail_client.h"
#include "engine/people/promotion_filter.h"
#include "engine/usage/statistics.h"
#include "model/settings/config_service_manager.h"
#include "ui/base/web_page_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/network/proxy_check.h"
#include "ui/popups/message_notification_window.h"

namespace ui {
namespace {

MsgBox* MakeWarning(const std::string& text, const std::string& cancel_id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetButtonTexts("STRID_OK", "", cancel_id);
  box->SetIconType(MsgBox::kIconWarning);
  return box;
}

void StoreDefaultClient(bool wanted) {
  config::SetAppBool("DefaultClient", wanted);
  config::GetAppConfigService()->Serialize();
}

}  // namespace

// Questions.

void MainWindow::ShowCleanFolderPrompt(bool spam) {
  const entity::Mailbox asked = GetCurrentMailbox();
  MsgBox* const box = MakeWarning(
      GetStringById(spam ? "STRID_MAIN_MSGBOX_CLEAN_SPAM" : "STRID_MAIN_MSGBOX_CLEAN_DELETED"), "STRID_CLOSE");
  box->CloseOnAccountEvent(GetCurrentAccountId());
  box->ShowModal(GetHandle(), ToWeakCallback([this, asked](int result) {
                   // A click on a notification may have selected another folder meanwhile.
                   const entity::Mailbox selected = GetCurrentMailbox();
                   const bool same = selected.account_id == asked.account_id && selected.Id == asked.Id;
                   if (result == MsgBox::kYes && same && GetMailPage()) GetMailPage()->EmptyCurrentMailbox();
                 }));
}

void MainWindow::ShowPromotionPrompt(WindowId owner, int64_t account, const std::string& name,
                                     const std::string& address, bool set) {
  const std::string format = GetStringById(set ? "STRID_PROMOTION_SET_PROMOTION" : "STRID_PROMOTION_REMOVE_PROMOTION");
  MakeWarning(FormatString(format, name, address), "STRID_CANCEL")->ShowModal(owner, [=](int result) {
    if (result != MsgBox::kYes) return;
    qx::PromotionFilter* const filter = qx::PromotionFilter::GetInstance();
    set ? filter->AddToBlackList(account, {address}) : filter->AddToWhiteList(account, {address});
    qx::Statistics::IncreaseCount(set ? "op_promotion_click_set_promotion" : "op_promotion_click_remove_promotion");
  });
}

void MainWindow::ShowErrorTips(bool popup, const std::string& text_id) {
  constexpr char kId[] = "MAINWINDOW_ERROR_TIPS_WINDOW";
  if (WindowEx* open = WindowsManager::GetInstance()->FindWindow<WindowEx>(kId)) return open->ActivateWindow();
  if (popup) {
    ShowMessageNotificationWindow(kId, text_id);
    return;
  }
  auto* const box = new MsgBox;
  box->SetWindowId(kId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_OK", "", "");
  box->CloseOnAccountRemoved();
  box->Show({});
}

void MainWindow::ShowMigrateResult(const shared::ErrorPtr& error) {
  if (const auto& show = GetWindowHooks().show_migrate_result; show && error) show(GetHandle(), error);
}

// Tips.

void MainWindow::ShowBottomTip(bool visible) {
  bottom_tips_->Show(MainBottomTips::kMailboxRemind, visible, true);
}

void MainWindow::ShowMigrationTip(bool visible) {
  bottom_tips_->Show(MainBottomTips::kMigration, visible, visible);
}

void MainWindow::ShowNetBrokenTip(bool broken) {
  bottom_tips_->Show(MainBottomTips::kNetError, broken, true);
  if (!broken) CheckProxyValidity();
}

void MainWindow::RetestProxy() {
  if (bottom_tips_->IsTipShown(MainBottomTips::kProxyError)) CheckProxyValidity();
}

void MainWindow::UpdateQuestionnaireButton() {
  const bool offered = config::GetAppBool("EnableQuestionnaire") && HasWebPageSetting("QuestionnaireUrl");
  FindControl("btn_questionnaire")->SetVisible(offered);
}

void MainWindow::SetTaskbarProgress(int percent) {
  platform::SetTaskProgress(GetHandle(), percent < 0 ? -1 : percent);
}

// The default mail client. The setting says that the user wants this one to be it.

void MainWindow::ShowDefaultClientTip(DefaultClientTip state, bool immediately) {
  bottom_tips_->ShowDefaultClient(state == kDefaultClientQuestion, state != kDefaultClientHidden, immediately);
}

void MainWindow::CheckDefaultClient() {
  if (qx::IsDefaultMailClient()) {
    ShowDefaultClientTip(kDefaultClientHidden, true);
    StoreDefaultClient(true);
  } else if (config::GetAppBool("DefaultClient")) {
    ShowDefaultClientTip(kDefaultClientQuestion, true);
  }
}

bool SetDefaultMailClient(bool confirm) {
  if (confirm && !qx::IsDefaultMailClient() && !(qx::MakeDefaultMailClient() && qx::IsDefaultMailClient())) {
    return false;
  }
  StoreDefaultClient(confirm);
  if (MainWindow* window = GetMainWindow(); window && confirm) {
    window->ShowDefaultClientTip(MainWindow::kDefaultClientDone, true);
  }
  return true;
}

}  // namespace ui
