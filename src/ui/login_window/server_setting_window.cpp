/*
 * Shows the servers of an existing account, has changes tried and stored, and reports the outcome.
 * InitWindow decides by the config whether the Exchange fields or the receiving and sending ones
 * are used, and fills them. Save reads them and hands them to controller_, which answers in
 * DidSave. An error leads back to a field, or to a question about another host, after which Save
 * may run again; a success closes the window. ShowServerSettingWindow is the way in, and sends
 * accounts with a RoravServerConfig to a different window.
 */
#include "ui/login_window/server_setting_window.h"

#include "engine/accounts/account_servers.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "ui/base/windows_manager.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/login_failure.h"
#include "ui/login_window/login_host_box.h"
#include "ui/login_window/rorav_reverify_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// The keys of the two choices in "delete_with_sync", by which the selection is read back.
constexpr char kDelete[] = "delete", kKeep[] = "leave_as_local";

}  // namespace

ServerSettingWindow::ServerSettingWindow(int64_t account, std::function<void()> verified)
    : DialogWindow(kName, "server_setting_window", "server_setting_window.xml"),
      account_(account),
      verified_(std::move(verified)),
      controller_(account) {}

Control* ServerSettingWindow::CreateControl(const std::string& element) {
  return CreateFormField(element);
}

void ServerSettingWindow::InitWindow() {
  // The account has to be in the cache, as it is used without a check.
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  const bool pop = entity::GetPopServer(account->config);
  const auto edit = [this](const char* name) { return FindControl<RichEdit>(name); };
  // Both are also built for an Exchange account, since DidSave asks for the type of receiving_
  // whatever the protocol is.
  receiving_.emplace(pop ? qx::DetectInfo::kPOP3 : qx::DetectInfo::kIMAP, edit("rch_receive_server"),
                     edit("rch_receive_server_port"), FindControl<ComboBox>("receive_server_use_ssl"),
                     edit("rch_receive_server_username"), edit("rch_receive_server_password"));
  sending_.emplace(qx::DetectInfo::kSMTP, edit("rch_sent_server"), edit("rch_sent_server_port"),
                   FindControl<ComboBox>("sent_server_use_ssl"), edit("rch_sent_server_username"),
                   edit("rch_sent_server_password"));
  FindControl<Label>("lab_address")->SetText(account->meta.email);
  const bool exchange = entity::GetActiveSyncServer(account->config);
  FindControl<Label>("lab_protocol_tips")->SetText(exchange ? "Exchange" : pop ? "POP3" : "IMAP");
  // Has to come before ShowServers, which fills the Exchange fields only if exchange_ exists.
  if (exchange) InitExchange();
  dav_.emplace(DavFields::Controls{.box = FindControl("box_dav_servers"),
                                   .calendars_box = FindControl("box_calendar_server"),
                                   .contacts_box = FindControl("box_contact_server"),
                                   .calendars = edit("rch_calendar_server"),
                                   .contacts = edit("rch_contact_server"),
                                   .error = FindControl<Label>("dav_error")},
               account->config);
  ShowServers(account->config);
  ShowDeletion(account->config);
  CloseOnAccountEvent(account_);
  // The old password is selected, so that typing replaces it.
  auto* const password = exchange ? edit("rch_exchange_server_password") : receiving_->password;
  password->SetFocus();
  password->SetSelAll();
}

// From here on a filled exchange_ is the sign of an Exchange account: ShowServers, ReadServers and
// ShowError all branch on it.
void ServerSettingWindow::InitExchange() {
  FindControl("box_server_settings_IMAP_POP3")->SetVisible(false);
  FindControl("box_server_settings_Exchange")->SetVisible(true);
  exchange_.emplace(ExchangeFields::Controls{.host = FindControl<RichEdit>("rch_exchange_server"),
                                             .domain = FindControl<RichEdit>("rch_exchange_server_domain"),
                                             .user = FindControl<RichEdit>("rch_exchange_server_username"),
                                             .password = FindControl<RichEdit>("rch_exchange_server_password"),
                                             .tls = FindControl<CheckBox>("checkbox_exchange_use_ssl"),
                                             .no_tls = FindControl("exchange_no_ssl"),
                                             .error = FindControl<Label>("exchange_error")});
}

