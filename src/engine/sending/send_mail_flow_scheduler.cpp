/*
 * Keeps a queue of outgoing mails for each account and takes every task to its end as sent or
 * failed. RunNext picks a task, StartTask notes the beginning in the storage, DidBeginSending runs
 * a flow, and Conclude passes the outcome to SaveMailAsSent or SaveMailError, after which DidSave
 * turns to the next. An outcome in doubt first goes through LookForCopy. Storage is used on QX_DB
 * and the queues on the main thread, where results return through weak_. Once the tasks of all
 * accounts have ended, Report tells the observers and empties the queues.
 */
#include "engine/sending/send_mail_flow_scheduler.h"

#include <algorithm>

#include "engine/contacts/local_contacts_flow.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/missing_folders.h"
#include "engine/sending/send_failure.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/uplink/uplink_service.h"
#include "engine/usage/mail_statistics.h"
#include "entity/account_traits.h"
#include "entity/send_state.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SendMailFlowScheduler";

bool ContainsUpload(const SendMailTask& task) {
  const auto changes = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(task.mail->meta->account_id);
  return changes->Contains(entity::kSaveDraft, task.draft_id);
}

bool IsDraftBeingUploaded(const SendMailTask& task) {
  // A draft_id of 0 means that there is no draft. was_held_back lets a task wait once at most:
  // without it, a task released by the time limit would be held back again while its upload is
  // still queued.
  return task.draft_id != 0 && !task.was_held_back && ContainsUpload(task);
}

template <class... Parameters, class... Args>
void Notify(std::function<void(Parameters...)> notify::SendNotification::Observer::*event, const Args&... args) {
  notify::SendNotification::GetList()->Notify(event, args...);
}

void ShowFailure(const entity::MailMeta& mail, const SendFailure& failure) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(mail.account_id);
  // Without its account the mail has nobody to be told, so no window opens.
  if (!account) return;
  const SendFailureWindows& windows = GetSendFailureWindows();
  const bool is_login_refused = failure.kind == entity::kLoginRefused;
  // The login window takes the place of the failure window where it is set. The notification below
  // goes out for a refused login in both cases.
  if (is_login_refused && windows.ask_login) {
    windows.ask_login(mail.account_id, mail.LocalId);
  } else if (windows.show) {
    windows.show(mail.account_id, mail.LocalId, mail.Subject, failure);
  }
  if (!is_login_refused) return;
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kLoginFailed, *account);
}

}  // namespace

void SendMailFlowScheduler::Send(const entity::MailPtr& mail, int64_t draft_id, const std::string& verify_code) {
  const entity::MailKey key = mail->meta->key();
  Tasks& tasks = queues_[key.account_id];
  // A mail that is queued and has not failed is not added twice, so a second request changes
  // nothing, not even its verify_code. After a failure a new task is added; the failed one stays
  // in the queue, and its result is reported, too.
  const bool known = std::ranges::any_of(tasks, [&](const TaskPtr& task) {
    return task->mail->meta->LocalId == key.mail_id && task->state != SendMailTask::kFailed;
  });
  if (!known) {
    auto task = std::make_shared<SendMailTask>();
    task->mail = mail;
    task->draft_id = draft_id;
    task->verify_code = verify_code;
    tasks.push_back(std::move(task));
  }
  RunNext(key.account_id);
}

void SendMailFlowScheduler::RunNext(int64_t account) {
  if (const auto queue = queues_.find(account); queue != queues_.end()) {
    // Finds the first task that waits or runs. If it runs, nothing is started, and the mails
    // behind it wait their turn. Pending tasks are passed over, so a draft that is still on its
    // way does not hold up the mails behind it.
    const auto next = std::ranges::find_if(queue->second, [](const TaskPtr& task) {
      return task->state == SendMailTask::kWaiting || task->state == SendMailTask::kRunning;
    });
    if (next != queue->second.end() && (*next)->state == SendMailTask::kWaiting) {
      const TaskPtr task = *next;
      if (IsDraftBeingUploaded(*task)) {
        HoldBack(task);
      } else {
        StartTask(task);
      }
    }
  }
  // Progress goes first, because Report may empty the queues it is counted from.
  ReportProgress();
  Report();
}

