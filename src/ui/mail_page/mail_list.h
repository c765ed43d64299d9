#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/framework/virtual_list_box.h"
#include "ui/mail_commands/mail_model.h"
#include "ui/mail_page/drag_mail_handler.h"
#include "ui/mail_page/mail_item.h"

namespace ui {

class MailController;
class MailFolderTreeView;

// The control that shows the rows of the mail model, and their selection: a set of mails, which outlives new rows.
// UI thread.
//
//   mail_list.cpp                its making, filling of rows, what changes in those that are in view
//   mail_list_selection.cpp      selection by pointer, keys and code, and after a removal
//   mail_list_drag.cpp           mails that are dragged away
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
  const MailInfos& GetSelectedRows() const { return selected_; }
  std::vector<cache::MailId> GetSelectedMailIds(RowPart part = RowPart::kAll) const;
  entity::MailMetas GetSelectedMetas(RowPart part = RowPart::kAll) const;
  bool IsSelected(const MailInfo& row) const { return row.selection == selection_; }
  void SetSelectedRows(MailInfos rows);             // each once; tells nobody
  void SelectAlso(const entity::MailMetas& mails);  // their rows, besides the selected ones; tells the toolbar
  void SelectRangeTo(const cache::MailId& mail);    // from the first selected one; tells both
  void ClearSelection();                            // tells when there was one
  void ClearSelectionAndReset();                    // the list is empty now; tells always
  // Of rows that leave the model and come back to it. Both tell nobody.
  struct Selection {
    MailInfos rows;
    uint64_t mark = 0;
  };
  Selection TakeSelection();
  void PutBack(Selection selection);
  enum Told { kSelectionChanged = 1, kSelectionReplaced, kBothTold };
  void FireSelection(Told told);
  void EndMove() { OnArrowKeyUp(0); }  // a command follows while the arrow key is still held

  // Rows.
  void RemoveFromList(const std::vector<cache::MailId>& mails);  // by the user: a neighbour of them is chosen
  void OnAllRemoved();                                           // the model has lost all rows
  bool IsTakenByOthers() const { return taken_by_others_; }      // why the selection is another one just now
  void DidListInView();                                          // what was scrolled to has its rows now
  void UpdateItemStates(bool animate = false);
  std::vector<cache::MailId> GetVisibleMailIds() const;  // with all members

  // A change of the rows behind which the user looks at the same mails.
  struct Anchor {
    struct Row {
      MailInfoPtr row;
      int below = 0;  // the top one
    };
    std::vector<Row> rows;  // in view; the first that is still the same one holds the others in place
    int hidden = 0;         // so many pixels of the top one
  };
  Anchor GetScrollAnchor() const;
  void RestoreScrollAnchor(const Anchor& anchor);
  // By the End key: the user stays there while rows are counted and listed.
  bool IsSentToEnd() const { return sent_to_end_; }
  void GoToEnd();

  void SetResizing(bool resizing) { resizing_ = resizing; }  // a splitter is dragged: portraits wait

  void HandleMessage(const EventArgs& args) override;
  void Refresh() override;  // the selection goes with the new rows

 protected:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override;
  void OnArrowKeyDown(int key) override;
  void OnArrowKeyUp(int key) override;

  // Mail files that are dropped go into the shown folder.
  bool DragEnter(const platform::DragEvent& event) override;
  bool DragOver(const platform::DragEvent&) override { return drop_accepted_; }
  bool DragLeave() override { return std::exchange(drop_accepted_, false); }
  bool Drop(const platform::DragEvent& event) override;

  void BeginDrag(Point point, int64_t* account, size_t* count) override;
  void TargetAt(Point point, int64_t account, std::string* mailbox) override;
  bool ScrollTargets(Point point) override;
  bool CanDrop(int64_t account, const std::string& mailbox) override;
  void DropInto(const std::string& mailbox) override;
  void DropNowhere() override;
  platform::ImagePtr DrawPicture(size_t count) const override;
  WindowId GetWindowHandle() const override;

 private:
  // Selection.
  void Select(const MailInfoPtr& row);
  void Deselect(const MailInfoPtr& row);
  void OnItemClicked(const MailItem* item);
  void OnMenu(const MailInfoPtr& row);
  void SelectOnly(const MailInfoPtr& row);
  void SelectToReadLater(const MailInfoPtr& row);
  void SelectGrabbed();
  void SelectRange(const MailInfoPtr& to);
  void ExtendTo(const MailInfoPtr& row);
  void OnScrolledByKey(int key, bool extends);
  void SelectAll();
  void OpenSelection();

  // Rows in view.
  std::vector<MailItem*> GetItems() const;
  void RefreshMails(const entity::MailMetas& mails);
  void OnTakenByOthers(const std::vector<cache::MailId>& mails);
  void RefreshView();
  void RefreshRowOf(const MailInfo& row);
  void LoadPortraitsSoon();
  void LoadPortraits();
  void DidLoadPortrait(const MailItem::PortraitOwner& owner, const std::string& file);

  std::shared_ptr<MailController> controller_;
  WeakReference<MailFolderTreeView> tree_;
  std::function<void()> on_changed_, on_replaced_, on_clicked_;
  MailInfos selected_;
  uint64_t seen_replacements_ = 0;  // of rows, by the model; since then the selected ones are the same objects
  uint64_t selection_ = 1;          // the mark of these rows, which costs less than a set of them
  uint64_t last_mark_ = 1;
  bool moved_by_keys_ = false, drop_accepted_ = false, sent_to_end_ = false, taken_by_others_ = false;
  bool is_read_later_ = false;                 // what is selected: its menu is open, or it is dragged
  MailInfos still_read_;                       // meanwhile
  MailInfoPtr grabbed_;                        // pressed, not selected, and perhaps about to be dragged
  std::optional<int> next_place_;              // where the arrow keys go on after others have scrolled
  std::optional<cache::MailId> extends_from_;  // the selection reaches there from this mail, once that row is listed
  std::optional<cache::MailId> keys_from_;     // they go on beside this row, when it is not the one selected last
  bool show_photo_ = true, resizing_ = false;
  struct Portrait {
    std::string file;      // "": there is none
    int64_t asked_at = 0;  // seconds
  };
  std::map<MailItem::PortraitOwner, Portrait> portraits_;
  platform::Timer portrait_timer_;
  notify::ContactsNotificationDelegate contact_events_;
  notify::MailNotificationDelegate mail_events_;
  notify::SendNotificationDelegate send_events_;
  notify::PhotoNotificationDelegate photo_events_;
  notify::SwitchesNotificationDelegate switch_events_;
  notify::TimeChangedNotificationDelegate time_events_;
};

}  // namespace ui