void ServerSettingWindow::ShowServers(const entity::AccountConfig& config) {
  const std::vector<qx::DetectInfo> servers = qx::GetAccountServers(config);
  if (exchange_ && !servers.empty()) return exchange_->Fill(servers.front());
  for (const qx::DetectInfo& server : servers) {
    const bool sends = server.type == qx::DetectInfo::kSMTP;
    // Whatever is not SMTP goes to the receiving fields.
    ServerFields& fields = sends ? *sending_ : *receiving_;
    fields.Fill(server.host, server.port, server.security);
    // Empty means: the same as for receiving. Each for itself, so that a new password is typed once.
    const auto own = [&](const std::string& text, const std::string& receiving) {
      return sends && text == receiving ? "" : text;
    };
    // Relies on the receiving server being the first. With "bob" and "x" for receiving and "bob"
    // and "y" for sending, the sending user is shown empty and the password as "y". ReadServers
    // fills such gaps again.
    fields.SetLogin(own(server.user, servers.front().user), own(server.pass, servers.front().pass));
  }
}

void ServerSettingWindow::ShowDeletion(const entity::AccountConfig& config) {
  const bool pop = entity::GetPopServer(config);
  for (const char* name : {"lab_delete_mail", "box_delete_mail"}) FindControl(name)->SetVisible(!pop);
  for (const char* name : {"lab_pop_delete_mail", "box_pop_delete_mail"}) FindControl(name)->SetVisible(pop);
  if (pop) {
    auto* const days = FindControl<ComboBox>("pop_delete_time");
    FillRetentionItems(days);
    // Remembered so that DidSave can tell whether the user has chosen another period. Without a
    // POPServerConfig it stays -1.
    if (config.POPServerConfig) pop_retention_ = config.POPServerConfig->retentionTime;
    days->SelectItemByKey(RetentionDaysToId(pop_retention_));
    return;
  }
  auto* const days = FindControl<ComboBox>("delete_time");
  FillRetentionItems(days);
  // MailBackupType holds two choices in one number: 0 stands for kDelete, anything else for kKeep
  // with that value as the period. For 0 the period starts at the choice for -1, which ReadServers
  // ignores unless the user changes to kKeep.
  days->SelectItemByKey(RetentionDaysToId(config.MailBackupType ? config.MailBackupType : -1));
  auto* const choice = FindControl<ComboBox>("delete_with_sync");
  choice->AddItem(kDelete, "同步删除");
  choice->AddItem(kKeep, "保留");
  // The period matters only with kKeep. SetBusy applies the same rule when it enables the fields
  // again.
  choice->SetSelectCallback([days](const std::string& key, const std::string&) { days->SetEnabled(key == kKeep); });
  choice->SelectItemByKey(config.MailBackupType ? kKeep : kDelete);
}

// Both saving buttons try the servers; they differ in whether a refusal by a mail server stops the
// save.
void ServerSettingWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name == "btn_verify_and_save") Save(false);
  if (name == "btn_save") Save(true);
}

// Return in a text field does the same as the verify button. Other keys, repeats and controls are
// left to the base class.
bool ServerSettingWindow::OnKey(const platform::KeyEvent& event) {
  const bool typing = dynamic_cast<RichEdit*>(GetFocusControl());
  if (!event.down || event.repeated || event.key != platform::kKeyReturn || !typing) return DialogWindow::OnKey(event);
  // The button is disabled while a save runs, so Return cannot start a second one. The key counts
  // as handled all the same.
  if (FindControl("btn_verify_and_save")->IsActivatable()) Save(false);
  return true;
}

