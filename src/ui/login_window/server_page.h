#pragma once

#include <optional>
#include <string>
#include <vector>

#include "entity/published_server_config.h"
#include "ui/framework/box.h"
#include "ui/login_window/exchange_form.h"
#include "ui/login_window/server_form.h"

namespace ui {

// The page of the login window on which the user types the servers of an account. Its buttons are the window's.
class ServerPage : public VBox {
 public:
  // The servers that failed; null: none are known. What the user has typed stays, also when he mends the address.
  void Suggest(const std::string& address, const std::string& password, const ServerConfig* servers);
  // The servers as typed, the receiving one first. Nothing: a field is missing, which the user is told.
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
  void InitExchange();
  void SelectProtocol(int type);
  void SuggestServers(const ServerConfig& servers);
  Protocol& current() { return type_ == qx::DetectInfo::kPOP3 ? pop_ : imap_; }

  Protocol imap_, pop_;
  std::optional<ExchangeFields> exchange_;
  int type_ = qx::DetectInfo::kIMAP;
  ComboBox* retention_ = nullptr;
  std::string suggested_for_, suggested_password_;
};

}  // namespace ui
