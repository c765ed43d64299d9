#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "ui/framework/control.h"
#include "ui/framework/layout.h"

namespace ui {

// A control that holds others, which its layout places. A child that is added belongs to the box; one that is removed
// is destroyed, after the event that runs.
class Box : public Control {
 public:
  explicit Box(std::unique_ptr<Layout> layout = std::make_unique<Layout>());
  ~Box() override;

  virtual int GetCount() const { return static_cast<int>(items_.size()); }
  virtual Control* GetItemAt(int index) const;             // null when there is none
  virtual int GetItemIndex(const Control* control) const;  // -1 when it is no child
  virtual bool SetItemIndex(Control* control, int index);
  virtual bool Add(Control* control);
  virtual bool AddAt(Control* control, int index);
  virtual bool AddRange(const std::vector<Control*>& controls);  // one layout for all
  virtual bool Remove(Control* control);
  virtual bool RemoveAt(int index);
  virtual void RemoveAll();
  virtual bool IsAutoDestroy() const { return auto_destroy_; }
  virtual void SetAutoDestroy(bool on) { auto_destroy_ = on; }  // false: the children belong to another
  virtual bool IsDelayedDestroy() const { return delayed_destroy_; }
  virtual void SetDelayedDestroy(bool on) { delayed_destroy_ = on; }
  virtual bool IsMouseChildEnabled() const { return mouse_child_; }
  virtual void SetMouseChildEnabled(bool on) { mouse_child_ = on; }  // false: the box is hit in place of its children

  virtual bool LetsTabIn(const Control& stop) const { return mouse_child_; }  // a hidden page does not

  virtual Layout* GetLayout() const { return layout_.get(); }
  virtual void ReSetLayout(std::unique_ptr<Layout> layout);
  virtual Rect GetPaddingPos() const;                    // the box without the padding
  Control* FindSubControl(std::string_view name) const;  // at any depth, ignores the letter case
  // How far this child is shown from its place; a scrollable box says so.
  virtual Point GetChildScroll(const Control* child) const { return {}; }
  virtual void EnsureVisible(const Rect& rect) {}  // a place where its children lie

  // Events of the box and of all that is in it.
  void AttachBubbledEvent(EventType type, EventCallback callback) { bubbled_events_.Add(type, std::move(callback)); }
  void AttachXmlBubbledEvent(EventType type, EventCallback callback) {
    xml_bubbled_events_.Add(type, std::move(callback));
  }

  using PlaceHolder::SetWindow;
  void SetWindow(Window* window, Box* parent, bool init) override;
  Size EstimateSize(Size available) override;
  void SetPos(const Rect& rect) override;
  void SetReEstimateSize() override;
  void SetVisible(bool visible) override;
  void SetInternVisible(bool visible) override;
  void SetEnabled(bool enabled) override;
  Control* FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point scroll = {}) override;
  void HandleMessageTemplate(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void Paint(platform::Canvas* canvas, const Rect& paint) override;
  void AsyncLoadImage() override;
  void ClearImageCache() override;

 protected:
  virtual void PlaceContent();  // after the box itself; a callback may destroy it

  std::vector<Control*> items_;

 private:
  void Adopt(Control* control);
  void Discard(Control* control);
  // What is in the box learns only this; a node of a tree can be hidden besides.
  bool ShowsContent() const { return PlaceHolder::IsVisible(); }
  void TellChildrenVisibility();

  std::unique_ptr<Layout> layout_;
  EventCallbacks bubbled_events_, xml_bubbled_events_;
  bool auto_destroy_ = true;
  bool delayed_destroy_ = true;
  bool mouse_child_ = true;
};

class VBox : public Box {
 public:
  VBox() : Box(std::make_unique<VLayout>()) {}
};
class HBox : public Box {
 public:
  HBox() : Box(std::make_unique<HLayout>()) {}
};
class TileBox : public Box {
 public:
  TileBox() : Box(std::make_unique<TileLayout>()) {}
};

}  // namespace ui
