#pragma once

#include <string>

#include "engine/accounts/account_config_detect_flow.h"
#include "ui/framework/label.h"
#include "ui/login_window/login_failure.h"

namespace ui {

class RichEdit;

// The fields of an Exchange server, wherever they stand: on the login window's page, or in the window for the server of
// an account. UI thread.
class ExchangeFields {
 public:
  struct Controls {
    RichEdit *host, *domain, *user, *password;
    CheckBox* tls;
    Control* no_tls;  // the warning beside it
    Label* error;     // below them
  };
  explicit ExchangeFields(const Controls& controls);
  ExchangeFields(const ExchangeFields&) = delete;

  void Fill(const qx::DetectInfo& server);
  void SuggestLogin(const std::string& user, const std::string& password);  // what the user has typed stays
  qx::DetectInfo Read() const;
  bool ShowMissing();  // false: nothing is missing
  void ShowError(const LoginFailure& failure);
  void HideError();
  void FocusFirstField();

 private:
  void Mark(RichEdit* field, std::string_view text_id);

  const Controls controls_;
  RichEdit* marked_ = nullptr;
  std::string suggested_user_;
  as::ServerPtr stored_;
};

}  // namespace ui
