#include "ui/login_window/server_page.h"

#include <utility>

#include "ui/fields/combo_box.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

using qx::DetectInfo;

void CompleteLogin(DetectInfo* server, const std::string& user, const std::string& password) {
  if (!server->user.empty() && !server->pass.empty()) return;
  if (server->user.empty()) server->user = user;
  if (server->pass.empty()) server->pass = password;
}

}  // namespace

void ServerPage::DoInit() {
  BuildBoxFromXmlCached(this, "login_window/page_servers_config.xml", CreateFormField);
  InitProtocol("imap", DetectInfo::kIMAP, &imap_);
  InitProtocol("pop3", DetectInfo::kPOP3, &pop_);
  retention_ = static_cast<ComboBox*>(FindSubControl("pop_retention"));
  FillRetentionItems(retention_);
  retention_->SelectItemByKey(RetentionDaysToId(-1));
  FindSubControl("protocol1")->AttachSelect([this](const EventArgs&) {
    SelectProtocol(false);
    return true;
  });
  FindSubControl("protocol2")->AttachSelect([this](const EventArgs&) {
    SelectProtocol(true);
    return true;
  });
}

void ServerPage::InitProtocol(const std::string& prefix, int type, Protocol* protocol) {
  const auto edit = [&](const char* name) { return static_cast<RichEdit*>(FindSubControl(prefix + name)); };
  const auto combo = [&](const char* name) { return static_cast<ComboBox*>(FindSubControl(prefix + name)); };
  protocol->receiving.emplace(type, edit("_edit_receive"), edit("_receive_port_edit"), combo("_receive_use_ssl"),
                              edit("_receive_account_edit"), edit("_receive_password_edit"));
  protocol->sending.emplace(DetectInfo::kSMTP, edit("_edit_sent"), edit("_sent_port_edit"), combo("_sent_use_ssl"),
                            edit("_sent_account_edit"), edit("_sent_password_edit"));
  protocol->box = FindSubControl(prefix + "_protocol");
  protocol->receiving_failed = FindSubControl(prefix + "_status_receive");
  protocol->sending_failed = FindSubControl(prefix + "_status_sent");
}

void ServerPage::SelectProtocol(bool pop) {
  uses_pop_ = pop;
  imap_.box->SetVisible(!pop);
  pop_.box->SetVisible(pop);
  HideError();
}

void ServerPage::Suggest(const std::string& address, const std::string& password, const ServerConfig* servers) {
  const bool same_password = std::exchange(suggested_password_, password) == password;
  if (!servers && suggested_for_ == address) {
    for (Protocol* protocol : {&imap_, &pop_}) {
      if (!same_password) protocol->receiving->password->SetText(password);  // else one may have been typed here
    }
    return;
  }
  suggested_for_ = address;
  const ServerConfig none;
  const ServerConfig& s = servers ? *servers : none;
  const auto security = [](const std::string& host, entity::ConnectionSecurity known) {
    return host.empty() ? entity::ConnectionSecurity::TLS : known;
  };
  imap_.receiving->Fill(s.imap_server, s.imap_port, security(s.imap_server, s.imap_security));
  pop_.receiving->Fill(s.pop3_server, s.pop3_port, security(s.pop3_server, s.pop3_security));
  for (Protocol* protocol : {&imap_, &pop_}) {
    protocol->receiving->SetLogin(address, password);
    protocol->sending->Fill(s.smtp_server, s.smtp_port, security(s.smtp_server, s.smtp_security));
    protocol->sending->SetLogin("", "");
  }
  retention_->SelectItemByKey(RetentionDaysToId(-1));
  const bool pop = s.imap_server.empty() && !s.pop3_server.empty();
  static_cast<Option*>(FindSubControl(pop ? "protocol2" : "protocol1"))->Selected(true, true);
}

std::optional<std::vector<DetectInfo>> ServerPage::Read(const std::string& address, const std::string& password) {
  HideError();
  DetectInfo receiving = current().receiving->Read(), sending = current().sending->Read();
  if (receiving.host.empty()) {
    ShowMissingField(GetWindow(), "STRID_LOGIN_RECEIVE_SEVER_NULL", current().receiving->host);
    return std::nullopt;
  }
  if (sending.host.empty()) {
    ShowMissingField(GetWindow(), "STRID_LOGIN_SEND_SEVER_NULL", current().sending->host);
    return std::nullopt;
  }
  const bool sending_has_login = !sending.user.empty() && !sending.pass.empty();
  if (sending_has_login) CompleteLogin(&receiving, sending.user, sending.pass);
  CompleteLogin(&receiving, address, password);
  CompleteLogin(&sending, receiving.user, receiving.pass);
  if (uses_pop_) {
    std::string id, text;
    retention_->GetSelectedItem(&id, &text);
    receiving.retentionTime = RetentionIdToDays(id);
  }
  return std::vector{receiving, sending};
}

void ServerPage::ShowError(const std::string& text, int server_type, bool wrong_login) {
  auto* const label = static_cast<Label*>(FindSubControl("lab_config_error_tips"));
  label->SetText(text);
  label->SetVisible(true);
  const bool sending = server_type == DetectInfo::kSMTP;
  current().sending_failed->SetVisible(sending);
  current().receiving_failed->SetVisible(server_type && !sending);
  const ServerFields& failed = sending ? *current().sending : *current().receiving;
  (wrong_login ? failed.password : failed.host)->SetFocus();
}

void ServerPage::HideError() {
  FindSubControl("lab_config_error_tips")->SetVisible(false);
  for (const Protocol* protocol : {&imap_, &pop_}) {
    protocol->receiving_failed->SetVisible(false);
    protocol->sending_failed->SetVisible(false);
  }
}

void ServerPage::SetBusy(bool busy) {
  FindSubControl("btn_config_ok")->SetVisible(!busy);
  FindSubControl("config_verifing_box")->SetVisible(busy);
  SetEnabled(!busy);
}

void ServerPage::FocusFirstField() {
  const ServerFields& receiving = *current().receiving;
  (receiving.host->GetText().empty() ? receiving.host : receiving.password)->SetFocus();
}

}  // namespace ui
