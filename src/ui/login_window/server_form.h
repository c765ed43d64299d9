#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "engine/accounts/account_config_detect_flow.h"
#include "entity/server_config.h"
#include "ui/login_window/login_failure.h"

// What every form with mail servers needs: the settings page of the login window, and the window for the servers of an
// account. UI thread.
namespace ui {

class Box;
class ComboBox;
class Control;
class RichEdit;
class Window;

void SetPasswordStyle(RichEdit* edit);
std::string GetTrimmedText(const RichEdit* edit);
void FillSecurityChoices(ComboBox* box);
// For how long a POP3 server keeps what the client has fetched.
void FillRetentionItems(ComboBox* box);
std::string RetentionDaysToId(int32_t days);  // "" when there is no such choice
int32_t RetentionIdToDays(std::string_view id);
void CountNewRetention(int32_t days);  // the user has chosen another one

// The fields of one server. `type` is that of DetectInfo.
class ServerFields {
 public:
  // `security` becomes the choice of the connection; the port follows it as long as it is a usual one.
  ServerFields(int type, RichEdit* host, RichEdit* port, ComboBox* security, RichEdit* user, RichEdit* password);
  ServerFields(const ServerFields&) = delete;

  void Fill(const std::string& host, int port, entity::ConnectionSecurity security);
  void SetLogin(const std::string& user, const std::string& password);
  // What the user has typed stays; else they follow the suggestion. True: it is now another server.
  bool Suggest(const std::string& host, int port, entity::ConnectionSecurity security);
  void SuggestUser(const std::string& user);
  Control* GetField(LoginFailure::Field field) const;
  entity::ConnectionSecurity GetSecurity() const;
  qx::DetectInfo Read() const;  // as typed; without a port the usual one

  const int type;
  RichEdit* const host;
  RichEdit* const port;
  ComboBox* const security;
  RichEdit* const user;
  RichEdit* const password;

 private:
  void FollowSecurity();
  std::string GetServerText() const;  // differs when anything of the server does

  std::string suggested_server_, suggested_user_;
};

// A message box over the window, for a field that has to be filled; afterwards it has the focus.
void ShowMissingField(Window* window, std::string_view text_id, Control* field);

}  // namespace ui
