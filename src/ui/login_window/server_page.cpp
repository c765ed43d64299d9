/*
 * Runs the page of the login window on which servers are typed by hand, with separate fields for
 * IMAP, POP3 and Exchange that keep their content while another protocol is shown. The chosen
 * protocol is in type_, and reading, errors and focus go by it. Suggest fills in what is known,
 * Read checks the visible fields and turns them into the servers to try, and ShowError leads back
 * to the field at fault. DoInit has to run before all of this, as it finds the controls that the
 * other methods use.
 */
#include "ui/login_window/server_page.h"

#include <utility>

#include "ui/fields/combo_box.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

using qx::DetectInfo;

// Fills only what is empty, user and password each for itself. Calls can therefore be chained, and
// the first one to offer a value wins: a server with user "bob" and no password keeps "bob" and
// takes just the password.
void CompleteLogin(DetectInfo* server, const std::string& user, const std::string& password) {
  if (!server->user.empty() && !server->pass.empty()) return;
  if (server->user.empty()) server->user = user;
  if (server->pass.empty()) server->pass = password;
}

}  // namespace

void ServerPage::DoInit() {
  // Has to come first: the lookups by name below find only what the XML has created.
  BuildBoxFromXmlCached(this, "login_window/page_servers_config.xml", CreateFormField);
  InitProtocol("imap", DetectInfo::kIMAP, &imap_);
  InitProtocol("pop3", DetectInfo::kPOP3, &pop_);
  retention_ = static_cast<ComboBox*>(FindSubControl("pop_retention"));
  FillRetentionItems(retention_);
  retention_->SelectItemByKey(RetentionDaysToId(-1));
  InitExchange();
  constexpr std::pair<const char*, int> kProtocols[] = {
      {"protocol1", DetectInfo::kIMAP}, {"protocol2", DetectInfo::kPOP3}, {"protocol3", DetectInfo::kActiveSync}};
  for (const auto& [name, type] : kProtocols) {
    // The type is copied into the handler, which outlives the loop and the table.
    FindSubControl(name)->AttachSelect([this, type](const EventArgs&) {
      SelectProtocol(type);
      return true;
    });
  }
}

void ServerPage::InitExchange() {
  const auto edit = [this](const char* name) { return static_cast<RichEdit*>(FindSubControl(name)); };
  // Built in place and only now, because it takes the controls themselves. Until then exchange_ is
  // empty.
  exchange_.emplace(ExchangeFields::Controls{
      .host = edit("exchange_server_edit"),
      .domain = edit("exchange_domain_edit"),
      .user = edit("exchange_account_edit"),
      .password = edit("exchange_password_edit"),
      .tls = static_cast<CheckBox*>(FindSubControl("exchange_use_ssl")),
      .no_tls = FindSubControl("exchange_no_ssl"),
      .error = static_cast<Label*>(FindSubControl("exchange_error")),
  });
}

// The controls of both protocols have the same names but for the prefix: "imap" and
// "_edit_receive" give "imap_edit_receive". The fields are built in place, as ServerFields cannot
// be copied.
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

void ServerPage::SelectProtocol(int type) {
  type_ = type;
  imap_.box->SetVisible(type == DetectInfo::kIMAP);
  pop_.box->SetVisible(type == DetectInfo::kPOP3);
  FindSubControl("exchange_protocol")->SetVisible(type == DetectInfo::kActiveSync);
  // An error shown until now was about the protocol chosen before.
  HideError();
}

void ServerPage::Suggest(const std::string& address, const std::string& password, const ServerConfig* servers) {
  // The exchange stores the new value and hands back the old one for the comparison, so a second
  // call with the same login finds nothing new.
  const bool new_password = std::exchange(suggested_password_, password) != password;
  const bool new_address = std::exchange(suggested_for_, address) != address;
  for (Protocol* protocol : {&imap_, &pop_}) {
    protocol->receiving->SuggestUser(address);
    if (new_password) protocol->receiving->password->SetText(password);  // else one may have been typed here
  }
  exchange_->SuggestLogin(address, password);
  // For a new address without known servers an empty config goes on, so that fields still holding
  // a suggestion for the former address do not keep it. With the same address and no servers the
  // hosts are left alone.
  if (servers || new_address) SuggestServers(servers ? *servers : ServerConfig());
}