int32_t ServerSettingWindow::ReadDays(const char* combo_box) const {
  std::string id, text;
  FindControl<ComboBox>(combo_box)->GetSelectedItem(&id, &text);
  return RetentionIdToDays(id);
}

bool ServerSettingWindow::KeepsDeletedMails() const {
  std::string id, text;
  FindControl<ComboBox>("delete_with_sync")->GetSelectedItem(&id, &text);
  return id == kKeep;
}

// Turns the fields into the servers to be saved, the receiving one first, or gives nothing after
// the user has been told about a missing field.
std::optional<std::vector<qx::DetectInfo>> ServerSettingWindow::ReadServers() {
  if (exchange_) {
    if (exchange_->ShowMissing()) return std::nullopt;
    qx::DetectInfo server = exchange_->Read();
    // Packs the two choices into one number, as ShowDeletion unpacks them: 0 for deletion, else
    // the period.
    server.backupType = KeepsDeletedMails() ? ReadDays("delete_time") : 0;
    return std::vector{server};
  }
  qx::DetectInfo receiving = receiving_->Read(), sending = sending_->Read();
  // Checked in this order, and only the first gap is reported. The sending login is not in the
  // table, as it may be empty. The entries refer to the strings in receiving and sending and do
  // not copy them.
  const std::tuple<const std::string&, const char*, Control*> needed[] = {
      {receiving.host, "STRID_LOGIN_RECEIVE_SEVER_NULL", receiving_->host},
      {sending.host, "STRID_LOGIN_SEND_SEVER_NULL", sending_->host},
      {receiving.user, "STRID_LOGIN_EXCHANGE_ACCOUNT_NOT_NULL", receiving_->user},
      {receiving.pass, "STRID_LOGIN_EXCHANGE_PASSWORD_NOT_NULL", receiving_->password}};
  for (const auto& [text, text_id, field] : needed) {
    if (!text.empty()) continue;
    ShowMissingField(this, text_id, field);
    return std::nullopt;
  }
  // The reverse of ShowServers: an empty user or password is the one for receiving, each for
  // itself. A sending server with only the password "y" gets the receiving user and keeps "y".
  if (sending.user.empty()) sending.user = receiving.user;
  if (sending.pass.empty()) sending.pass = receiving.pass;
  if (receiving.type == qx::DetectInfo::kPOP3) {
    // For POP3 the same period goes into both members, as there is no choice between deleting and
    // keeping.
    receiving.retentionTime = receiving.backupType = ReadDays("pop_delete_time");
  } else {
    receiving.backupType = KeepsDeletedMails() ? ReadDays("delete_time") : 0;
  }
  return std::vector{receiving, sending};
}

void ServerSettingWindow::ShowError(const LoginFailure* failure) {
  if (exchange_) return failure ? exchange_->ShowError(*failure) : exchange_->HideError();
  const bool sending = failure && failure->server_type == qx::DetectInfo::kSMTP;
  auto* const label = FindControl<Label>("lab_error");
  label->SetText(failure ? GetStringById(failure->text_id) : "");
  label->SetVisible(failure);
  FindControl("status_sent")->SetVisible(sending);
  // A failure with server type 0 shows its text but marks neither server; the focus then goes to a
  // receiving field.
  FindControl("status_receive")->SetVisible(failure && failure->server_type && !sending);
  if (failure) (sending ? *sending_ : *receiving_).GetField(failure->field)->SetFocus();
}

void ServerSettingWindow::Save(bool save_only) {
  // The old errors go first, since ReadServers may stop the save with a message of its own.
  ShowError(nullptr);
  dav_->HideError();
  const std::optional<std::vector<qx::DetectInfo>> servers = ReadServers();
  // Nothing is busy yet, so the user can go on typing at once.
  if (!servers) return;
  std::unique_ptr<qx::TypedServers> typed = dav_->Read();
  // Read anew for each save, because AskForHost may have stored an answer for this address in
  // between.
  if (typed) typed->hosts = qx::GetLoginHosts(GetAddress());
  // Looks at typed before the next call moves it away. With save_only the sign of progress appears
  // only if there are typed servers, as these have to open in any case.
  SetBusy(true, !save_only || typed);
  controller_.SaveConfig(*servers, std::move(typed), save_only,
                         [this, save_only](const shared::ErrorPtr& error) { DidSave(error, save_only); });
}

