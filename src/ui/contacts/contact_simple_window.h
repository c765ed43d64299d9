#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/contact.h"
#include "ui/base/dialog_window.h"

namespace ui {

class PhotoHelper;

// A card beside the pointer: who somebody in a mail is, and what can be done with him. It goes when it loses the focus.
// UI thread.
void ShowContactSimpleWindow(WindowId parent, int64_t account, const std::string& name, const std::string& address);

class ContactSimpleWindow final : public DialogWindow {
 public:
  ContactSimpleWindow(WindowId parent, const entity::ContactView& contact);
  ~ContactSimpleWindow() override;

  void OnFocus(bool focused) override;

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool Run(const std::string& command);  // false: the card stays
  void ShowManageMenu();

  const WindowId parent_;
  entity::ContactView contact_;
  const int64_t account_;  // through which the user writes
  bool menu_open_ = false;
  std::unique_ptr<PhotoHelper> portrait_;
};

}  // namespace ui
