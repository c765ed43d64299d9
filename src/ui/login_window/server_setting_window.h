#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "ui/base/dialog_window.h"
#include "ui/login_window/dav_form.h"
#include "ui/login_window/exchange_form.h"
#include "ui/login_window/server_form.h"
#include "ui/login_window/server_setting_controller.h"

namespace ui {

// Corrects the servers and the password of an account, says where its calendars and contacts are when the client does
// not find them, and what becomes of its deleted mails.
class ServerSettingWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "ServerSettingWindow";

  ServerSettingWindow(int64_t account, std::function<void()> verified);

 private:
  void InitWindow() override;
  Control* CreateControl(const std::string& element) override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;

  void InitExchange();
  void ShowServers(const entity::AccountConfig& config);
  void ShowDeletion(const entity::AccountConfig& config);
  std::optional<std::vector<qx::DetectInfo>> ReadServers();
  int32_t ReadDays(const char* combo_box) const;
  bool KeepsDeletedMails() const;  // but for POP3
  void Save(bool save_only);
  void SetBusy(bool busy, bool verifies);
  void DidSave(const shared::ErrorPtr& error, bool save_only);
  void AskForHost(const qx::TypedServers::Result& typed, bool save_only);  // to which the typed one leads on
  std::string GetAddress();
  void ShowError(const LoginFailure* failure);  // marks the server, and goes to the field that mends it. Null: none

  const int64_t account_;
  const std::function<void()> verified_;
  ServerSettingController controller_;
  std::optional<ServerFields> receiving_, sending_;
  std::optional<ExchangeFields> exchange_;  // instead of both
  std::optional<DavFields> dav_;
  int32_t pop_retention_ = -1;  // before the user changed it
};

// There is one at most. `verified` may be empty; it runs when the servers have accepted the login.
void ShowServerSettingWindow(int64_t account, std::function<void()> verified = {});

}  // namespace ui
