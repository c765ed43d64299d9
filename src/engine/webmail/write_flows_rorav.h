#pragma once

#include <memory>
#include <string>

#include "engine/sending/send_mail_flow.h"
#include "engine/uplink/save_draft_flow.h"

namespace qx {

// What the user writes goes to the webmail server as a whole message, which it sends or keeps among the drafts.

class SendMailFlowRorav final : public SendMailFlow {
 public:
  explicit SendMailFlowRorav(entity::MailPtr mail) : SendMailFlow(std::move(mail)) {}
  void Run() override;

 private:
  void DidWriteMessage(const std::shared_ptr<std::string>& message);
  void DidSend(const shared::ErrorPtr& error);
};

class SaveDraftFlowRorav final : public SaveDraftFlow {
 public:
  using SaveDraftFlow::SaveDraftFlow;
  void Run() override;

 private:
  struct Draft {
    bool exists = false;
    std::string old_id;  // of its last version on the server; "": none
    std::shared_ptr<std::string> message;
  };
  static Draft LoadDraft(int64_t account, int64_t mail);  // QX_DB

  void DidLoadDraft(const Draft& draft);
  void DidSave(const std::string& old_id, const std::string& new_id);
  void Store(const std::string& new_id);
};

}  // namespace qx
