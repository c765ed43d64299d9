#pragma once

// Whoever hears that a folder has changed tells one place, BringIntoStep (engine/downlink/downlink_service.h), which
// brings all of it here. PollNotification sees to it that it is told at the start and whenever push or polling tells of
// news, and that in the background everything comes home: at the start, and again when a listing, which brings 50
// mails, finds more new ones than that. Lists hear of what was stored by OnMailsUpdated alone, once for each mail. Its
// way, from the server's word to the row, changes threads eleven times, which a test counts (ShortWayTest): put what
// can be done where the mail is just then, and do not send it elsewhere. When the user looks at a mailbox,
// engine/downlink/sync_downlink_flow.h brings it and its server into step, in both directions. What else is
// synchronised then (contacts, webmail settings, lists of advertising, signatures) enters by its SyncDownlinkHooks;
// what follows an account's coming and going observes AccountNotification.

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/arrival/bring_home_queue.h"
#include "entity/mailbox.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

// Sees to it that the mails of every account come in: the new ones of its folders when the client starts, the account
// enters or a folder appears; those that come later by push and polling; and in the background all that a server has.
// UI thread.
class PollNotification final {
 public:
  static PollNotification* GetInstance() { return platform::Lazy<PollNotification>::Get(); }

 private:
  friend class platform::Lazy<PollNotification>;
  PollNotification();

  void OnAccountLoaded(const entity::AccountMeta& account);
  void OnAccountAdded(const entity::AccountMeta& account);
  void OnAccountVerified(const entity::AccountMeta& account);
  void OnAccountRemoved(const entity::AccountMeta& account);
  void OnMailboxesAdded(int64_t account, const std::vector<std::string>& added);

  void ScheduleAccountWork(const entity::AccountMeta& account);
  // These mailboxes, or all that have changed, come into step; then everything of the account comes.
  void BringHome(int64_t account, const entity::Mailboxes& mailboxes);
  void ListAllMails(int64_t account);
  void OnBacklog(int64_t account);  // more has come than a listing brings
  void DidListAllMails(int64_t account, const shared::ErrorPtr& error);

  std::map<int64_t, std::shared_ptr<BringHomeQueue>> list_all_queues_;  // by account
  std::set<int64_t> backlogs_;  // accounts whose running queue may have passed such mails by
  platform::WeakBinder weak_;
  notify::AccountNotificationDelegate account_events_;
  notify::FolderNotificationDelegate folder_events_;
  notify::TimeChangedNotificationDelegate clock_events_;
};

}  // namespace qx