void ServerPage::SuggestServers(const ServerConfig& s) {
  // Without a host the security in the config says nothing about a server, so the form offers TLS.
  const auto security = [](const std::string& host, entity::ConnectionSecurity known) {
    return host.empty() ? entity::ConnectionSecurity::TLS : known;
  };
  imap_.receiving->Suggest(s.imap_server, s.imap_port, security(s.imap_server, s.imap_security));
  pop_.receiving->Suggest(s.pop3_server, s.pop3_port, security(s.pop3_server, s.pop3_security));
  // There is one SMTP server, but each protocol has sending fields of its own, so both get it.
  for (Protocol* protocol : {&imap_, &pop_}) {
    ServerFields& sending = *protocol->sending;
    const bool other = sending.Suggest(s.smtp_server, s.smtp_port, security(s.smtp_server, s.smtp_security));
    if (other) sending.SetLogin("", "");  // which was for the server before
  }
  const auto is_empty = [](const Protocol& protocol) { return GetTrimmedText(protocol.receiving->host).empty(); };
  // Changes the protocol only when the shown one has no host and the other has. With IMAP shown
  // and empty and a POP3 host known, "protocol2" is selected; when both are empty or both filled,
  // or Exchange is chosen, the choice stays.
  if (type_ == DetectInfo::kActiveSync || !is_empty(current()) || is_empty(imap_) == is_empty(pop_)) return;
  static_cast<Option*>(FindSubControl(is_empty(pop_) ? "protocol1" : "protocol2"))->Selected(true, true);
}

std::optional<std::vector<DetectInfo>> ServerPage::Read(const std::string& address, const std::string& password) {
  HideError();
  if (type_ == DetectInfo::kActiveSync) {
    if (exchange_->ShowMissing()) return std::nullopt;
    return std::vector{exchange_->Read()};
  }
  DetectInfo receiving = current().receiving->Read(), sending = current().sending->Read();
  if (receiving.host.empty()) {
    ShowMissingField(GetWindow(), "STRID_LOGIN_RECEIVE_SEVER_NULL", current().receiving->host);
    return std::nullopt;
  }
  if (sending.host.empty()) {
    ShowMissingField(GetWindow(), "STRID_LOGIN_SEND_SEVER_NULL", current().sending->host);
    return std::nullopt;
  }
  // The order decides who lends a login to whom. A complete sending login goes to the receiving
  // server first, then the login of the page fills the gaps, and last the sending server takes
  // what it lacks from the receiving one. If only the sending user "bob" was typed, receiving gets
  // the address and password of the page, and sending keeps "bob" with that same password.
  const bool sending_has_login = !sending.user.empty() && !sending.pass.empty();
  if (sending_has_login) CompleteLogin(&receiving, sending.user, sending.pass);
  CompleteLogin(&receiving, address, password);
  CompleteLogin(&sending, receiving.user, receiving.pass);
  if (type_ == DetectInfo::kPOP3) {
    std::string id, text;
    retention_->GetSelectedItem(&id, &text);
    receiving.retentionTime = RetentionIdToDays(id);
  }
  return std::vector{receiving, sending};
}

void ServerPage::ShowError(const LoginFailure& failure) {
  if (type_ == DetectInfo::kActiveSync) return exchange_->ShowError(failure);
  auto* const label = static_cast<Label*>(FindSubControl("lab_config_error_tips"));
  label->SetText(GetStringById(failure.text_id));
  label->SetVisible(true);
  // A failure with server type 0 belongs to no single server: neither mark appears, and the focus
  // goes to a receiving field.
  const bool sending = failure.server_type == DetectInfo::kSMTP;
  current().sending_failed->SetVisible(sending);
  current().receiving_failed->SetVisible(failure.server_type && !sending);
  (sending ? *current().sending : *current().receiving).GetField(failure.field)->SetFocus();
}

// Clears all three protocols and not just the current one, because SelectProtocol has already
// changed type_ when it calls this.
void ServerPage::HideError() {
  FindSubControl("lab_config_error_tips")->SetVisible(false);
  exchange_->HideError();
  for (const Protocol* protocol : {&imap_, &pop_}) {
    protocol->receiving_failed->SetVisible(false);
    protocol->sending_failed->SetVisible(false);
  }
}

void ServerPage::SetBusy(bool busy) {
  FindSubControl("btn_config_ok")->SetVisible(!busy);
  FindSubControl("config_verifing_box")->SetVisible(busy);
  FindSubControl("box_config_fields")->SetEnabled(!busy);
  // The button stays in both states and only its text changes: cancel during the check, "back"
  // otherwise.
  static_cast<Button*>(FindSubControl("btn_config_cancel"))->SetText(busy ? GetStringById("STRID_CANCEL") : "返回");
}

void ServerPage::FocusFirstField() {
  if (type_ == DetectInfo::kActiveSync) return exchange_->FocusFirstField();
  const ServerFields& receiving = *current().receiving;
  (receiving.host->GetText().empty() ? receiving.host : receiving.password)->SetFocus();
}

}  // namespace ui
