#pragma once

#include <cstdint>

#include "engine/frame/detach_flow.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"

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
  using Attachments = std::vector<entity::MailAttachmentPtr>;
  void FinishWith(const shared::ErrorPtr& error);

  const int64_t account_id_, mail_id_;
  const int priority_;
  Attachments lost_;  // files of the draft that are gone: it goes without them, and the user hears of it then

 private:
  DoneCallback callback_;
};

// The main window sets it, and tells the user: the draft has gone to the server without files that are lost.
using LostFilesHook = std::function<void(const entity::MailKey& draft, const std::vector<entity::MailAttachmentPtr>&)>;
LostFilesHook& GetLostFilesHook();

}  // namespace qx
