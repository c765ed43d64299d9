#pragma once

#include <cstdint>
#include <string>

#include "entity/mail_meta.h"
#include "ui/framework/drag_image.h"
#include "ui/mail_page/held_drag.h"

namespace ui {

// Mails that are dragged to a folder. What can be dragged, and where to, is for the list that shows them.
class DragMailHandler : public HeldDrag {
 protected:
  virtual void BeginDrag(Point point, int64_t* account, entity::MailMetas* mails) = 0;  // no mails: nothing to drag
  virtual void TargetAt(Point point, int64_t account, std::string* mailbox) = 0;        // has the last one; "": none
  virtual bool CanDrop(int64_t account, const std::string& mailbox) = 0;                // the drag ends there
  virtual platform::ImagePtr DrawPicture(size_t count) const = 0;                       // goes with the pointer
  virtual WindowId GetWindowHandle() const = 0;

 private:
  bool PressAt(Point point) override;
  void DragTo(Point point) override;
  void EndDrag(bool drop) override;

  int64_t account_ = 0;
  entity::MailMetas mails_;
  std::string target_;
  DragImage picture_;
};

}  // namespace ui
