#pragma once

#include <memory>
#include <vector>

#include "ui/framework/list_box.h"

namespace ui {

// A list of many rows of one height. It has controls only for the rows in view and some more, and fills them while the
// user scrolls. Nothing here grows with the number of rows.
class VListBox2 : public ListBox {
 public:
  VListBox2();
  void SetElementHeight(int height);
  virtual void SetElementCount(int max);  // the most controls that are made
  virtual void Refresh();                 // the data changed
  void Reset();
  void OnItemInserted(int index);
  void EnsureVisible(int index, bool to_top);
  using ListBox::EnsureVisible;
  bool IsItemFullyVisible(int index) const;
  int GetTopItemIndex(int* top, int* hidden) const;
  int64_t GetItemsHeight(int count) const;  // below 0: all
  void GetVisibleItems(std::vector<int>* rows) const;
  void GetHalfVisibleItems(std::vector<int>* rows) const;  // more than half in view
  void GetVisibleElements(std::vector<Control*>* elements) const;
  void SetForceArrange(bool force) { force_arrange_ = force; }

  void SetPos(const Rect& rect) override;
  void SetScrollPos(Size position) override;
  void SetInternVisible(bool visible) override;
  void HandleMessage(const EventArgs& args) override;

 protected:
  virtual Control* CreateElement() = 0;
  virtual void FillElement(Control* element, int index) = 0;
  virtual int GetDataCount() const = 0;
  virtual void OnArrowKeyDown(int key) {}
  virtual void OnArrowKeyUp(int key) {}

 private:
  friend class VLayout2;
  void ReArrange(bool force);
  bool NeedReArrange(int* direction);

  int max_elements_ = 0, element_height_ = 0;
  bool force_arrange_ = false;
};

class VLayout2 : public VLayout {
 public:
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override;
};

}  // namespace ui
