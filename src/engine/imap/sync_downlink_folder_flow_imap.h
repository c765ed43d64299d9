#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/imap/sync_downlink_step_imap.h"
#include "entity/mail_meta.h"
#include "platform/base/time.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// Brings all stored mails of an IMAP mailbox into step with its server: read, starred and answered as there, and gone
// when the server has them no more. Where it counts changes only these travel. What the user does here wins, also while
// the server is being asked; who is missing is asked for by name before it goes, and a mailbox that is empty at once is
// looked at a second time. When nothing is left open, the mailbox agrees with what the server told of it before.
class SyncDownlinkFolderFlowIMAP final : public SyncDownlinkStepImap {
 public:
  using SyncDownlinkStepImap::SyncDownlinkStepImap;

 private:
  using Changes = std::vector<entity::SyncInfo>;
  struct Known {
    bool read = false;
    uint32_t uid_validity = 0;
    storage::AgreedStatus agreed;
  };
  struct Outcome {
    bool stored = false;
    bool settled = true;      // no change of the user's stood in the way
    bool complete = false;    // there is nothing to be listed
    bool has_newer = false;   // than the newest that is here
    bool has_agreed = false;  // which is stored already
    entity::MailMetas changed;
    std::vector<storage::UidEntry> missing;  // on the server
    entity::MailMetas left;                  // likewise
  };
  // All on QX_DB.
  static Known ReadKnown(const entity::Mailbox& mailbox);
  static Outcome TakeChanges(const entity::Mailbox& mailbox, const mail::ChangesResult& server, const Changes& queued,
                             bool was_complete);
  static bool StoreAgreed(storage::AccountStorage* storage, const std::string& mailbox,
                          const storage::AgreedStatus& agreed, const std::vector<storage::UidEntry>& removed);

  // The steps, in the order in which they run.
  void Start() override;
  void AskServer();
  void DidAskServer(const shared::ErrorPtr& error, mail::ChangesResult server);
  void DoTakeChanges();
  void DidTakeChanges(Outcome outcome);
  void AskForMissing();
  void DidAskForMissing(const shared::ErrorPtr& error, const mail::MessagesResult& found);
  void DidRemoveMissing(const shared::ErrorPtr& error);

  const int64_t begun_ = platform::TicksMs();
  Known known_;
  Changes queued_;                        // when the server was asked: it may have answered before it learned them
  std::shared_ptr<const Changes> ended_;  // since then
  mail::ChangesResult server_;
  Outcome outcome_;
  bool second_look_ = false;
};

}  // namespace qx
