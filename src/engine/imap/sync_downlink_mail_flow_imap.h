#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "engine/imap/sync_downlink_step_imap.h"
#include "entity/mail_meta.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

// Learns from an IMAP server what other clients did to mails that are shown here: read, starred, answered, gone. What
// the user does here wins, also while the server is being asked.
class SyncDownlinkMailFlowIMAP final : public SyncDownlinkStepImap {
 public:
  SyncDownlinkMailFlowIMAP(const entity::Mailbox& mailbox, std::vector<int64_t> mails, int priority)
      : SyncDownlinkStepImap(mailbox, priority), mails_(std::move(mails)) {}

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

}  // namespace qx
