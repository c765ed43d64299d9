/*
 * Holds what forms for mail servers share: the tables behind the choice of security and of
 * retention, and ServerFields, which ties the input controls of one server together. Fill and
 * Suggest write to the controls and Read turns them into a DetectInfo with the gaps filled in. The
 * controls themselves hold the values; ServerFields remembers beside them only what it last
 * suggested, to tell that from what the user typed.
 */
#include "ui/login_window/server_form.h"

#include <charconv>
#include <iterator>

#include "engine/usage/statistics.h"
#include "shared/address_text.h"
#include "shared/net_util.h"
#include "shared/typed_address.h"
#include "ui/fields/combo_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

using entity::ConnectionSecurity;

struct SecurityChoice {
  const char *id, *text_id;
  ConnectionSecurity security;
};
// FillSecurityChoices selects the first row, so the order decides the default.
constexpr SecurityChoice kSecurityChoices[] = {{"ssl", "STRID_LOGIN_USE_SSL", ConnectionSecurity::TLS},
                                               {"tls", "STRID_LOGIN_USE_TLS", ConnectionSecurity::StartTLS},
                                               {"none", "STRID_LOGIN_NO_USE_SSL", ConnectionSecurity::Clear}};

struct Retention {
  const char *id, *text;
  int32_t days;
};
// The ids link the items of the box to days, with -1 for never. CountNewRetention puts the
// position into the name of its counter, so moving a row would change what the counters mean.
constexpr Retention kRetentions[] = {{"forever", "不自动删除", -1},     {"7days", "7天后自动删除", 7},
                                     {"15days", "15天后自动删除", 15},  {"1month", "1个月后自动删除", 30},
                                     {"3month", "3个月后自动删除", 90}, {"6month", "6个月后自动删除", 180}};

int ReadPort(const std::string& text) {
  int port = 0;
  // Leaves port at 0 if the text does not start with a number or the number overflows. "993x"
  // gives 993, " 993" gives 0, which is why callers trim, and 70000 fails the range check below.
  std::from_chars(text.data(), text.data() + text.size(), port);
  return port > 0 && port <= 0xFFFF ? port : 0;
}

}  // namespace

void SetPasswordStyle(RichEdit* edit) {
  edit->SetPasswordChar("•");
  edit->SetPassword(true);
}

std::string GetTrimmedText(const RichEdit* edit) {
  return std::string(Trim(edit->GetText()));
}

void FillSecurityChoices(ComboBox* box) {
  for (const SecurityChoice& choice : kSecurityChoices) box->AddItem(choice.id, GetStringById(choice.text_id));
  box->SelectItem(0);
}

void FillRetentionItems(ComboBox* box) {
  for (const Retention& item : kRetentions) box->AddItem(item.id, item.text);
}

std::string RetentionDaysToId(int32_t days) {
  const auto* const found = std::ranges::find(kRetentions, days, &Retention::days);
  // A number of days without a row, such as 45, gives the empty id.
  return found == std::end(kRetentions) ? "" : found->id;
}

int32_t RetentionIdToDays(std::string_view id) {
  const auto* const found = std::ranges::find(kRetentions, id, &Retention::id);
  // An unknown id falls back to -1, so that nothing is deleted by mistake.
  return found == std::end(kRetentions) ? -1 : found->days;
}

void CountNewRetention(int32_t days) {
  const auto* const found = std::ranges::find(kRetentions, days, &Retention::days);
  if (found == std::end(kRetentions)) return;
  // Counts from 1: 7 days is the second row and ends in "_2".
  const auto number = found - std::begin(kRetentions) + 1;
  qx::Statistics::IncreaseCount("op_pop_delete_mail_modified_count_" + std::to_string(number));
}

ServerFields::ServerFields(int type, RichEdit* host, RichEdit* port, ComboBox* security, RichEdit* user,
                           RichEdit* password)
    : type(type), host(host), port(port), security(security), user(user), password(password) {
  SetPasswordStyle(password);
  FillSecurityChoices(security);
  // The callback keeps this, so the object must stay at its address as long as the box can call
  // it. The first item was selected before the callback was set, hence the direct call of
  // FollowSecurity for the first port.
  security->SetSelectCallback([this](const std::string&, const std::string&) { FollowSecurity(); });
  FollowSecurity();
}