// The draft is deleted when the mail is sent, and that is simpler while no copy of it is on its way to the server.
void SendMailFlowScheduler::HoldBack(const TaskPtr& task) {
  constexpr int64_t kLongestWaitMs = 10'000;
  const int64_t account = task->mail->meta->account_id;
  LOG(INFO) << "Send mail task pending, draft_id " << task->draft_id;
  task->state = SendMailTask::kPending;
  task->was_held_back = true;
  // The wait can end in three ways: the upload leaves the cache, the uplink loop is done, or ten
  // seconds have passed. Whichever comes later finds the task no longer pending and leaves it
  // alone.
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->SetRemovedCallback(
      weak_.Bind([this, account](bool, const storage::SyncCache::Changes&) { RunPendingTasks(account, false); }));
  const std::function<void()> run = weak_.Bind([this, account] { RunPendingTasks(account, true); });
  StartSyncUplinkLoop(account, 2, run);
  // Thousands of changes may be queued before it, or the server does not answer.
  shared::PostDelayedTask(shared::QX_MAIN, run, kLongestWaitMs);
}

// all: whatever is queued. What was not uploaded by now will be found deleted.
void SendMailFlowScheduler::RunPendingTasks(int64_t account, bool all) {
  const auto queue = queues_.find(account);
  // The timer may fire long after Report has emptied the queues.
  if (queue == queues_.end()) return;
  bool any = false;
  for (const TaskPtr& task : queue->second) {
    if (task->state != SendMailTask::kPending || (!all && ContainsUpload(*task))) continue;
    LOG(INFO) << "Send mail task run again. id " << task->draft_id;
    task->state = SendMailTask::kWaiting;
    any = true;
  }
  // Outside the loop, since RunNext can lead to Report, which clears the queue that the loop walks
  // through.
  if (any) RunNext(account);
}

void SendMailFlowScheduler::StartTask(const TaskPtr& task) {
  task->state = SendMailTask::kRunning;
  // The mail came from the caller, who may share it, so SentId is written to a copy. The meta is
  // copied apart because a copy of the mail alone would still point to the same one.
  const auto mail = std::make_shared<entity::Mail>(*task->mail);
  mail->meta = std::make_shared<entity::MailMeta>(*task->mail->meta);
  // By this the server's own copy is known.
  if (entity::TraitsOf(mail->meta->account_kind).may_file_sent_mails) mail->meta->SentId = platform::NewGuid();
  task->mail = mail;
  shared::PostTaskForResult(
      shared::QX_DB,
      [key = mail->meta->key(), sent_id = mail->meta->SentId, meets = mail->GetCalendarContent() != nullptr] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
        if (!storage) return Begun::kNotThere;
        // The mark is set before the mail can leave, so that a meeting is not forgotten if the
        // program ends right after the sending. EnterSentMeetings passes over marked mails that
        // are still in the outbox.
        if (meets && !storage->property_provider()->SetMeetingToEnter(key.mail_id, true)) return Begun::kNotStored;
        if (storage::BeginSending(storage, key.mail_id, sent_id)) return Begun::kYes;
        // BeginSending fails both for a mail that is gone and for a disk that takes nothing. A
        // mail that is still queued means the latter, and the step is repeated; otherwise the task
        // ends.
        return storage::IsQueued(storage, key.mail_id) ? Begun::kNotStored : Begun::kNotThere;
      },
      weak_.Bind([this, task](Begun begun) { DidBeginSending(task, begun); }));
}

