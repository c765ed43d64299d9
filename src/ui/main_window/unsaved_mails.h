#pragma once

#include <functional>
#include <vector>

// What the end of the client needs of the windows in which mails are written. UI thread.
namespace ui {

// Every window named "MailWriteWindow" is one.
class ComposeWindow {
 public:
  virtual bool HasUnsavedChanges() const = 0;
  virtual bool NeedsHugeAttachmentsAgain() const = 0;  // a draft would not keep them
  // Answers once. False: the draft is not saved, and the window stays open and says why.
  virtual void SaveDraftAndClose(std::function<void(bool saved)> done) = 0;
  virtual void CloseWithoutSaving() = 0;

 protected:
  ~ComposeWindow() = default;
};

std::vector<ComposeWindow*> GetComposeWindows();

// Every compose window saves its draft and closes. Answers once, when the last has answered; at once when there is
// none. A window that goes without an answer has not saved.
void SaveAllDrafts(std::function<void(bool all_saved)> done);

}  // namespace ui