void ServerSettingWindow::SetBusy(bool busy, bool verifies) {
  FindControl("box_config_pages")->SetEnabled(!busy);  // with all that it holds
  // Has to follow the line that enables the whole box, or the period would become usable while
  // kDelete is chosen.
  FindControl("delete_time")->SetEnabled(!busy && KeepsDeletedMails());
  FindControl("btn_save")->SetEnabled(!busy);
  FindControl("btn_verify_and_save")->SetEnabled(!busy);
  FindControl("logging")->SetVisible(busy && verifies);
}

void ServerSettingWindow::DidSave(const shared::ErrorPtr& error, bool save_only) {
  if (error) {
    SetBusy(false, false);
    // Asked before the mail servers: for a typed server the error itself is only a general one,
    // and the details are in this result. kNone means that the error came from another step.
    const qx::TypedServers::Result& typed = controller_.GetFailedTyped();
    if (typed.fault == qx::TypedServers::kOtherHost) return AskForHost(typed, save_only);
    if (typed.fault != qx::TypedServers::kNone) return dav_->ShowError(typed);
    const std::string domain = platform::ToLowerAscii(shared::GetMailDomain(GetAddress()));
    const LoginFailure failure = DescribeLoginFailure(error, domain, controller_.GetFailed());
    return ShowError(&failure);
  }
  // Taken before verified_ runs, as that is the caller's code and may destroy the window. Only a
  // window that is still alive is closed.
  const WeakFlag alive = GetWeakFlag();
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
  if (receiving_->type == qx::DetectInfo::kPOP3) {
    // Counts a real change only: from 30 to 30 nothing is counted.
    if (const int32_t days = ReadDays("pop_delete_time"); days != pop_retention_) CountNewRetention(days);
  }
  // The config is read from the cache after the save. Servers stored in spite of a refusal end up
  // here too, and without Authentication the caller is not told of a success.
  if (verified_ && config && config->Authentication) verified_();
  if (!alive.expired()) Close(1);
}

void ServerSettingWindow::AskForHost(const qx::TypedServers::Result& typed, bool save_only) {
  // The result is copied, since the one in controller_ is reset by the next SaveConfig.
  const auto answered = [this, typed, save_only](bool may_have_login) {
    // Stored before Save runs, which reads the hosts for this address again. After a no, the
    // service is reported as not found there.
    qx::SetLoginHostAnswer(GetAddress(), typed.host, may_have_login);
    if (may_have_login) return Save(save_only);
    dav_->ShowError({qx::TypedServers::kNothingThere, typed.service});
  };
  AskForLoginHostModal(GetHandle(), GetAddress(), typed.host, qx::LoginPurpose::kCalendars, ToWeakCallback(answered));
}

// The label holds the address from InitWindow on, so this must not be called earlier.
std::string ServerSettingWindow::GetAddress() {
  return FindControl<Label>("lab_address")->GetText();
}

void ShowServerSettingWindow(int64_t account, std::function<void()> verified) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (config->RoravServerConfig) {  // only its password can change
    // The callback is moved into the handler, and the return keeps the code below from using it
    // afterwards.
    return ShowRoravReverifyWindow(account, [verified = std::move(verified)](bool success) {
      if (success && verified) verified();
    });
  }
  if (DialogWindow::ActivateOpen(ServerSettingWindow::kName)) return;
  auto* const window = new ServerSettingWindow(account, std::move(verified));
  if (window->CreateOver(GetMainWindowHWND())) window->ShowAsModal();
}

}  // namespace ui
