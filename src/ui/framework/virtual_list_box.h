#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "ui/framework/list_box.h"

namespace ui {

// A list of many rows of one height. Its children, the elements, are only as many as can be seen at once. A row that
// comes into view takes one that is free and is filled anew, so what changed meanwhile shows, and nothing here grows
// with the number of rows. The selection of rows is the subclass's. The list has the focus in place of its elements.
class VListBox2 : public ListBox {
 public:
  VListBox2();
  void SetElementHeight(int height);
  virtual void Refresh();       // the data changed
  void RefreshItem(int index);  // that of one row
  void Reset();                 // back to the top, without elements
  void OnItemInserted(int index);
  void EnsureVisible(int index, bool to_top);
  using ListBox::EnsureVisible;
  bool IsItemFullyVisible(int index) const;
  int GetTopItemIndex(int* top, int* hidden) const;  // where that row begins, and how much of it is scrolled away
  int64_t GetItemsHeight(int count) const;           // below 0: all
  std::vector<int> GetVisibleItems() const;
  std::vector<int> GetHalfVisibleItems() const;  // more than half in view
  // Of the rows that were last drawn. While the list is hidden, its data may have others in view.
  std::vector<Control*> GetVisibleElements() const;

  bool LetsTabIn(const Control& stop) const override { return stop.TakesTabInRows() && ListBox::LetsTabIn(stop); }
  void SetFocus() override { ScrollableBox::SetFocus(); }
  void EndDown(bool arrange = true, bool = false) override { ListBox::EndDown(arrange, false); }
  void HandleMessage(const EventArgs& args) override;

 protected:
  virtual Control* CreateElement() = 0;
  virtual void FillElement(Control* element, int index) = 0;
  virtual int GetDataCount() const = 0;
  virtual void OnArrowKeyDown(int key) {}
  virtual void OnArrowKeyUp(int key) {}

  void PlaceContent() override;
  void DidScroll() override { ShowRows(false); }

 private:
  struct Rows {
    int begin = 0, end = 0;
    bool Contains(int row) const { return row >= begin && row < end; }
  };
  int GetRowHeight() const { return Scale(element_height_); }
  int GetViewHeight() const { return GetPaddingPos().height(); }
  Rows GetRowsInView() const;
  void ShowRows(bool all);  // false: those in view that were not before
  bool MakeElements();
  int GetRowWithFocus() const;  // whose element holds the focus; -1
  Box* GetKeyRow() const;       // whose buttons the keys reach: that one, else the selected one in view; null
  Control* GetElementOf(int row) const { return GetItemAt(row % GetCount()); }

  int element_height_ = 0;
  Rows shown_;
};

// Says how high all rows are together.
class VLayout2 : public VLayout {
 public:
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override;
  Size EstimateSizeByChild(const std::vector<Control*>& items, Size available) override;
};

}  // namespace ui