void SendMailFlowScheduler::DidBeginSending(const TaskPtr& task, Begun begun) {
  // While the storage worked, OnAccountEvent may have ended the task.
  if (task->ended()) return;
  if (begun == Begun::kNotStored) {
    constexpr int kSilentDelays = 3;
    // The user is told at the third failure, about four seconds after the first with pauses of
    // two. The comparison is for equality, so the window opens once, while the attempts go on.
    if (++task->delays == kSilentDelays) {
      ShowFailure(*task->mail->meta, {.reason = kNotStoredReason, .page = SendFailure::kOther});
    }
    return RepeatLater(task, &SendMailFlowScheduler::StartTask);
  }
  const entity::MailKey key = task->mail->meta->key();
  // No window is shown for this: the mail is no longer there to be sent, and the task just ends
  // with a logged error.
  if (begun == Begun::kNotThere) {
    task->error = shared::MakeLogicError(0, kName, "The mail is not in the outbox.");
    LOG(WARNING) << "Mail " << key.mail_id << " of account " << key.account_id << " is not sent: " << task->error;
    return SaveMailError(task);
  }
  auto made = MailServer::Of(task->mail->meta->account_kind)->MakeSendMailFlow(task->mail);
  if (!made.flow) {
    LOG(ERROR) << "Send mail scheduler nonsupport account type.";
    return OnFlowFinished(task, made.refusal);
  }
  task->flow = std::move(made.flow);
  task->flow->verify_code = task->verify_code;
  // A plain pointer will do, since the task owns the flow and the flow owns this callback. A
  // shared one would close a circle, and neither would be freed.
  task->flow->progress_callback = [this, task = task.get()](int64_t percent) { OnFlowProgress(task, percent); };
  // Runs on QX_DB, so it captures the key and neither the scheduler nor the task, which belong to
  // the main thread.
  task->flow->taken_callback = [key] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
    if (!storage || !storage::RecordSent(storage, key.mail_id)) {
      LOG(ERROR) << "Mail " << key.mail_id << " was sent, but is not recorded as sent";
    }
  };
  // Weak for the same reason of the circle. The locked pointer keeps the task alive during the
  // call, in which Conclude deletes the flow.
  task->flow->finish_callback = [this, owner = std::weak_ptr(task)](const shared::ErrorPtr& error) {
    OnFlowFinished(owner.lock(), error);
  };
  // Must stay the last step: Run may finish at once, as for an account that does not exist, and
  // the flow is then deleted before Run returns.
  task->flow->Run();
}

void SendMailFlowScheduler::OnFlowProgress(SendMailTask* task, int64_t percent) {
  task->progress = percent;
  ReportProgress();
}

void SendMailFlowScheduler::OnFlowFinished(const TaskPtr& task, const shared::ErrorPtr& error) {
  if (!IsInDoubt(error)) return Conclude(task, error);
  task->in_doubt_since = platform::TicksMs();
  LookForCopy(task, error);
}

// Nothing is said before it is known, or nobody could tell for long.
void SendMailFlowScheduler::LookForCopy(const TaskPtr& task, const shared::ErrorPtr& doubtful) {
  // The flow does the looking, so nothing can be done once OnAccountEvent has deleted it.
  if (task->ended() || !task->flow) return;
  task->flow->LookForCopy(weak_.Bind([=, this](const shared::ErrorPtr& error, bool is_there) {
    if (!task->ended()) DidLookForCopy(task, doubtful, !error, is_there);
  }));
}

void SendMailFlowScheduler::DidLookForCopy(const TaskPtr& task, const shared::ErrorPtr& doubtful, bool asked,
                                           bool is_there) {
  constexpr int kMostLooks = 2;  // a server may need a moment to file it
  constexpr int64_t kPauseMs = 3000, kLongestMs = 120'000;
  // A copy on the server proves that the mail arrived, so the doubtful error is dropped and the
  // task succeeds.
  if (is_there) return Conclude(task, nullptr);
  // A look counts when the server could be asked. Two looks without a find, three seconds apart,
  // end the matter; with no connection, the attempts go on until more than 120 seconds have passed
  // since the doubt arose. Then the user hears of the doubt.
  if (asked) ++task->looks;
  if (task->looks == kMostLooks || platform::TicksMs() - task->in_doubt_since > kLongestMs) {
    return Conclude(task, doubtful);
  }
  shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind([=, this] { LookForCopy(task, doubtful); }), kPauseMs);
}

