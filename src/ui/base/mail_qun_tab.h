#pragma once

namespace ui {

// The page of the contacts tab, for those who lead the user to his mail groups. UI thread.
class MailQunTab {
 public:
  virtual void ShowMailQuns() = 0;

 protected:
  ~MailQunTab() = default;
};

}  // namespace ui
