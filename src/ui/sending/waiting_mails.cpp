/*
 * Runs a loop for each account: wait, look in the database for waiting mails, ask the server, then
 * wait again for longer. The mails go to the send callback only after the server has answered
 * without an error. Try cuts the wait short when an account is verified or the network is back,
 * while TryLater starts the loop gently. Both the timer and the length of the pause are kept by
 * account.
 */
#include "ui/sending/waiting_mails.h"

#include <algorithm>

#include "engine/accounts/log_in.h"
#include "model/cache/accounts.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"

namespace ui {
namespace {

constexpr int64_t kPauseMs = 15'000, kLongestSilenceMs = 120'000, kLongestPauseMs = 600'000;

}  // namespace

WaitingMails::WaitingMails(std::function<void(int64_t account, const Mails& mails)> send) : send_(std::move(send)) {
  accounts_.OnAccountVerified = [this](const entity::AccountMeta& account) { Try(account.id); };
  network_.network_status_changed = [this](bool offline) {
    if (!offline) std::ranges::for_each(cache::GetAccountIds(), std::bind_front(&WaitingMails::Try, this));
  };
  std::ranges::for_each(cache::GetAccountIds(), std::bind_front(&WaitingMails::TryLater, this));
}

void WaitingMails::Try(int64_t account) {
  Attempts& attempts = attempts_[account];
  // The pause starts afresh, and the timer is stopped so that it does not ask a second time.
  attempts.pause = 0;
  attempts.next.Stop();
  AskServer(account);
}

void WaitingMails::TryLater(int64_t account) {
  Attempts& attempts = attempts_[account];
  // A wait that has begun is kept, so a row of failures cannot push the next attempt further and
  // further away.
  if (attempts.next.IsRunning()) return;
  attempts.next.Start(std::max(attempts.pause, kPauseMs), [this, account] { AskServer(account); });
}

void WaitingMails::Find(int64_t account, std::function<void(const Mails& mails)> found) {
  const auto find = [account] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage ? storage::FindWaitingMails(storage) : Mails();
  };
  shared::PostTaskForResult(shared::QX_DB, find, weak_.Bind(std::move(found)));
}

void WaitingMails::AskServer(int64_t account) {
  Find(account, [this, account](const Mails& mails) {
    // Nothing waits, so no timer is started and the loop rests until the next Try or TryLater.
    if (mails.empty()) return void(attempts_[account].pause = 0);
    qx::CheckSending(account,
                     weak_.Bind([this, account](const shared::ErrorPtr& error) { DidAskServer(account, error); }));
  });
}

// The user may have cancelled some meanwhile.
void WaitingMails::DidAskServer(int64_t account, const shared::ErrorPtr& error) {
  int64_t& pause = attempts_[account].pause;
  // They may fail although their server answers.
  pause = std::clamp(2 * pause, kPauseMs, error ? kLongestSilenceMs : kLongestPauseMs);
  TryLater(account);  // also for those on which he is writing now
  if (!error) Find(account, std::bind_front(send_, account));
}

}  // namespace ui
