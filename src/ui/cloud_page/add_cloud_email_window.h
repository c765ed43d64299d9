#pragma once

#include <string>
#include <vector>

#include "ui/base/dialog_window.h"

namespace ui {

// The offer of the cloud page for a client that has accounts already. With nothing to add it closes unseen.
class AddCloudEmailWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "AddCloudEmailWindow";

  AddCloudEmailWindow() : DialogWindow(kName, "add_cloud_email", "add_cloud_email_window.xml") {}
  bool SetEmails(const std::vector<std::string>& addresses);  // once it is created. False: none is left to add

 private:
  void OnClick(const std::string& name) override;
};

void ShowAddCloudEmailWindow(WindowId owner, const std::vector<std::string>& addresses);

}  // namespace ui
