#pragma once

#include <functional>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "ui/framework/box.h"

namespace ui {

class AddCloudEmailPage;

// What the main window shows after a login to the cloud account while the client has no mail account.
class CloudPage final : public VBox {
 public:
  void SetEmails(const std::vector<std::string>& addresses);  // once it is in a window
  // Runs in a task, so it may destroy the page.
  void SetGoInboxCallback(std::function<void()> callback) { go_inbox_ = std::move(callback); }

 private:
  void DoInit() override;
  void UpdateGoInbox();
  void CheckCloudLogin();

  AddCloudEmailPage* page_ = nullptr;
  Control* go_inbox_button_ = nullptr;
  std::function<void()> go_inbox_;
  notify::AccountNotificationDelegate accounts_;
  notify::CloudNotificationDelegate cloud_;
};

}  // namespace ui