void ServerFields::Fill(const std::string& new_host, int new_port, ConnectionSecurity new_security) {
  // The result is used unchecked: new_security has to be one of the values in the table.
  const auto* const choice = std::ranges::find(kSecurityChoices, new_security, &SecurityChoice::security);
  host->SetText(shared::IdnToUnicode(new_host));
  security->SelectItemByKey(choice->id);
  // Written last, so that a port given by the caller stands even if selecting the security has
  // made FollowSecurity write one. 0 stands for the usual port.
  port->SetText(std::to_string(new_port ? new_port : qx::GetUsualPort({.security = new_security, .type = type})));
}

void ServerFields::SetLogin(const std::string& new_user, const std::string& new_password) {
  user->SetText(new_user);
  password->SetText(new_password);
}

bool ServerFields::Suggest(const std::string& new_host, int new_port, ConnectionSecurity new_security) {
  const std::string old_host = GetTrimmedText(host);
  // Host, port and security count as one: if the user has changed any of them since the last
  // suggestion, all three stay. An empty host is always filled.
  if (!old_host.empty() && GetServerText() != suggested_server_) return false;
  Fill(new_host, new_port, new_security);
  // Read back from the controls rather than built from the arguments, so that the next comparison
  // sees the same form, for example a host turned into Unicode.
  suggested_server_ = GetServerText();
  // True only if the host is another one; a change of port or security alone gives false.
  return GetTrimmedText(host) != old_host;
}

void ServerFields::SuggestUser(const std::string& new_user) {
  // A name that differs from the last suggestion is the user's own and stays, yet the new
  // suggestion is remembered.
  if (user->GetText() == suggested_user_) user->SetText(new_user);
  suggested_user_ = new_user;
}

Control* ServerFields::GetField(LoginFailure::Field field) const {
  if (field == LoginFailure::kSecurity) return security;
  // Whatever is neither security nor host leads to the password.
  return field == LoginFailure::kHost ? host : password;
}

std::string ServerFields::GetServerText() const {
  return GetTrimmedText(host) + ' ' + GetTrimmedText(port) + ' ' + std::to_string(static_cast<int>(GetSecurity()));
}

ConnectionSecurity ServerFields::GetSecurity() const {
  std::string id, text;
  security->GetSelectedItem(&id, &text);
  const auto* const choice = std::ranges::find(kSecurityChoices, id, &SecurityChoice::id);
  return choice == std::end(kSecurityChoices) ? ConnectionSecurity::TLS : choice->security;
}

qx::DetectInfo ServerFields::Read() const {
  qx::DetectInfo info;
  info.type = type;
  info.host = shared::ReadTypedHost(host->GetText());
  info.security = GetSecurity();
  info.port = ReadPort(GetTrimmedText(port));
  // Needs type and security, which are therefore set before. An empty or unusable port gets the
  // usual one.
  if (!info.port) info.port = qx::GetUsualPort(info);
  info.user = GetTrimmedText(user);
  // Only a text that reads as an address with a domain is replaced by its cleaned form; a plain
  // login name stays as typed.
  if (const std::string address = shared::ReadTypedAddress(info.user); !shared::GetMailDomain(address).empty()) {
    info.user = address;
  }
  // Not trimmed, unlike the other fields, since spaces may belong to a password.
  info.pass = password->GetText();
  return info;
}

void ServerFields::FollowSecurity() {
  const int typed = ReadPort(GetTrimmedText(port));
  const auto usual = [this](ConnectionSecurity of) { return qx::GetUsualPort({.security = of, .type = type}); };
  const auto is_typed = [&](const SecurityChoice& choice) { return usual(choice.security) == typed; };
  // The port follows the security only if it is missing or usual for one of the choices. If 993 is
  // such a port, it is replaced when the choice changes, while an unusual one like 10993 is taken
  // as the user's own and stays.
  if (!typed || std::ranges::any_of(kSecurityChoices, is_typed)) port->SetText(std::to_string(usual(GetSecurity())));
}

void ShowMissingField(Window* window, std::string_view text_id, Control* field) {
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWrong);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_OK", "", "");
  // The focus moves once the box has been answered, as the modal box holds it until then.
  box->ShowModal(window->GetHandle(), field->ToWeakCallback([field](int) { field->SetFocus(); }));
}

}  // namespace ui
