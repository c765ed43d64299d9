#include "engine/sending/schedule_mail_checker.h"

#include <algorithm>

#include "engine/lock/app_locker.h"
#include "engine/sending/mail_send_service.h"
#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {
namespace {

using Rows = std::vector<storage::ScheduledMail>;

constexpr int64_t kTickMs = 10000, kDayMs = 86'400'000;

// Null: it is none, or is none any more.
entity::MailMetaPtr FindDraft(const storage::AccountStorage& storage, int64_t mail_id) {
  entity::MailMetaPtr mail;
  if (!storage.mailmeta_provider()->GetMailMeta(mail_id, &mail) || !mail) return nullptr;
  entity::Mailbox folder;
  const bool is_draft =
      storage::IsLocalDraftMailbox(storage.account(), mail->Mailbox) ||
      (storage.mailbox_provider()->GetMailbox(mail->Mailbox, &folder) && folder.Type == entity::kDrafts);
  return is_draft ? mail : nullptr;
}

// The store has the last word: a draft that was deleted, moved away, sent or saved without a time waits no more. QX_DB.
Rows ReadWaitingMails(int64_t account) {
  const storage::AccountStorage* storage = storage::GetAccountStorage(account);
  Rows rows;
  if (!storage || !storage->schedule_mail_provider()) return rows;
  storage->schedule_mail_provider()->GetAll(&rows);
  std::erase_if(rows, [&](const storage::ScheduledMail& row) { return !FindDraft(*storage, row.mail_id); });
  return rows;
}

// The mail server has noted a later time. On a computer that another system shares a clock starts so, until it is set:
// a mail that waits again then would go out at once, long after the user was told that it did not. QX_DB.
bool IsClockBehind(storage::AccountStorage* storage) {
  constexpr int64_t kClocksDiffer = 1'800'000;  // ms
  const std::string inbox = storage::FindMailboxOfType(storage, entity::kInbox).Id;
  entity::MailMetas newest;
  return storage->mailmeta_provider()->GetMailsOfMailbox(inbox, 0, 1, 0, &newest) && !newest.empty() &&
         newest.front()->ReceivedDate > platform::NowMs() + kClocksDiffer;
}

// The time of a mail that has missed it is kept with a minus once the user knows: the clock may have been ahead. It
// waits again when the time is still to come, and the clock neither behind nor one that has lost its date. QX_DB.
Rows ReviveMissedMails(int64_t account) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Rows rows;
  if (!storage || !storage->schedule_mail_provider()) return rows;
  storage->schedule_mail_provider()->GetAll(&rows);
  std::erase_if(rows, [&](const storage::ScheduledMail& row) {
    if (row.time >= 0 || -row.time <= platform::NowMs()) return true;
    const entity::MailMetaPtr draft = FindDraft(*storage, row.mail_id);
    return !draft || draft->LocalReceivedDate > platform::NowMs() + kDayMs;
  });
  if (rows.empty() || IsClockBehind(storage)) return {};
  for (storage::ScheduledMail& row : rows) {
    row.time = -row.time;
    storage->schedule_mail_provider()->Set(row.mail_id, row.time);
  }
  return rows;
}

// With those that are no drafts now but may be put back before their time. QX_DB.
Rows LoadSchedule(int64_t account) {
  const storage::AccountStorage* storage = storage::GetAccountStorage(account);
  Rows rows;
  if (!storage || !storage->schedule_mail_provider()) return rows;
  ReviveMissedMails(account);
  storage->schedule_mail_provider()->GetAll(&rows);
  std::vector<int64_t> given_up;
  std::erase_if(rows, [&](const storage::ScheduledMail& row) {
    if (row.time > platform::NowMs() || FindDraft(*storage, row.mail_id)) return false;
    given_up.push_back(row.mail_id);
    return true;
  });
  if (!given_up.empty()) storage->schedule_mail_provider()->Delete(given_up);
  std::erase_if(rows, [](const storage::ScheduledMail& row) { return row.time < 0; });
  return rows;
}

// QX_DB.
void RememberMissedMails(const std::vector<entity::MailKey>& mails) {
  for (const entity::MailKey& mail : mails) {
    const storage::AccountStorage* storage = storage::GetAccountStorage(mail.account_id);
    Rows rows;
    if (!storage || !storage->schedule_mail_provider()->GetAll(&rows)) continue;
    const auto row = std::ranges::find(rows, mail.mail_id, &storage::ScheduledMail::mail_id);
    if (row != rows.end() && row->time > 0) storage->schedule_mail_provider()->Set(mail.mail_id, -row->time);
  }
}

// QX_DB
bool IsAnyWaiting(const std::map<int64_t, std::map<int64_t, int64_t>>& mails_by_account) {
  for (const auto& [account, mails] : mails_by_account) {
    for (const storage::ScheduledMail& row : ReadWaitingMails(account)) {
      if (mails.contains(row.mail_id)) return true;
    }
  }
  return false;
}

}  // namespace

ScheduleMailChecker::ScheduleMailChecker() {
  clock_events_.OnTimeChanged = [this] {
    for (const auto& [id, schedule] : accounts_) {
      shared::PostTaskForResult(shared::QX_DB, std::bind_front(ReviveMissedMails, id),
                                weak_.Bind([this, id](const Rows& rows) { DidLoad(id, rows); }));
    }
  };
}

