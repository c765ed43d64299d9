#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/frame/detach_flow.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Puts a saved draft, or a sent mail that the server has not kept, into its folder on the server: the work behind a
// queued change of type entity::kSaveDraft. Base of the flows of each protocol; POP3 and ActiveSync have none.
class SaveDraftFlow : public DetachFlow {
 public:
  SaveDraftFlow(int64_t account, int64_t mail, int priority)
      : account_id_(account), mail_id_(mail), priority_(priority) {}
  void SetCallback(DoneCallback callback) { callback_ = std::move(callback); }  // null: it is there, or not wanted
  virtual void Run() = 0;                                                       // once; keeps the flow until it ends

 protected:
  void FinishWith(const shared::ErrorPtr& error);

  const int64_t account_id_, mail_id_;
  const int priority_;

 private:
  DoneCallback callback_;
};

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
  void DidFindUids(const shared::ErrorPtr& error, const mail::UidResult& found);
  void DidFetchIdentities(const shared::ErrorPtr& error, const mail::MessagesResult& found);
  void UploadAttach();
  void DidUploadAttach(const shared::ErrorPtr& error, const mail::AppendResult& result);
  void StorePlace(uint32_t uid, uint32_t uid_validity);
  void DidStorePlace(const Stored& stored);
  void FinishWithSuccess();

  std::shared_ptr<entity::Mail> mail_;
  bool uploaded_ = false;
};

}  // namespace qx
