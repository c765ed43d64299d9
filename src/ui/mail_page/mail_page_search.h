#pragma once

#include <functional>
#include <string>

#include "engine/search/search_service.h"
#include "platform/base/timer.h"
#include "platform/window/events.h"
#include "ui/framework/box.h"
#include "ui/framework/weak_callback.h"
#include "ui/mail_page/mail_controller.h"

namespace ui {

class MailFolderTreeView;
class RichEdit;
class SearchClassify;
class SearchResultWindow;

// Searching in the mail page: the box above the folders, the proposals below it while somebody types, and the panel
// that takes the place of the folder tree until the box is empty again. The controller fills the list. A member of the
// page. UI thread.
class MailPageSearch final : public SupportWeakCallback {
 public:
  struct Callbacks {
    std::function<void()> list_shown;                          // it holds found mails now, and has no filter
    std::function<void(const entity::Mailbox& mailbox)> left;  // the list has to show this folder again
    std::function<void()> focus_list;
  };
  // The box with the tree gets the panel, too.
  MailPageSearch(Box* page, MailFolderTreeView* tree, std::shared_ptr<MailController> controller, Callbacks callbacks);

  void Leave();  // empties the box
  void SetServerSearchState(int state);
  bool OnKey(const platform::KeyEvent& event);  // before the box. True: the proposals took it
  bool CloseProposals();                        // false: none are shown

 private:
  // The steps, in the order in which they run.
  void OnTextChanged();
  void StartSearch(const cache::SearchMailCondition& condition);
  void DidSearchMail(const qx::SearchService::MailIds& found);
  void End();  // nothing is searched for any more

  void Propose(const cache::SearchMailCondition& condition);
  void OnProposalChosen(int kind, const std::string& address);

  void SearchAgain();  // the user has chosen other accounts or fields
  void ShowPanel(bool show);
  std::string GetWordAtCaret(int* from, int* to) const;
  bool WritesMails() const;  // the current folder holds what the user wrote: recipients matter, not the sender

  MailFolderTreeView* const tree_;
  const std::shared_ptr<MailController> controller_;
  const Callbacks callbacks_;
  Control *const field_, *const clear_;
  RichEdit* const edit_;
  SearchClassify* panel_ = nullptr;
  WeakReference<SearchResultWindow> proposals_;
  platform::Timer delay_, focus_check_;
  WeakCallbackFlag search_step_, propose_step_;
  qx::SearchService service_;
  bool is_filling_ = false;
};

}  // namespace ui
