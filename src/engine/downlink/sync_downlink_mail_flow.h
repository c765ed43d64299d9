#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "engine/downlink/sync_downlink_step.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "entity/mail_meta.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

// Learns from an IMAP server what other clients did to mails that are shown here: read, starred, answered, gone. What
// the user does here wins, also while the server is being asked.
class SyncDownlinkMailFlowIMAP final : public SyncDownlinkStep {
 public:
  SyncDownlinkMailFlowIMAP(const entity::Mailbox& mailbox, std::vector<int64_t> mails, int priority)
      : SyncDownlinkStep(mailbox, priority), mails_(std::move(mails)) {}

 private:
  using Changes = std::vector<entity::SyncInfo>;
  struct LocalMails {
    uint32_t uid_validity = 0;
    std::map<uint32_t, entity::MailMetaPtr> by_uid;
  };
  struct Outcome {
    bool stored = false;
    entity::MailMetas changed;
    std::vector<storage::UidEntry> missing;  // on the server
    std::vector<int64_t> replaced;
  };
  // Both on QX_DB.
  static std::shared_ptr<const LocalMails> ReadLocalMails(const entity::Mailbox& mailbox,
                                                          const std::vector<int64_t>& mails);
  static Outcome ApplyStatus(const entity::Mailbox& mailbox, const LocalMails& local,
                             const mail::MessagesResult& messages, const Changes& changes,
                             const shared::IndexSet& replaced);

  // The steps, in the order in which they run.
  void Start() override;
  void FetchMailsStatus();
  void DidFetchMailsStatus(const shared::ErrorPtr& error, mail::MessagesResult messages);
  void CheckIdentities(const shared::IndexSet& uids);
  void DidCheckIdentities(const shared::ErrorPtr& error, const mail::MessagesResult& messages);
  void ApplyAllStatus();
  void DidApplyStatus(const Outcome& outcome);

  const std::vector<int64_t> mails_;
  std::shared_ptr<const LocalMails> local_;
  mail::MessagesResult messages_;
  shared::IndexSet replaced_;  // UIDs that name other messages than our mails
  Changes changes_;  // that were queued when the server was asked: it may have answered before it learned them
};

// One at a time for each mailbox, and any number of flows for chosen mails. POP3 and ActiveSync servers tell this
// otherwise: success at once.
class SyncDownlinkMailFlowScheduler final : public FlowScheduler {
 public:
  void Start(const entity::Mailbox& mailbox, int priority, DoneCallback done);  // the mails that lists have shown
  void SyncMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<MailboxKey, SyncDownlinkStep> flows_;
  FlowTable<MailboxKey, SyncDownlinkStep> chosen_;  // by a number of their own
  int64_t last_chosen_ = 0;
};

}  // namespace qx
