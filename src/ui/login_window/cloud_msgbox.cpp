/*
 * Asks the user about accounts that his cloud account no longer lists, tells him of returned rules
 * and confirms a logout. CheckCloudEmails fetches the related addresses, compares them with the
 * local accounts and posts a question for each one missing there. The two boxes about an account
 * come from MakeBox, which refuses a second box with the same id, and they are shown without
 * activation. The logout question is modal instead. Whatever follows an answer happens in the
 * callback given to the box.
 */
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
  // The cloud's list is touched only after the removal has succeeded. A failed one leaves the
  // relation as it was.
  qx::AccountLifeSpan::DoRemove(account, kDeleteData, [email](bool removed) {
    if (!removed) return;
    qx::CloudService::HandleRelateEmails({}, {cache::GetAppCloudCache()->FindRelateEmail(email)}, {});
  });
}

// Nobody has asked for these boxes, so they keep nobody from his work. Null: it is open already, or the account or the
// main window is gone.
MsgBox* MakeBox(int64_t account, const std::string& id) {
  // Callers rely on the account check: TellReturnedRules reads the account's meta right after it
  // without testing again.
  if (!GetMainWindow() || !cache::GetAccountMeta(account) || WindowsManager::GetInstance()->FindWindow<MsgBox>(id)) {
    return nullptr;
  }
  auto* const box = new MsgBox;
  box->SetWindowId(id);
  box->SetTitleById("STRID_TIPS");
  box->CloseOnAccountEvent(account);
  return box;
}

void QueryEmailDeleted(int64_t account, const std::string& email) {
  LOG(INFO) << "QueryEmailDeleted: account=" << account;
  // The id contains the address, so several accounts can be asked about at once, but none twice at
  // the same time.
  MsgBox* const box = MakeBox(account, email + ".PushDelEmail");
  if (!box) return;
  box->SetIconType(MsgBox::kIconNone);
  box->SetSubject(FormatString(GetStringById("STRID_CLOUD_MSGBOX_EMAIL_DELETED"), email));
  box->SetButtonTexts("STRID_CLOUD_MSGBOX_BTN_DELETE", "STRID_CLOUD_MSGBOX_BTN_ENABLE", "");
  // Every result other than kYes keeps the account, so only the explicit button removes it.
  const auto answer = [account, email](int result) {
    if (result == MsgBox::kYes) return RemoveAccount(account, email);
    qx::CloudLifespan::GetInstance()->DontRemoveFromCloud(email);
  };
  cache::GetAppCloudCache()->AddAskedEmail(email);
  box->Show(answer, platform::Show::kNoActivate);
  // Some desktops hand it the keys all the same. The next Return of whoever is typing must not remove his account.
  if (Control* const keep = box->FindControl("btn_no")) keep->SetFocus();
}

void DidGetRelateEmails(const std::vector<std::string>& related) {
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // A copy, because the posted task runs when the reference into the account list is gone.
    const std::string email = account->meta.email;
    const bool is_there = std::ranges::any_of(
        related, [&](const std::string& address) { return platform::EqualsIgnoringCase(address, email); });
    // By the time the task runs the account may have been removed. MakeBox looks it up again and
    // then gives no box.
    if (!is_there) shared::PostTaskToMain([id = account->meta.id, email] { QueryEmailDeleted(id, email); });
  }
}

}  // namespace

void CloudMsgbox::CheckCloudEmails(const std::vector<std::string>& removed) {
  LOG(INFO) << "CheckCloudEmails: " << removed.size();
  qx::CloudService::GetRelateEmails([](const shared::ErrorPtr& error, const std::vector<std::string>& related) {
    // An error must end it here: with an empty list in its place, every local account would look
    // as if it had been removed from the cloud.
    if (!error) DidGetRelateEmails(related);
  });
}

void CloudMsgbox::TellReturnedRules(int64_t account) {
  MsgBox* const box = MakeBox(account, "CloudReturnedRules" + std::to_string(account));
  if (!box) return;
  box->SetIconType(MsgBox::kIconWarning);
  box->SetSubject(
      FormatString(GetStringById("STRID_CLOUD_MSGBOX_RULES_RETURNED"), cache::GetAccountMeta(account)->email));
  box->SetButtonTexts("STRID_SEND_MAIL_ERROR_VIEW", "", "STRID_OK");
  const auto answer = [](int result) {
    // The box isn't modal, so the main window is looked up again at the time of the answer.
    if (result == MsgBox::kYes && GetMainWindow()) GetMainWindow()->GotoSettingsLabel("rules");
  };
  box->Show(answer, platform::Show::kNoActivate);
}

void CloudMsgbox::QueryLogout(platform::WindowId owner, std::function<void()> done) {
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconNone);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_MSGBOX_QUERY_LOGOUT");
  box->SetButtonTexts("STRID_CLOUD_MSGBOX_BTN_LOGOUT", "", "STRID_CANCEL");
  // Anything but kYes leaves the login alone. After a yes the caller's done comes last, when
  // AfterLogout has been called, and it may be empty.
  box->ShowModal(owner, [done = std::move(done)](int result) {
    if (result != MsgBox::kYes) return;
    qx::Statistics::IncreaseCount("stat_cloud_logout_count");
    qx::CloudLifespan::GetInstance()->AfterLogout();
    if (done) done();
  });
}

}  // namespace ui