void SendMailFlowScheduler::Conclude(const TaskPtr& task, const shared::ErrorPtr& error) {
  // This may run inside the flow's own callback. Finish is prepared for that and touches no member
  // afterwards.
  task->flow.reset();
  task->error = error;
  const entity::MailMeta& mail = *task->mail->meta;
  if (!error) {
    LOG(INFO) << "Send mail success, account: " << mail.account_id;
    CountSentMail(mail);
    SaveMailAsSent(task);
    return SaveSentCalendar(*task->mail);
  }
  LOG(ERROR) << "Send mail error, <" << mail.account_id << "," << mail.LocalId << ">";
  ++shown_failures_;
  // Shown here and not in SaveMailError, which may be repeated and would open the window again
  // each time.
  ShowFailure(mail, DescribeSendFailure(*error));
  SaveMailError(task);
}

void SendMailFlowScheduler::SaveMailAsSent(const TaskPtr& task) {
  struct Filed {
    // These defaults stand when the storage is gone: the step counts as done, for a repetition
    // could not succeed.
    bool recorded = true, all = true;
    storage::MailChanges changes;
  };
  const entity::AccountKey account{task->mail->meta->account_id, task->mail->meta->account_kind};
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, mail = task->mail->meta->LocalId] {
        Filed filed;
        storage::AccountStorage* const storage = storage::GetAccountStorage(account.id);
        if (!storage) return filed;
        // taken_callback may have recorded it already, but it can only log a failure, while a
        // failure here leads to a repetition. A mail that was found by LookForCopy is recorded
        // here as well.
        filed.recorded = storage::RecordSent(storage, mail);
        filed.all = storage::FileSentMails(storage, &filed.changes);
        storage::SettleWithdrawnMails(storage, &filed.changes);
        return filed;
      },
      weak_.Bind([this, task, account](const Filed& filed) {
        PublishMailChanges(account.id, filed.changes);
        if (!filed.recorded) return RepeatLater(task, &SendMailFlowScheduler::SaveMailAsSent);
        if (!filed.all) MakeMissingFolders(account.id);  // makes the folder, and files what waits for it
        const entity::Mailbox drafts = cache::GetMailboxByType(account.id, entity::kDrafts);
        // The server's copy of a scheduled mail lies among the drafts, so that folder is listed to
        // find it.
        if (task->mail->meta->IsScheduleDelivery() && !drafts.Id.empty()) ListNewMails(drafts, {}, kAllMails, 2, {});
        SentAutoSaveManager::GetInstance()->OnMailSent(account.id, task->mail->meta->LocalId);
        DidSave(task, true);
      }));
}

void SendMailFlowScheduler::SaveMailError(const TaskPtr& task) {
  struct Stored {
    // If the storage is gone, both stay false, and the task ends without a repetition and without
    // a change of state in the mail list.
    bool success = false, is_queued = false;
    storage::MailChanges changes;
  };
  const entity::MailMeta& mail = *task->mail->meta;
  shared::PostTaskForResult(
      shared::QX_DB,
      [key = mail.key(), failure = DescribeSendFailure(*task->error)] {
        Stored stored;
        storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
        if (!storage) return stored;
        stored.success =
            storage::RecordSendFailure(storage, key.mail_id, failure.reason, &stored.changes, failure.kind);
        // Tells a failed write from a mail that is no longer queued. The first is tried again; the
        // second has no state left to store.
        stored.is_queued = !stored.success && storage::IsQueued(storage, key.mail_id);
        storage::SettleWithdrawnMails(storage, &stored.changes);
        return stored;
      },
      weak_.Bind([this, task](const Stored& stored) {
        PublishMailChanges(task->mail->meta->account_id, stored.changes);
        if (stored.is_queued) return RepeatLater(task, &SendMailFlowScheduler::SaveMailError);
        DidSave(task, stored.success);
      }));
}

