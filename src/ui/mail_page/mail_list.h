#pragma once

#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "ui/framework/virtual_list_box.h"
#include "ui/mail_page/drag_mail_handler.h"
#include "ui/mail_page/mail_model.h"

namespace ui {

class MailController;
class MailFolderTreeView;
class MailItem;

// The control that shows the rows of the mail model, and their selection: a set of mails, which outlives new rows.
// UI thread.
//
//   mail_list.cpp                its making, filling of rows, scrolling
//   mail_list_selection.cpp      selection by pointer, keys and code, and after a removal
//   mail_list_notifications.cpp  what changes in rows that are in view
//   mail_list_drag.cpp           mails that are dragged away, files that are dropped on it (see CanImportMails)
class MailList final : public VListBox2, public DragMailHandler {
 public:
  MailList();
  ~MailList() override;

  // Its making: the callbacks first, then Init, once it is in its window.
  void SetController(std::shared_ptr<MailController> controller);
  void SetFolderTree(MailFolderTreeView* tree);                 // where mails are dragged to; held weakly
  void SetOnSelectionChanged(std::function<void()> callback);   // other mails are selected: the toolbar
  void SetOnSelectionReplaced(std::function<void()> callback);  // likewise, and they are to be read
  void SetOnItemClicked(std::function<void()> callback);
  void Init();
  void BindNotifications();

  // The selection, in the order in which it was made.
  const MailInfos& GetSelectedRows() const;
  std::vector<cache::MailId> GetSelectedMailIds() const;  // with all members
  entity::MailMetas GetSelectedMetas() const;
  bool HasNoSelection() const;
  void GetSelectedIndexes(std::set<int>* indexes) const;
  void SetSelectedRows(const MailInfos& rows);  // tells nobody
  void ClearSelection();                        // tells when there was one
  void ClearSelectionAndReset();                // the list is empty now; tells always
  enum Told { kSelectionChanged = 1, kSelectionReplaced, kBothTold };
  void FireSelection(Told told);

  // Rows.
  void RefreshRow(int index);                                    // its mails changed
  void RemoveFromList(const std::vector<cache::MailId>& mails);  // chooses a neighbour of what was selected
  void UpdateItemStates(bool animate);
  MailItem* FindItem(const cache::MailId& mail) const;   // null: not in view
  std::vector<cache::MailId> GetVisibleMailIds() const;  // with all members
  void FocusIfForeground();

  // A change of the rows behind which the user looks at the same mails.
  struct Anchor {
    cache::MailId mail;  // of the row at the top
    int hidden = 0;      // so many pixels of it
  };
  Anchor GetScrollAnchor() const;
  void RestoreScrollAnchor(const Anchor& anchor);

  void SetResizing(bool resizing);  // a splitter is dragged: what is expensive waits

  void HandleMessage(const EventArgs& args) override;
  void Refresh() override;

 protected:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override;
  void OnArrowKeyDown(int key) override;
  void OnArrowKeyUp(int key) override;
  bool DragEnter(const platform::DragEvent& event) override;
  bool DragOver(const platform::DragEvent& event) override;
  bool DragLeave() override;
  bool Drop(const platform::DragEvent& event) override;

  void BeginDrag(Point point, int64_t* account, entity::MailMetas* mails) override;
  void TargetAt(Point point, int64_t account, std::string* mailbox) override;
  bool CanDrop(int64_t account, const std::string& mailbox) override;
  WindowId GetWindowHandle() const override;

 private:
  std::shared_ptr<MailController> controller_;
};

}  // namespace ui
