#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "ui/framework/label.h"
#include "ui/framework/scrollable_box.h"

namespace ui {

// What a list item knows of its list.
class IListOwner {
 public:
  virtual ~IListOwner() = default;
  virtual int GetCurSel() const = 0;  // -1: none
  virtual bool SelectItem(int index, bool take_focus = false, bool send_event = true) = 0;
  virtual void DispatchEvent(const EventArgs& args) = 0;  // as if it were the list's own
  virtual void EnsureVisible(const Rect& rect) = 0;
  virtual void StopScroll() = 0;
};

// A row. Its list keeps its index and its selection.
class ListContainerElement : public OptionTemplate<Box> {
 public:
  ListContainerElement();
  int GetIndex() const { return index_; }
  void SetIndex(int index) { index_ = index; }
  IListOwner* GetOwner() const { return owner_; }
  void SetOwner(IListOwner* owner) { owner_ = owner; }

  void Selected(bool selected, bool send_event = false) override;  // true: asks the list
  void OptionSelected(bool selected, bool send_event);             // by the list
  void SetFadeVisible(bool visible) override;
  bool LetsTabIn(const Control& stop) const override { return stop.TakesTabInRows() && IsMouseChildEnabled(); }
  void HandleMessage(const EventArgs& args) override;

 protected:
  bool IsTabStop() const override { return false; }  // its list is one

 private:
  int index_ = -1;
  IListOwner* owner_ = nullptr;
};

// Tells the rows of a box their owner and index, from the row `first` on.
void NumberRows(const Box& box, int first, IListOwner* owner);
// The nearest row from `index` on that can be selected; backward, when there is none, the first one. -1: none.
int FindSelectable(const Box& box, int index, bool forward);

// At most one item is selected.
class ListBox : public ScrollableBox, public IListOwner {
 public:
  explicit ListBox(std::unique_ptr<Layout> layout = std::make_unique<VLayout>());

  int GetCurSel() const override { return selected_ ? selected_->GetIndex() : -1; }
  bool SelectItem(int index, bool take_focus = false, bool send_event = true) override;
  void DispatchEvent(const EventArgs& args) override { HandleMessageTemplate(args); }
  void EnsureVisible(const Rect& rect) override;
  void StopScroll() override { ScrollableBox::StopScroll(); }
  virtual bool ScrollItemToTop(std::string_view name);
  virtual Control* GetTopItem() const;

  bool SetItemIndex(Control* control, int index) override;
  bool Add(Control* control) override;
  bool AddAt(Control* control, int index) override;
  bool AddRange(const std::vector<Control*>& controls) override;
  bool Remove(Control* control) override;
  bool RemoveAt(int index) override;
  void RemoveAll() override;
  void SetFocus() override;  // the selected row has it, when there is one
  void HandleMessage(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;

 protected:
  bool IsTabStop() const override { return GetCount() > 0; }
  void PlaceContent() override;
  void RemoveRange(int first, int count);  // one new selection for all

 private:
  int FindNext(const EventArgs& args) const;  // the item to which a key or the wheel leads; -1: to none
  void ShowSelection();

  ListContainerElement* selected_ = nullptr;
  bool shows_selection_ = false;  // once the item has its place
  bool scroll_select_ = false;
};

}  // namespace ui
