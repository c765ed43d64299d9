#pragma once

#include <functional>
#include <string>

#include "engine/search/search_service.h"
#include "platform/base/timer.h"
#include "platform/window/events.h"
#include "ui/editor/recipients/chip_field.h"
#include "ui/framework/box.h"
#include "ui/framework/weak_callback.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/search_result_window.h"

namespace ui {

class MailFolderTreeView;
class RichEdit;
class SearchClassify;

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
  void ShowIndexing(bool show);
  bool OnKey(const platform::KeyEvent& event);  // before the box. True: the proposals took it
  bool CloseProposals();                        // false: none are shown

 private:
  // The steps, in the order in which they run.
  void OnTextChanged();
  void StartSearch(const cache::SearchMailCondition& condition);
  void DidSearchMail(const cache::SearchMailCondition& searched, const qx::SearchService::MailIds& found);
  void End();  // nothing is searched for any more

  void Propose(const cache::SearchMailCondition& condition);
  void OnProposalChosen(int kind, const ProposedPerson& person);

  void SearchAgain();  // the user has chosen other accounts or fields
  void ShowPanel(bool show);
  // The box holds words and people as chips, and text that is still being typed.
  std::string GetKeyword() const;  // all of it
  bool HasOnlyChips() const { return chips_.GetTexts().empty(); }
  int CountItems() const { return chips_.GetCount() + static_cast<int>(chips_.GetTexts().size()); }
  void MakeChips();                                                         // of all that is typed
  void ReplaceTextAtCaret(const std::vector<ContactEditRecord>& contacts);  // with chips
  std::string GetTextAtCaret() const;
  bool WritesMails() const;  // the current folder holds what the user wrote: recipients matter, not the sender

  MailFolderTreeView* const tree_;
  const std::shared_ptr<MailController> controller_;
  const Callbacks callbacks_;
  Control *const field_, *const clear_;
  RichEdit* const edit_;
  ChipField chips_;
  SearchClassify* panel_ = nullptr;
  WeakReference<SearchResultWindow> proposals_;
  platform::Timer delay_;
  WeakCallbackFlag search_step_, propose_step_;
  qx::SearchService service_;
  bool is_filling_ = false;
};

}  // namespace ui
