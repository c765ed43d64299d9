/*
 * Fetches new mail for one or all accounts, and shows on the page how fetching and sending go.
 * Each fetch is held together by a barrier that the callbacks share: when the last copy is gone,
 * the refresh indicators stop. Failures pass through one place that chooses between silence, a
 * prompt and a tip, and speaks once per account. Sending starts with a flying plane or directly
 * with the progress, and then progress and result are written to all indicators in sending_.
 */
#include <algorithm>

#include "engine/accounts/log_in.h"
#include "engine/listing/mail_list_service.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/window/screen.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "shared/net_util.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/window.h"
#include "ui/login_window/login_failure.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_page/mail_page.h"
#include "ui/network/proxy_check.h"
#include "ui/sending/sending_state.h"
#include "ui/sending/sending_window.h"
#include "ui/toast/error_tips.h"
#include "ui/utils/loading_state.h"

namespace ui {

// Fetching mail.

MailPage::Barrier MailPage::BeginReceive() {
  // The indicators start and stop together, so the first one speaks for all. The null tells the
  // caller that a fetch is under way.
  if (refreshing_[0]->IsRefreshing()) return nullptr;
  LOG(INFO) << "ListAllMails: Begin";
  for (LoadingState* refresh : refreshing_) refresh->StartRefreshing();
  // The barrier holds the page without owning it: its deleter only stops the indicators, and being
  // bound through weak_ it does not touch a page that is gone. With three folders being listed,
  // each callback keeps a copy, and the indicators stop after the third has been released.
  return Barrier(this, weak_.Bind([](void* page) {
    LOG(INFO) << "ListAllMails: End";
    for (LoadingState* refresh : static_cast<MailPage*>(page)->refreshing_) refresh->StopRefreshing();
  }));
}

void MailPage::ReceiveAll(bool cloud_sync) {
  // Settings are synchronized even if there is no account or a fetch is already under way.
  qx::GetServices().cloud->SyncSettings();
  const std::vector<int64_t> accounts = cache::GetAccountIds();
  // BeginReceive is not called without accounts, so the indicators do not start for nothing.
  const Barrier barrier = accounts.empty() ? nullptr : BeginReceive();
  if (!barrier) return;
  for (const int64_t account : accounts) DoListAccountAllMails(account, barrier, cloud_sync);
  RefreshCurrentMailbox();
  CheckProxyValidity();
}

void MailPage::ReceiveAccount(int64_t account) {
  const Barrier barrier = BeginReceive();
  if (!barrier) return;
  DoListAccountAllMails(account, barrier, false);
  RefreshCurrentMailbox();
  CheckProxyValidity();
}

// Starts the work of one account and returns; the copies of barrier in the callbacks keep the
// fetch open. An account that needs its login first is only logged in, and the others have each
// watched folder listed.
void MailPage::DoListAccountAllMails(int64_t account, const Barrier& barrier, bool cloud_sync) {
  LOG(INFO) << "DoListAccountAllMails: AccountId=" << account;
  constexpr int kPriority = 1;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  // Shared by the callbacks of this account, so that the first failure reported silences the rest.
  // Each fetch begins with a new one.
  const auto told = std::make_shared<bool>(false);
  if (entity::TraitsOf(meta->type).keeps_folders && !cache::GetAccountConfig(account)->Authentication) {
    // Its mails come with the login.
    return qx::LogIn(account, kPriority,
                     weak_.Bind([this, barrier, key = meta->key(), cloud_sync, told](const shared::ErrorPtr& error) {
                       error ? OnListFailed(key, error, cloud_sync, told) : OnAccountVerifyResult(key, nullptr);
                     }));
  }
  qx::LetLoginBeTried(account);
  for (const entity::Mailbox& mailbox : qx::MailboxUtil::GetWatchedMailboxes(account)) {
    qx::ListNewMails(
        mailbox, {}, qx::kAllMails, kPriority,
        weak_.Bind([this, barrier, key = meta->key(), cloud_sync, told](
                       const shared::ErrorPtr& error, const entity::MailMetas&, const qx::ListMailResult&) {
          if (error && !*told) OnListFailed(key, error, cloud_sync, told);
        }));
  }
}

// One message for all folders of an account.
void MailPage::OnListFailed(const entity::AccountKey& account, const shared::ErrorPtr& error, bool cloud_sync,
                            const std::shared_ptr<bool>& told) {
  // Captures no page, because the checks of network and proxy below answer later, when the page
  // may be gone.
  const auto tell = [cloud_sync](const std::string& text_id) { ShowErrorTips(cloud_sync, text_id); };
  const mail::Meaning meaning = mail::MeaningOf(error);
  // What a server refuses concerns one folder, which may be gone.
  if (meaning == mail::Meaning::kRefused || mail::CodeOf(error) == mail::ErrorCode::Cancelled) return;
  // The account may have been removed while the answer was on its way. The returns up to here
  // leave told false, so a refused folder does not use up the account's one message.
  if (!cache::GetAccountMeta(account.id)) return;
  *told = true;
  if (meaning != mail::Meaning::kNoConnection) {
    // A failed login brings its own prompt; the tip is for the failures that PromptIfVerifyFailed
    // does not take.
    if (!PromptIfVerifyFailed(account, error)) tell(DescribeMissingMails(account.id, error));
    return;
  }
  // Without a connection the cause is sought from near to far: first the network, then the proxy,
  // and if both hold the server is named.
  shared::IsNetDisconnection([tell](bool down) {
    if (down) return tell("TOOLTIP_MAIN_NET_BROKEN");
    CheckProxyValidity([tell](ProxyValidity proxy) {
      tell(proxy == ProxyValidity::kBroken ? "TOOLTIP_MAIN_PROXY_DISCONNECTED" : "STRID_MAIL_READ_ERROR_LINK_SERVER");
    });
  });
}

// Mails that are being sent.

// A plane shows where the mail went, when it comes from a window and somebody can see it.
void MailPage::OnSendingStarted() {
  MainWindowBase* const window = GetMainWindow();
  // The test of window comes first, since the others use it.
  const bool seen = window && window->IsCurrentTab(kTabMail) && platform::IsVisible(window->GetHandle()) &&
                    platform::GetState(window->GetHandle()) != platform::WindowState::kMinimized;
  // It hides while its mail goes to the outbox.
  const auto composes = WindowsManager::GetInstance()->GetWindowsByName("MailWriteWindow");
  const auto compose = std::ranges::find_if(
      composes, [](const WindowEx* one) { return one->GetHandle() && !platform::IsVisible(one->GetHandle()); });
  // Who writes another mail goes on with that: behind this window he would type into the list.
  const bool writes = std::ranges::any_of(composes, [](const WindowEx* one) {
    return platform::IsVisible(one->GetHandle()) &&
           platform::GetState(one->GetHandle()) != platform::WindowState::kMinimized;
  });
  // Without a flight the indicators go straight to sending.
  if (!seen || writes || compose == composes.end()) return BeginSending();
  const Rect place = platform::GetRect((*compose)->GetHandle());
  // The flight starts from the middle of the compose window: a window from 100 to 900 across and
  // 50 to 650 down gives 500, 350.
  LetPlaneFly({(place.left + place.right) / 2, (place.top + place.bottom) / 2});
}

void MailPage::LetPlaneFly(Point from) {
  constexpr int kPlane = 128, kLanded = 32;  // the window that flies, and what is left of it
  Window* const window = GetWindow();
  // Not tested for null, because OnSendingStarted calls this only after it has found the main
  // window.
  GetMainWindow()->ActivateWindow();
  for (SendingState* sending : sending_) {
    sending->SetResultState(SendingState::kNoResult);
    sending->ShowSuccess(false);
    // An indicator that is still busy with an earlier mail keeps its state and does not go back to
    // flying.
    if (sending->GetSendingState() == SendingState::kIdle) sending->SetSendingState(SendingState::kFlying);
  }
  // With the column expanded the plane lands by the pin, otherwise by the search button of the
  // list.
  const Control* const target = FindSubControl(columns_->IsExpanded() ? "box_pin" : "ml_search");
  const Point mark =
      platform::ToScreen(window->GetHandle(), {target->GetPos().left - window->ScaleInt(31), window->ScaleInt(8)});
  // The flying window is larger than the plane that is left, so its corner is moved back by half
  // the difference. At scale 1 this is (128 - 32) / 2 = 48, which puts the small plane's corner
  // exactly on the mark.
  const int inset = (kPlane - window->ScaleInt(kLanded)) / 2;
  ShowSendingAnimation({from.x - kPlane / 2, from.y - kPlane / 2}, {mark.x - inset, mark.y - inset}, weak_.Bind([this] {
    for (SendingState* sending : sending_) {
      // Only those that were idle at the start are flying, so the others do not fade in again.
      if (sending->GetSendingState() == SendingState::kFlying) sending->FadeInPlane();
    }
  }),
                       weak_.Bind([this] {
                         for (SendingState* sending : sending_) {
                           sending->SetSendingState(SendingState::kSending);
                           sending->StartProgress();
                         }
                       }));
}

void MailPage::BeginSending() {
  for (SendingState* sending : sending_) {
    // Clears the result of the mail sent before, which would otherwise stand beside the new
    // progress.
    sending->SetResultState(SendingState::kNoResult);
    sending->ShowSuccess(false);
    sending->SetSendingState(SendingState::kSending);
    sending->StartProgress();
  }
}

// The bar is full only when the server has said so.
void MailPage::OnSendProgress(int64_t done, int64_t total, int64_t percent) {
  constexpr int64_t kAlmost = 99;
  for (SendingState* sending : sending_) {
    sending->SetCount(static_cast<int>(done), static_cast<int>(total));
    sending->SetResultState(SendingState::kNoResult);
    // A percent of 100 is shown as 99; OnSendFinished completes the bar.
    sending->SetProgress(static_cast<int>(std::min(percent, kAlmost)));
  }
}

void MailPage::OnSendFinished(const std::vector<qx::SendMailResult>& results) {
  // One success is enough: of three results with two errors, the outcome is kSomeSent. An empty
  // list counts as all failed.
  const bool some_sent = std::ranges::any_of(results, [](const qx::SendMailResult& result) { return !result.error; });
  for (SendingState* sending : sending_) {
    sending->SetResultState(some_sent ? SendingState::kSomeSent : SendingState::kAllFailed);
    if (some_sent) {
      sending->CompleteProgress();
    } else {
      sending->Finish();
      // Back to idle, so that the next mail can put the indicator into the flying state again.
      sending->SetSendingState(SendingState::kIdle);
    }
  }
}

}  // namespace ui
