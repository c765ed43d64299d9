#pragma once

#include "model/notify/delegates.h"
#include "ui/main_window/main_tabs.h"

namespace ui {

// The surfaces of a tab that has no page, with the words for nothing being there. That of the mails names the accounts.
class EmptyPage final : public Box {
 public:
  explicit EmptyPage(MainTab tab) : tab_(tab) {}

 private:
  void DoInit() override;
  void ShowAccounts();
  void SetLabel(const char* name, const std::string& text_id);

  const MainTab tab_;
  notify::AccountNotificationDelegate accounts_;
};

}  // namespace ui
