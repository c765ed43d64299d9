#pragma once

#include <string>

#include "protocol/config/gdpr_config_query.h"
#include "ui/base/dialog_window.h"

namespace ui {

// The privacy notice for users in the European Union. It stays hidden until the service has said that the user is
// there. Only a click on its OK accepts it.
class GDPRNotifyWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "GDPRNotifyWindow";

  GDPRNotifyWindow() : DialogWindow(kName, "gdpr", "gdpr_notify_window.xml") {}
  void DoQuery();

 private:
  void InitWindow() override;
  void DidQuery(bool in_eu);
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;

  GDPRConfigQuery query_;
};

void ShowGDPRNotifyWindow();  // unless it was accepted, or there is no service to ask

}  // namespace ui
