#pragma once

#include <memory>
#include <string>
#include <utility>

#include "engine/sending/send_mail_flow.h"
#include "engine/uplink/save_draft_flow.h"
#include "engine/webmail/upload_attach_flow_rorav.h"
#include "protocol/base/message_source.h"

namespace qx {

// What the user writes goes to the webmail server, which sends it or keeps it among the drafts. With files it is
// composed there, so that no file goes up twice. Without files, and with an invitation, which a composition cannot
// hold, it goes as a whole message.

// The server may have got the mail all the same.
bool IsInDoubt(const shared::Error& error);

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
  void LookForMail(const shared::ErrorPtr& doubtful);
  void CompareFiles(const std::vector<std::string>& copies, const shared::ErrorPtr& doubtful);
  void MarkOriginal() const;

  bool is_second_try_ = false;
  std::unique_ptr<UploadAttachFlowRorav> uploader_;
};

class SaveDraftFlowRorav final : public SaveDraftFlow {
 public:
  using SaveDraftFlow::SaveDraftFlow;
  void Run() override;

 private:
  using Parts = std::vector<std::pair<int64_t, int64_t>>;  // attachment → part of the server's new version

  struct Draft {
    std::shared_ptr<entity::Mail> mail;  // null: deleted meanwhile
    Attachments lost;                    // which it has no more
  };
  static Draft LoadDraft(int64_t account, int64_t mail);  // QX_DB

  void DidLoadDraft(const Draft& draft);
  void DidWriteMessage(const std::shared_ptr<mail::MessageSource>& message);
  void SaveComposition(const std::string& composition);
  void DidSave(const std::string& new_id, const Parts& parts);
  void DidStore(const std::string& new_id, bool stored);
  static bool Store(int64_t account, int64_t mail, const std::string& new_id, const Parts& parts);  // QX_DB

  std::string old_id_;  // of its last version on the server; "": none
  std::unique_ptr<UploadAttachFlowRorav> uploader_;
};

}  // namespace qx