// shown: the mail list has it with its state.
void SendMailFlowScheduler::DidSave(const TaskPtr& task, bool shown) {
  if (task->ended()) return;
  const entity::MailKey key = task->mail->meta->key();
  // The error that Conclude or DidBeginSending left in the task decides between the two ends.
  task->state = task->error ? SendMailTask::kFailed : SendMailTask::kSent;
  if (shown) NotifySendStatus({{key, task->error ? entity::kSendFailed : entity::kSendDone}});
  RunNext(key.account_id);
}

// Repeats a whole step every two seconds, without a limit, until the storage takes it or the task
// ends. The task stays in kRunning meanwhile, so RunNext does not pass it to start a mail behind
// it.
void SendMailFlowScheduler::RepeatLater(const TaskPtr& task, void (SendMailFlowScheduler::*step)(const TaskPtr& task)) {
  constexpr int64_t kPauseMs = 2000;
  const std::function<void()> repeat = weak_.Bind([=, this] {
    if (!task->ended()) (this->*step)(task);
  });
  shared::PostDelayedTask(shared::QX_MAIN, repeat, kPauseMs);
}

void SendMailFlowScheduler::ReportProgress() {
  // Failed tasks are left out. With three mails, one sent at 100, one at 50 and one waiting at 0,
  // the report is mail 2 of 3 at 50 percent.
  int64_t finished = 0, total = 0, sum = 0;
  for (const auto& [account, tasks] : queues_) {
    for (const TaskPtr& task : tasks) {
      if (task->state == SendMailTask::kFailed) continue;
      ++total;
      finished += task->state == SendMailTask::kSent;
      sum += task->progress;
    }
  }
  // The limit matters when the last mail is sent, as finished + 1 would exceed the total. With no
  // tasks left to count, all three values are 0, and nothing is divided.
  const int64_t current = std::min(finished + 1, total), percent = total > 1 ? sum / total : sum;
  // A copy, since a callback may add or remove observers while the loop runs.
  const std::vector<SendMailObserver> observers = observers_;
  for (const SendMailObserver& observer : observers) {
    if (observer.progress_callback) observer.progress_callback(current, total, percent);
  }
  Notify(&notify::SendNotification::Observer::OnSendProgress, current, total, percent);
}

void SendMailFlowScheduler::Report() {
  std::vector<SendMailResult> results;
  for (const auto& [account, tasks] : queues_) {
    for (const TaskPtr& task : tasks) {
      // A single unfinished task, of whatever account, puts off the report for them all.
      if (!task->ended()) return;
      results.push_back({task->mail, task->error});
    }
  }
  if (results.empty()) return;
  LOG(INFO) << "Send mail scheduler report all.";
  // Whoever hears of it may send the next mail.
  queues_.clear();
  // Taken out before the calls, so these observers hear of one report. One that is added during a
  // callback belongs to the next round.
  const std::vector<SendMailObserver> observers = std::exchange(observers_, {});
  for (const SendMailObserver& observer : observers) {
    if (observer.report_callback) observer.report_callback(results);
  }
  Notify(&notify::SendNotification::Observer::OnSendReport, results);
  entity::MailMetas sent;
  // Recipients of failed mails are not remembered as contacts.
  for (const SendMailResult& result : results) {
    if (!result.error) sent.push_back(result.mail->meta);
  }
  RememberContactsOfSentMails(sent);
}

// Ends the account's open tasks at once, with no window and nothing stored. Steps that are still
// on their way find the task ended and stop.
void SendMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const auto queue = queues_.find(account.id);
  if (queue == queues_.end()) return;
  for (const TaskPtr& task : queue->second) {
    if (task->ended()) continue;
    task->flow.reset();
    task->state = SendMailTask::kFailed;
    task->error = MakeNoAccountError(kName);
  }
  // Called directly, as this queue has nothing left to start, while the report may have waited for
  // just these tasks.
  Report();
}

}  // namespace qx
