#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "entity/mail_address.h"

// What the end of the client needs of the windows in which mails are written. UI thread.
namespace ui {

// Every window named "MailWriteWindow" is one. The end of the session destroys it whatever it answers: what it has put
// among the local drafts stays there then, and the next start opens it again (qx::RecoverMailFlow).
class ComposeWindow {
 public:
  virtual bool HasUnsavedChanges() const = 0;
  virtual bool NeedsHugeAttachmentsAgain() const = 0;  // a draft would not keep them
  // Answers once, and is not asked again before. False: the draft is not saved, and the window stays open and says why.
  virtual void SaveDraftAndClose(std::function<void(bool saved)> done) = 0;
  virtual void CloseWithoutSaving() = 0;
  virtual entity::MailKey GetSavedDraft() const { return {}; }  // where the mail is kept; none yet

 protected:
  ~ComposeWindow() = default;

 private:
  friend void SaveAllDrafts(std::function<void(bool all_saved)> done,
                            const std::shared_ptr<std::vector<entity::MailKey>>& closed);
  struct Request;
  std::weak_ptr<Request> request_;
};

std::vector<ComposeWindow*> GetComposeWindows();
std::vector<ComposeWindow*> GetUnsavedMails();  // also those that the lock hides

// Every compose window saves its draft and closes. Answers once, when the last has answered; at once when there is
// none. A window that goes without an answer has not saved; one that is saving already goes on with that. `closed` gets
// the drafts, for whoever opens them again.
void SaveAllDrafts(std::function<void(bool all_saved)> done,
                   const std::shared_ptr<std::vector<entity::MailKey>>& closed = {});

}  // namespace ui
