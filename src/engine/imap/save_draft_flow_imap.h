#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/imap/imap_jobs.h"
#include "engine/uplink/save_draft_flow.h"
#include "entity/mail.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Appends the mail to its folder. Once, although the client may end at any moment: before the server gets it,
// its row says so ("-1"), and whoever finds that looks first whether it is there.
class SaveDraftFlowIMAP final : public SaveDraftFlow {
 public:
  using SaveDraftFlow::SaveDraftFlow;
  void Run() override;

 private:
  struct Draft {
    bool readable = false;               // false: the account's database cannot be used now
    std::shared_ptr<entity::Mail> mail;  // null: deleted, or already there
    bool may_be_there = false;
    Attachments lost;  // which `mail` has no more
  };
  static Draft LoadDraft(int64_t account, int64_t mail);  // QX_DB
  struct Stored {
    bool success = false;
    storage::MailChanges changes;
    std::vector<storage::ServerPlace> places;
  };
  static Stored Store(int64_t account, const storage::ServerPlace& place);  // QX_DB

  // The steps, in the order in which they run.
  void DidGetLocalMail(const Draft& draft);
  void FindOnServer();
  void DidFetchIdentities(const shared::ErrorPtr& error, const mail::MessagesResult& found);
  void UploadAttach();
  void DidUploadAttach(const shared::ErrorPtr& error, const mail::AppendResult& result);
  void StorePlace(uint32_t uid, uint32_t uid_validity);
  void DidStorePlace(const Stored& stored);
  void FinishWithSuccess();

  std::shared_ptr<entity::Mail> mail_;
  bool uploaded_ = false;
  std::unique_ptr<IMAPReadNewestJob> newest_;
};

}  // namespace qx
