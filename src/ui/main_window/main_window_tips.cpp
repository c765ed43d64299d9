/*
 * Shows and hides the tips at the bottom of the main window and keeps the default-mail-client
 * setting in step with the system. The tips for network and proxy are linked: when the network
 * returns, the proxy is checked again.
 */
#include "engine/pages/default_mail_client.h"
#include "model/settings/config_service_manager.h"
#include "ui/base/service_page.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

void StoreDefaultClient(bool wanted) {
  config::SetAppBool("DefaultClient", wanted);
  // Saves at once, so the choice does not wait for a later write of the settings.
  config::GetAppConfigService()->Serialize();
}

}  // namespace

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
  // A check is worth its cost only while the proxy error is on view.
  if (bottom_tips_->IsTipShown(MainBottomTips::kProxyError)) CheckProxyValidity();
}

void MainWindow::UpdateQuestionnaireButton() {
  // Needs both the switch and an address that is a web page; either one missing hides the button.
  const bool offered = config::GetAppBool("EnableQuestionnaire") && IsWebPage(config::GetAppString("QuestionnaireUrl"));
  FindControl("btn_questionnaire")->SetVisible(offered);
}

// The default mail client. The setting says that the user wants this one to be it.

void MainWindow::ShowDefaultClientTip(DefaultClientTip state, bool immediately) {
  // Question gives true and true, done gives false and true, hidden gives false and false.
  bottom_tips_->ShowDefaultClient(state == kDefaultClientQuestion, state != kDefaultClientHidden, immediately);
}

void MainWindow::CheckDefaultClient() {
  // The system's state wins over the setting: if this client is the default, the setting becomes
  // true even if it was false. If it is not, the user is asked only when the setting says it
  // should be.
  if (qx::IsDefaultMailClient()) {
    ShowDefaultClientTip(kDefaultClientHidden, true);
    StoreDefaultClient(true);
  } else if (config::GetAppBool("DefaultClient")) {
    ShowDefaultClientTip(kDefaultClientQuestion, true);
  }
}

bool MainWindow::SetDefaultMailClient(bool wanted) {
  // After an attempt the system is asked again, since a call that reports success may not have
  // changed the default. On failure the stored setting stays untouched.
  if (wanted && !qx::IsDefaultMailClient() && !(qx::MakeDefaultMailClient() && qx::IsDefaultMailClient())) {
    return false;
  }
  // Giving up the role changes the setting alone; the system's default is not altered here.
  StoreDefaultClient(wanted);
  if (wanted) ShowDefaultClientTip(kDefaultClientDone, true);
  return true;
}

}  // namespace ui
