/*
 * Opens the windows that deal with one mail account and carries out its removal. Login and server
 * windows report through callbacks, which answer the page's query or count a success. A removal
 * runs in steps: RemoveAccount asks what to do with the data, ConfirmRemoveAccount asks again if a
 * mail is being written, and RemoveAccountNow hands over to the engine. The work on the cloud
 * account is packed into a callback at the start and carried through these steps, so that it runs
 * only after the account has really gone. An address without an account here goes from its box
 * straight to DropRelatedAddress.
 */
#include <algorithm>

#include "engine/accounts/account_life_span.h"
#include "engine/accounts/oauth_switch_status.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "ui/base/windows_manager.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/settings_page/delete_account_msg_box.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

bool IsWritingFrom(int64_t account) {
  // The cast gives null for windows of other kinds, so these are passed over.
  return std::ranges::any_of(WindowsManager::GetInstance()->GetWindows(), [account](WindowEx* window) {
    const auto* const writing = dynamic_cast<MailWriteWindow*>(window);
    return writing && writing->GetAccount().id == account;
  });
}

}  // namespace

void SettingsView::AddAccount() {
  // No callback is needed: the controller hears of the new account by notification and fills the
  // page again.
  ShowLoginWindowForAddress(GetMainWindowHWND(), {}, "");
}

void SettingsView::EnableEmail(const std::string& address) {
  ShowLoginWindowForAddress(
      GetMainWindowHWND(),
      [](bool success, const std::string&) {
        // The callback captures nothing, so it does not depend on this view still being there when
        // the login ends.
        if (success) qx::Statistics::IncreaseCount("stat_cloud_enable_email_count");
      },
      address);
}

// A login that takes a new password, or the window with the servers; the page hears from the account's own events, too.
void SettingsView::ReverifyAccount(int64_t account, const qx::JsQueryPtr& query) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return;
  // Holds the query until a window has finished. On success the page gets the account id as text.
  const auto answer = [account, query](bool success) {
    success ? query->Success(std::to_string(account)) : query->Failure(-1, "Reverify failed!");
  };
  // Copies the address, because this may run only after the login variant has arrived, when `info`
  // is out of scope.
  const auto log_in = [address = info->meta.email, answer] {
    ShowReloginWindow([answer](bool success, const std::string&) { answer(success); }, address, false);
  };
  // Tested before the domain: a QQ address that signs in with OAuth goes to the login window
  // without a question about its variant.
  if (SignsInWithOAuth(info->config)) return log_in();
  if (!shared::IsQQMailDomain(shared::GetMailDomain(info->meta.email))) {
    // This window's callback carries no result; that it is called counts as success.
    return ShowServerSettingWindow(account, [answer] { answer(true); });
  }
  // The variant comes through a callback, so all that it needs is captured by value. Only a login
  // by code leads to the server window, any other variant to the login.
  qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariant([account, answer, log_in](int variant) {
    if (variant != kQQLoginByCode) return log_in();
    ShowServerSettingWindow(account, [answer] { answer(true); });
  });
}

// Removing, in the order in which it runs.

void SettingsView::RemoveAccount(int64_t account, bool cloud, bool remove) {
  LOG(INFO) << "RemoveAccount: Account id is: " << account;
  if (account == 0) return;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return controller_->SelectAccount(0);  // the page shows one that has gone
  // The address is copied now, as the account's entry may be gone when this runs. With `cloud` and
  // `remove` the address leaves the cloud account, with `cloud` alone the step is just counted,
  // and without `cloud` nothing happens.
  const AfterRemoval after = ToWeakCallback([this, cloud, remove, address = meta->email] {
    // False, because DoRemove has by then dealt with the local data as the user chose.
    if (cloud && remove) DropRelatedAddress(address, false);
    if (cloud && !remove) qx::Statistics::IncreaseCount("stat_cloud_disable_email_count");
  });
  auto* const box = new DeleteAccountMsgBox;
  if (!box->CreateOver(GetMainWindowHWND())) return;
  // Set before the box is shown, so that no answer can come without a receiver.
  box->SetResultCallback(ToWeakCallback([this, account, after](int answer) {
    if (answer != DeleteAccountMsgBox::kCancel) {
      ConfirmRemoveAccount(account, answer == DeleteAccountMsgBox::kDeleteData, after);
    }
  }));
  box->ShowForAccount(account, cloud, remove);
}

void SettingsView::ConfirmRemoveAccount(int64_t account, bool delete_data, const AfterRemoval& after) {
  // The second question comes only if a write window uses this account. It has no "no" button, and
  // any answer but yes ends the removal with nothing changed.
  if (!IsWritingFrom(account)) return RemoveAccountNow(account, delete_data, after);
  ShowConfirm("STRID_SETTING_REMOVE_ACCOUNT", "STRID_SETTING_DELETE", "", "STRID_CANCEL",
              ToWeakCallback([this, account, delete_data, after](int answer) {
                if (answer == MsgBox::kYes) RemoveAccountNow(account, delete_data, after);
              }));
}

void SettingsView::RemoveAccountNow(int64_t account, bool delete_data, const AfterRemoval& after) {
  qx::AccountLifeSpan::DoRemove(account, delete_data, [after](bool removed) {
    // After a failed removal the cloud account is left as it was.
    if (removed) after();
  });
}

void SettingsView::RemoveCloudAddress(const std::string& address) {
  auto* const box = new DeleteAccountMsgBox;
  if (!box->CreateOver(GetMainWindowHWND())) return;
  box->SetResultCallback(ToWeakCallback([this, address](int answer) {
    if (answer != DeleteAccountMsgBox::kCancel) {
      // There is no active account here, so nothing has to be removed first. Deleting data then
      // concerns what an account removed earlier left behind under this address.
      DropRelatedAddress(address, answer == DeleteAccountMsgBox::kDeleteData);
    }
  }));
  box->ShowForCloudAddress(address);
}

void SettingsView::DropRelatedAddress(const std::string& address, bool delete_deactivated_data) {
  // The cloud cache is asked for its own entry for this address, and that entry is what the
  // request names.
  const std::string related = cache::GetAppCloudCache()->FindRelateEmail(address);
  qx::GetServices().cloud->HandleRelateEmails({}, {related}, [](const shared::ErrorPtr& error) {
    if (error) {
      LOG(ERROR) << "The cloud account keeps an address: " << shared::ToText(error);
    } else {
      qx::Statistics::IncreaseCount("stat_cloud_remove_email_count");
    }
  });
  const auto& removed = cache::GetCacheManager()->removed_accounts();
  const auto found = std::ranges::find(removed, address, &entity::AccountMeta::email);
  // Does not wait for the cloud's answer, so local data can go even if the cloud keeps the
  // address. Without a removed account of this address there is nothing to delete.
  if (delete_deactivated_data && found != removed.end()) qx::AccountLifeSpan::DoRemoveDeactive(found->id);
}

}  // namespace ui
