#pragma once

#include <cstdint>
#include <string>

#include "ui/framework/drag_image.h"
#include "ui/mail_page/held_drag.h"

namespace ui {

// Mails that are dragged to a folder. What can be dragged, and where to, is for the list that shows them.
class DragMailHandler : public HeldDrag {
 protected:
  virtual void BeginDrag(Point point, int64_t* account, size_t* count) = 0;       // 0 mails: nothing to drag
  virtual void TargetAt(Point point, int64_t account, std::string* mailbox) = 0;  // has the last one; "": none
  virtual bool ScrollTargets(Point point) = 0;  // true: at the edge there are more, and they come nearer
  virtual bool CanDrop(int64_t account, const std::string& mailbox) = 0;  // the drag ends there
  virtual void DropInto(const std::string& mailbox) = 0;
  virtual void DropNowhere() {}
  virtual platform::ImagePtr DrawPicture(size_t count) const = 0;  // goes with the pointer
  virtual WindowId GetWindowHandle() const = 0;

 private:
  bool PressAt(Point point) override;
  void DragTo(Point point) override;
  void EndDrag(bool drop) override;

  int64_t account_ = 0;
  size_t count_ = 0;
  std::string target_;
  DragImage picture_;
  platform::Timer scroll_;  // while the pointer rests at the edge
};

}  // namespace ui
