#pragma once

#include <cstdint>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Hands out a mail as it is stored, then has the protocol's flow fetch what is missing of it, bodies and, unless
// content_only, inline pictures, and reports the end. Base of the flows of each protocol.
//
// The protocol's flow implements FetchFromServer, binds its replies with weak_, tells each step with the Notify
// functions, and ends with Finish.
class FetchMailFlowCommon : public MissionComplete, public PriorFlow {
 public:
  FetchMailFlowCommon(int64_t account, int priority) : account_id_(account), priority_(priority) {}

  void Start(int64_t mail, bool content_only, FetchMailCallbacks callbacks);
  void Join(bool content_only, FetchMailCallbacks callbacks);  // who comes later, and hears the rest
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  virtual void FetchFromServer() = 0;

  void NotifyMailLoaded(entity::MailPtr mail);  // again, when the stored mail has got another structure
  void NotifyContentFetched(const shared::ErrorPtr& error);
  void NotifyInlineAttachment(const entity::AttachmentPtr& attachment, const shared::ErrorPtr& error);
  void FinishWithPictures(const shared::ErrorPtr& error = {});  // downloads the missing ones of its text before
  void Finish(const shared::ErrorPtr& error = {});              // completes the flow
  void End(const shared::ErrorPtr& error);                      // the same, when no text has come

  int64_t account_id() const { return account_id_; }
  int64_t mail_id() const { return mail_id_; }
  int priority() const { return priority_; }
  bool content_only() const { return content_only_; }
  bool skip_search_index() const { return skip_search_index_; }  // deleted mail, and what is in no folder, is not found

  // Shared with those who got it: to change it, put a changed copy here.
  entity::MailPtr mail_;

 private:
  // The steps, in the order in which they run.
  void GetLocalMail();
  void DidGetLocalMail(const std::shared_ptr<entity::Mail>& mail);
  void DoExamine(const std::shared_ptr<entity::Mail>& mail);  // for huge attachments and inline parts
  void DidExamine(const std::shared_ptr<entity::Mail>& mail);
  void DidFetchPicture(int64_t attachment, const shared::ErrorPtr& error);
  void DidReadPicture(const entity::MailAttachmentPtr& attachment, const shared::ErrorPtr& error);
  void TellAttachmentChanges();

  // Calls one callback of everybody who waits. Some may ask for further mails, or for this one, meanwhile.
  template <class... Parameters, class... Args>
  void Tell(std::function<void(Parameters...)> FetchMailCallbacks::*callback, const Args&... args) {
    const std::vector<FetchMailCallbacks> waiting = pending_;
    for (const FetchMailCallbacks& callbacks : waiting) {
      if (callbacks.*callback) (callbacks.*callback)(args...);
    }
  }

  const int64_t account_id_;
  const int priority_;
  int64_t mail_id_ = 0;
  bool content_only_ = false, skip_search_index_ = false;
  bool loaded_ = false, had_attachments_ = false, had_calendar_ = false;
  size_t pictures_ = 0;     // on their way
  shared::ErrorPtr error_;  // the first one
  std::vector<FetchMailCallbacks> pending_;
};

}  // namespace qx
