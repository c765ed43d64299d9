#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "engine/arrival/bring_home_queue.h"
#include "engine/arrival/disk_idle_detector.h"
#include "engine/frame/flow_table.h"
#include "engine/imap/list_mail_flow_imap.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "platform/system/disk_activity.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

// Mailbox by mailbox, the newest mails first, with their texts; then the texts of mails that were stored without. While
// one page is stored the next one is on its way. It rests while other programs keep the disk busy.
class ListAllImapMailsTaskQueue final : public BringHomeQueue {
 public:
  // The inbox comes first, what was thrown away last. done: once, with an error when the account cannot log in.
  ListAllImapMailsTaskQueue(entity::Mailboxes mailboxes, DoneCallback done);
  void Run() override;

 private:
  void OnTimer();
  bool CanRun() const { return disk_.idle() && !pause_; }
  void Continue();

  // The steps of the listing.
  void ListPage();
  void OnListed(size_t mailbox, const shared::ErrorPtr& error, const ListMailResult& result);

  // The steps of the texts.
  void RunFetchContentTask();
  void OnLocalIds(const std::vector<int64_t>& mails);
  void DidFetchContent(const shared::ErrorPtr& error);

  void CheckServer();
  bool HandleError(const shared::ErrorPtr& error);  // false: the queue has ended
  void End(const shared::ErrorPtr& error);

  entity::Mailboxes mailboxes_;
  DoneCallback done_;
  mail::RunOperationProxy searches_;
  size_t current_ = 0;  // of the mailboxes
  bool listing_ = true;

  std::shared_ptr<IMAPUnloadRemoteIDGetterForPreload> getter_;  // of the current mailbox
  FlowTable<int64_t, ListMailFlowIMAP> pages_;                  // by a number of their own
  int64_t last_page_ = 0;

  std::deque<int64_t> pending_ids_;  // mails whose texts are to be fetched
  int64_t last_id_ = 0;              // the last one that was looked at
  int64_t broken_off_ = 0;           // the last one on which the connection broke

  int working_ = 0;  // steps on their way
  platform::DiskActivity disk_activity_;
  DiskIdleDetector disk_;
  platform::Timer timer_;
  int pause_ = 0;  // seconds; the server is away, or the disk full
  platform::WeakBinder weak_;
};

}  // namespace qx
