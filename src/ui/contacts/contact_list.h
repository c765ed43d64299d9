#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "ui/contacts/contact_list_rows.h"
#include "ui/framework/virtual_list_box.h"

namespace ui {

class ContactMetaItem;

// The contacts of a group below their letters, or what a search has found. Several can be selected, as in the mail
// list. UI thread.
class ContactMetaList final : public VListBox2 {
 public:
  struct Callbacks {
    std::function<void()> selected;   // others are selected now, or none
    std::function<void()> show_menu;  // for what is selected
  };
  explicit ContactMetaList(Callbacks callbacks);

  // Others than before, with this contact selected, or the first one when it is not among them.
  void SetRows(ContactRows rows, bool searching, int64_t selected);
  // The same rows after a change. When all that were selected are gone, the one before them is selected.
  void UpdateRows(ContactRows rows);

  bool IsEmpty() const { return rows_->empty(); }
  qx::ContactInfos GetSelection() const;  // in the order of selecting
  bool SelectContact(int64_t cid);        // false: it is not here
  void ClearSelection();                  // silent. None is selected by itself until somebody selects one
  // The letter of the topmost contact stays in view until the next one pushes it out.
  void UpdateFloatingLetter(Control* box) const;

  void HandleMessage(const EventArgs& args) override;

 private:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override { return static_cast<int>(rows_->size()); }
  void OnArrowKeyDown(int key) override;
  void OnArrowKeyUp(int key) override;

  void OnItemClicked(int64_t cid);
  void SelectRange(int from, int to);
  void SelectAll();
  void SetSelected(std::vector<int64_t> cids);  // and shows it
  void ShowStates();
  int FindRow(int64_t cid) const;                // -1: it is not here
  int FindContactRow(int index, int way) const;  // from there on; -1: none

  const Callbacks callbacks_;
  std::unique_ptr<const ContactRows> rows_ = std::make_unique<ContactRows>();
  bool searching_ = false;
  bool selects_first_ = true;
  bool moved_by_keys_ = false;
  std::vector<int64_t> selected_;  // ids of contacts
  std::set<int64_t> selected_set_;
};

}  // namespace ui
