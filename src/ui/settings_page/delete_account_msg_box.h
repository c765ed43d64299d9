#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

// Asks whether an account leaves the client, and whether its mails stay on this computer. Made with `new` and created
// over its owner; one of the two Show… functions fills it. UI thread.
class DeleteAccountMsgBox final : public DialogWindow {
 public:
  enum Answer { kKeepData = 0, kDeleteData = 1, kCancel = 2 };

  DeleteAccountMsgBox() : DialogWindow("DeleteAccountMsgBox", "settings", "delete_account.xml") {}

  // Once, in a task; not when the box is closed otherwise.
  void SetResultCallback(std::function<void(int answer)> callback) { result_callback_ = std::move(callback); }
  // `cloud`: the address belongs to the cloud account. `remove`: it goes from there, too.
  void ShowForAccount(int64_t account, bool cloud, bool remove);
  void ShowForCloudAddress(const std::string& address);  // which no account here has

 private:
  void InitWindow() override {}
  void OnClick(const std::string& name) override;
  void ActQuery(int answer);
  void ShowTexts(const std::string& address, const char* question_id, const char* tip_id);

  std::function<void(int answer)> result_callback_;
};

}  // namespace ui
