#include "ui/login_window/cloud_msgbox.h"

#include <algorithm>

#include "engine/accounts/account_life_span.h"
#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_service.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

void RemoveAccount(int64_t account, const std::string& email) {
  constexpr bool kDeleteData = false;  // nobody has said so
  qx::AccountLifeSpan::DoRemove(account, kDeleteData, [email](bool removed) {
    if (!removed) return;
    qx::CloudService::HandleRelateEmails({}, {cache::GetAppCloudCache()->FindRelateEmail(email)}, {});
  });
}

void QueryEmailDeleted(int64_t account, const std::string& email) {
  LOG(INFO) << "QueryEmailDeleted: account=" << account;
  const MainWindowBase* const main = GetMainWindow();
  if (!main || !cache::GetAccountMeta(account)) return;
  const std::string id = email + ".PushDelEmail";
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(id)) return open->ActivateWindow();
  auto* const box = new MsgBox;
  box->SetWindowId(id);
  box->SetIconType(MsgBox::kIconNone);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_CLOUD_MSGBOX_EMAIL_DELETED"), email));
  box->SetButtonTexts("STRID_CLOUD_MSGBOX_BTN_DELETE", "STRID_CLOUD_MSGBOX_BTN_ENABLE", "");
  box->ShowModal(main->GetHandle(), [account, email](int result) {
    if (result == MsgBox::kYes) return RemoveAccount(account, email);
    qx::CloudLifespan::GetInstance()->DontRemoveFromCloud(email);
  });
}

void DidGetRelateEmails(const std::vector<std::string>& related) {
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    const std::string email = account->meta.email;
    const bool is_there = std::ranges::any_of(
        related, [&](const std::string& address) { return platform::EqualsIgnoringCase(address, email); });
    if (!is_there) shared::PostTaskToMain([id = account->meta.id, email] { QueryEmailDeleted(id, email); });
  }
}

}  // namespace

void CloudMsgbox::CheckCloudEmails(const std::vector<std::string>& removed) {
  LOG(INFO) << "CheckCloudEmails: " << removed.size();
  qx::CloudService::GetRelateEmails([](const shared::ErrorPtr& error, const std::vector<std::string>& related) {
    if (!error) DidGetRelateEmails(related);
  });
}

void CloudMsgbox::TellReturnedRules(int64_t account) {
  constexpr char kId[] = "CloudReturnedRules";
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || !GetMainWindow() || WindowsManager::GetInstance()->FindWindow<MsgBox>(kId)) return;
  auto* const box = new MsgBox;
  box->SetWindowId(kId);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_CLOUD_MSGBOX_RULES_RETURNED"), meta->email));
  box->SetButtonTexts("STRID_SEND_MAIL_ERROR_VIEW", "", "STRID_OK");
  box->ShowModal(GetMainWindow()->GetHandle(), [](int result) {
    if (result == MsgBox::kYes && GetMainWindow()) GetMainWindow()->GotoSettingsLabel("rules");
  });
}

void CloudMsgbox::QueryLogout(platform::WindowId owner, std::function<void()> done) {
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconNone);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_MSGBOX_QUERY_LOGOUT");
  box->SetButtonTexts("STRID_CLOUD_MSGBOX_BTN_LOGOUT", "", "STRID_CANCEL");
  box->ShowModal(owner, [done = std::move(done)](int result) {
    if (result != MsgBox::kYes) return;
    qx::Statistics::IncreaseCount("stat_cloud_logout_count");
    qx::CloudLifespan::GetInstance()->AfterLogout();
    if (done) done();
  });
}

}  // namespace ui