void ScheduleMailChecker::AddAccount(entity::AccountKey account) {
  if (entity::TraitsOf(account.kind).sends_at_time || !accounts_.try_emplace(account.id).second) return;
  LOG(INFO) << "Load start account " << account.id;
  shared::PostTaskForResult(shared::QX_DB, std::bind_front(LoadSchedule, account.id),
                            weak_.Bind([this, id = account.id](const Rows& rows) { DidLoad(id, rows); }));
}

void ScheduleMailChecker::Stop(int64_t account) {
  VLOG(1) << "Stop account " << account;
  accounts_.erase(account);
  std::erase_if(outdated_, [account](const entity::MailKey& mail) { return mail.account_id == account; });
}

void ScheduleMailChecker::DidLoad(int64_t account, const Rows& rows) {
  LOG(INFO) << "Load finish account " << account << " count " << rows.size();
  if (!accounts_.contains(account)) return;
  const size_t outdated_before = outdated_.size();
  for (const auto& [mail, time] : rows) {
    if (time > platform::NowMs()) {
      Add(account, mail, time);
    } else {
      outdated_.push_back({account, mail});
    }
  }
  LOG(INFO) << "Load outdated mails count " << outdated_.size() - outdated_before;
  CleanOutdatedMails();
}

void ScheduleMailChecker::SetOutdatedCallback(OutdatedCallback callback) {
  outdated_callback_ = std::move(callback);
  CleanOutdatedMails();
}

// Their rows stay until the user can be told: after a run in which he cannot, the next one finds them again.
void ScheduleMailChecker::CleanOutdatedMails() {
  const OutdatedCallback tell = outdated_callback_;
  if (!tell || outdated_.empty()) return;
  if (AppLocker* locker = AppLocker::GetInstance(); locker->IsLocked()) {
    return locker->GetUnlockTasksExecuter()->AddTask(weak_.Bind([this] { CleanOutdatedMails(); }), shared::QX_MAIN);
  }
  shared::PostTaskToDb([mails = outdated_] { RememberMissedMails(mails); });
  tell(std::exchange(outdated_, {}));
}

void ScheduleMailChecker::Add(int64_t account, int64_t mail, int64_t time_ms) {
  VLOG(1) << "Add schedule mail account " << account << " mail " << mail << " schedule on " << time_ms;
  if (!accounts_.contains(account) || mail == 0) return;
  accounts_[account].mails[mail] = time_ms;
  std::erase(outdated_, entity::MailKey{account, mail});
  if (!timer_.IsRunning()) timer_.StartRepeating(kTickMs, [this] { Tick(); });
}

void ScheduleMailChecker::Suspend(int64_t account, int64_t mail) {
  VLOG(1) << "Suspend account " << account << " mail " << mail;
  if (accounts_.contains(account)) accounts_[account].suspended.insert(mail);
}

void ScheduleMailChecker::Resume(int64_t account, int64_t mail) {
  VLOG(1) << "Resume account " << account << " mail " << mail;
  if (accounts_.contains(account)) accounts_[account].suspended.erase(mail);
}

// A computer that wakes up has no network yet: the mails would only fail.
void ScheduleMailChecker::Tick() {
  if (probe_() == platform::ConnectionType::kNone) return;
  for (auto& [account, schedule] : accounts_) {
    std::set<int64_t> due;
    for (const auto& [mail, time] : schedule.mails) {
      if (time <= platform::NowMs() && !schedule.suspended.contains(mail)) due.insert(mail);
    }
    if (due.empty()) continue;
    VLOG(1) << "Found send mails account " << account << " count " << due.size();
    for (const int64_t mail : due) schedule.mails.erase(mail);
    shared::PostTaskForResult(shared::QX_DB, std::bind_front(ReadWaitingMails, account),
                              weak_.Bind([this, id = account, due](const Rows& rows) { DidConfirm(id, rows, due); }));
  }
  if (std::ranges::all_of(accounts_, [](const auto& entry) { return entry.second.mails.empty(); })) timer_.Stop();
}

void ScheduleMailChecker::DidConfirm(int64_t account, const Rows& waiting, const std::set<int64_t>& due) {
  if (!accounts_.contains(account)) return;
  for (const auto& [mail, time] : waiting) {
    if (!due.contains(mail)) continue;
    if (time > platform::NowMs() || accounts_[account].suspended.contains(mail)) {
      Add(account, mail, time);  // the user came first
    } else {
      ScheduleMailSender(account, mail).Start();
    }
  }
}

// Whatever its time: one that is due waits for the next tick, or for its compose window to close.
bool ScheduleMailChecker::IsEmpty() {
  std::map<int64_t, std::map<int64_t, int64_t>> mails;
  for (const auto& [account, schedule] : accounts_) {
    if (!schedule.mails.empty()) mails[account] = schedule.mails;
  }
  if (mails.empty()) return true;
  bool empty = false;
  platform::RunLoop loop;
  platform::WeakBinder waiting;  // the end of the session ends the loop before the answer
  const auto reply = waiting.Bind([&](bool none) {
    empty = none;
    loop.Quit();
  });
  const auto check = [mails] { return !IsAnyWaiting(mails); };
  if (shared::PostTaskForResult(shared::QX_DB, check, reply)) loop.Run();
  return empty;
}

}  // namespace qx
