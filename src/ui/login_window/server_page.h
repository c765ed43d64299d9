#pragma once

#include <optional>
#include <string>
#include <vector>

#include "entity/published_server_config.h"
#include "ui/framework/box.h"
#include "ui/login_window/server_form.h"

namespace ui {

// The page of the login window on which the user types the servers of an IMAP or POP3 account. Its buttons are the
// window's.
class ServerPage : public VBox {
 public:
  // The servers that failed; null: none are known. What the user has typed stays, also when he mends the address.
  void Suggest(const std::string& address, const std::string& password, const ServerConfig* servers);
  // Both servers as typed, the receiving one first. Nothing: a field is missing, which a message box tells.
  std::optional<std::vector<qx::DetectInfo>> Read(const std::string& address, const std::string& password);

  void ShowError(const LoginFailure& failure);  // marks the server, and goes to the field that mends it
  void HideError();
  void SetBusy(bool busy);
  void FocusFirstField();

 protected:
  void DoInit() override;

 private:
  struct Protocol {
    std::optional<ServerFields> receiving, sending;
    Control *box = nullptr, *receiving_failed = nullptr, *sending_failed = nullptr;
  };
  void InitProtocol(const std::string& prefix, int type, Protocol* protocol);
  void SelectProtocol(bool pop);
  void SuggestServers(const ServerConfig& servers);
  Protocol& current() { return uses_pop_ ? pop_ : imap_; }

  Protocol imap_, pop_;
  bool uses_pop_ = false;
  ComboBox* retention_ = nullptr;
  std::string suggested_for_, suggested_password_;
};

}  // namespace ui
