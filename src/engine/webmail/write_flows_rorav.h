#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "engine/sending/send_mail_flow.h"
#include "engine/uplink/save_draft_flow.h"
#include "engine/webmail/upload_attach_flow_rorav.h"
#include "protocol/base/message_source.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// What the user writes goes to the webmail server, which sends it or keeps it among the drafts. With files it is
// composed there, so that no file goes up twice. Without files, and with an invitation, which a composition cannot
// hold, it goes as a whole message.

class SendMailFlowRorav final : public SendMailFlow {
 public:
  explicit SendMailFlowRorav(entity::MailPtr mail) : SendMailFlow(std::move(mail)) {}
  void Run() override;

 private:
  using MessagePtr = std::shared_ptr<mail::MessageSource>;

  void DidWriteMessage(const MessagePtr& message);

  void DidLoadMail(const std::shared_ptr<entity::Mail>& mail);
  void Deliver(const std::string& composition);

  void DidSend(const shared::ErrorPtr& error);
  void Fail(const shared::ErrorPtr& error);
  void FindCopy(std::function<void(bool is_there)> found) override;
  void CompareFiles(const std::vector<std::string>& copies, const std::function<void(bool is_there)>& found);
  void MarkOriginal() const;

  bool is_second_try_ = false;
  std::unique_ptr<UploadAttachFlowRorav> uploader_;
};

// Each version is a new mail on the server, and the old one is deleted then. Before the first leaves it is written
// down; after a lost answer, or the end of the client, the folder is listed first, and what came there all the same
// goes, too.
class SaveDraftFlowRorav final : public SaveDraftFlow {
 public:
  using SaveDraftFlow::SaveDraftFlow;
  void Run() override;

 private:
  using Parts = std::vector<std::pair<int64_t, int64_t>>;  // attachment → part of the server's new version

  struct Draft {
    std::shared_ptr<entity::Mail> mail;  // null: sent or deleted meanwhile
    Attachments lost;                    // which it has no more
    bool may_be_there = false;           // an earlier upload of it
    std::vector<int64_t> copies;         // which that has left
    bool is_noted = false;               // this one
  };
  static Draft LoadDraft(int64_t account, int64_t mail);  // QX_DB

  void Load();
  void DidLoadDraft(const Draft& draft);
  void ListDrafts();
  void DropCopies();
  void DidWriteMessage(const entity::Mail& draft, const std::shared_ptr<mail::MessageSource>& message);
  void SaveComposition(const std::string& composition);
  void DidSave(const std::string& new_id, const Parts& parts);
  struct Stored {
    bool success = false;
    storage::MailChanges changes;
  };
  void DidStore(const std::string& new_id, const Stored& stored);
  static Stored Store(int64_t account, int64_t mail, const std::string& new_id, const Parts& parts,
                      const std::vector<int64_t>& copies);  // QX_DB

  bool has_listed_ = false;
  std::vector<int64_t> copies_;
  std::unique_ptr<UploadAttachFlowRorav> uploader_;
};

}  // namespace qx
