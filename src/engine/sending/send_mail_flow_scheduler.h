#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/sending/send_mail_flow.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// Hears of all that is sent until the next report, and no longer.
struct SendMailObserver {
  std::function<void(const std::vector<SendMailResult>& results)> report_callback;
  std::function<void(int64_t current, int64_t total, int64_t percent)> progress_callback;
};

struct SendMailTask {
  enum State { kWaiting, kPending, kRunning, kFailed, kSent };  // pending: until its draft is uploaded
  bool ended() const { return state == kFailed || state == kSent; }

  entity::MailPtr mail;
  int64_t draft_id = 0;     // 0: none
  std::string verify_code;  // that a webmail server asked for
  int64_t progress = 0;     // percent
  State state = kWaiting;
  bool was_held_back = false;  // once is enough, also when the upload failed
  int delays = 0;              // before it began, by a full disk
  int looks = 0;               // for its copy, after its answer was lost
  int64_t in_doubt_since = 0;  // ticks; 0: never
  shared::ErrorPtr error;
  std::shared_ptr<SendMailFlow> flow;  // while it runs, or looks for the copy
};

// Sends what stands in the outbox: of each account one mail after the other. A mail leaves the outbox when the server
// has taken it; all others stay there, with the reason, for the user to send again. Nothing is sent twice.
//
// When all accounts have ended, everybody gets one report.
class SendMailFlowScheduler final : public FlowScheduler {
 public:
  // As WriteMailOutboxFlow has stored it.
  void Send(const entity::MailPtr& mail, int64_t draft_id, const std::string& verify_code);
  void AddObserver(SendMailObserver observer) { observers_.push_back(std::move(observer)); }
  bool IsSending() const { return !queues_.empty(); }  // until the report
  int shown_failures() const { return shown_failures_; }
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  using TaskPtr = std::shared_ptr<SendMailTask>;
  using Tasks = std::deque<TaskPtr>;

  void RunNext(int64_t account);
  void HoldBack(const TaskPtr& task);
  void RunPendingTasks(int64_t account, bool all);
  // The steps of one task, in the order in which they run.
  void StartTask(const TaskPtr& task);
  enum class Begun { kYes, kNotThere, kNotStored };
  void DidBeginSending(const TaskPtr& task, Begun begun);
  void OnFlowProgress(SendMailTask* task, int64_t percent);
  void OnFlowFinished(const TaskPtr& task, const shared::ErrorPtr& error);
  void LookForCopy(const TaskPtr& task, const shared::ErrorPtr& doubtful);
  void DidLookForCopy(const TaskPtr& task, const shared::ErrorPtr& doubtful, bool asked, bool is_there);
  void Conclude(const TaskPtr& task, const shared::ErrorPtr& error);
  void SaveMailAsSent(const TaskPtr& task);
  void SaveMailError(const TaskPtr& task);
  void DidSave(const TaskPtr& task, bool shown);
  // The disk is full, or the like. Whoever goes on all the same loses sight of the mail, or sends it twice.
  void RepeatLater(const TaskPtr& task, void (SendMailFlowScheduler::*step)(const TaskPtr& task));

  void ReportProgress();
  void Report();

  std::map<int64_t, Tasks> queues_;  // by account; emptied by the report
  std::vector<SendMailObserver> observers_;
  int shown_failures_ = 0;  // in this run
  platform::WeakBinder weak_;
};

}  // namespace qx
