#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Mails that were brought over from the earlier product lie here without the server's knowledge (Imported 2), and may
// have other stars and folders there. One run for an account.
class SyncUplinkImportMailFlow : public MissionComplete {
 public:
  virtual void Start() = 0;
  void Abort(const shared::ErrorPtr&) { Complete(); }
};

// When the server turns out to have such a mail, its copy takes the folder and the star of the imported one, which goes
// if the copy lay elsewhere. Each imported mail is looked at once. was_imap: the server's place is the newer one, and
// the listings bring the imported mails there (qx::SaveListedMails).
class SyncUplinkImportMailFlowIMAP final : public SyncUplinkImportMailFlow {
 public:
  SyncUplinkImportMailFlowIMAP(const entity::AccountKey& account, bool was_imap)
      : account_(account), was_imap_(was_imap) {}
  void Start() override;

 private:
  using MailIds = std::vector<int64_t>;
  struct Imported {
    std::string mailbox;
    MailIds mails;  // some of its
  };
  static std::vector<Imported> ReadImportedMails(int64_t account);  // QX_DB
  // On QX_DB. None: failed, all is as it was.
  static std::optional<storage::MailChanges> DoSyncMails(int64_t account, bool was_imap, const Imported& imported);

  // The steps, in the order in which they run.
  void GetImportedMails();
  void SyncMails();
  void DidSyncMails(const std::optional<storage::MailChanges>& changes);
  void Finish();

  const entity::AccountKey account_;
  const bool was_imap_;
  std::deque<Imported> imported_;  // still to do
};

// One flow at a time for each account. Those that have nothing imported from there are left alone.
class SyncUplinkImportMailFlowScheduler final : public FlowScheduler {
 public:
  void Start(const entity::AccountKey& account);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<int64_t, SyncUplinkImportMailFlow> flows_;
};

}  // namespace qx
