#pragma once

#include "model/notify/delegates.h"
#include "ui/base/dialog_window.h"

namespace ui {

// The logins that lead into the cloud account. The last one stays.
class BindCloudWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "BindCloudWindow";

  BindCloudWindow() : DialogWindow(kName, "cloud_profile", "bind_cloud_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Refresh();
  void Act(int kind);  // a cache::CloudBinding::Kind
  void AskForMobile(int kind);
  void AskForUnbinding(int kind);
  void UnBind(int kind);

  notify::CloudNotificationDelegate cloud_;
};

void ShowBindCloudWindow(WindowId owner);

}  // namespace ui
