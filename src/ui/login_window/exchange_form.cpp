/*
 * Moves the settings of an Exchange server between a DetectInfo and the input fields, and marks
 * the field that is missing or wrong. Fill keeps the stored server, which Read needs to recognize
 * an unchanged address and keep its full URL. ShowMissing and ShowError both clear the earlier
 * mark through HideError and then set a new one through Mark, so marked_ is at most one field. The
 * controls belong to the window and must outlive this object.
 */
#include "ui/login_window/exchange_form.h"

#include <charconv>
#include <tuple>

#include "platform/http/url.h"
#include "shared/net_util.h"
#include "shared/typed_address.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/server_form.h"

namespace ui {
namespace {

using entity::ConnectionSecurity;

constexpr char kFieldClass[] = "simple normal prompt", kWrongClass[] = "simple normal prompt wrong_field";

// "mail.example.org", with ":8443" or as a whole address of a page there.
std::string DescribeHost(const platform::http::Url& url) {
  // The port appears only where the URL names one, so a usual address stays short. International
  // names are shown in their readable form.
  return shared::IdnToUnicode(url.host()) + (url.has_port() ? ":" + std::to_string(url.port()) : "");
}

}  // namespace

ExchangeFields::ExchangeFields(const Controls& controls) : controls_(controls) {
  SetPasswordStyle(controls_.password);
  // Both events share this handler, which reads the state anew: the warning shows exactly while
  // TLS is off.
  const auto warn = [this](const EventArgs&) {
    controls_.no_tls->SetVisible(!controls_.tls->IsSelected());
    return true;
  };
  controls_.tls->AttachSelect(warn);
  controls_.tls->AttachUnSelect(warn);
}

void ExchangeFields::Fill(const qx::DetectInfo& server) {
  stored_ = server.stored;
  const auto url = platform::http::Url::Parse(qx::BuildActiveSyncURL(server));
  controls_.host->SetText(url ? DescribeHost(*url) : "");
  controls_.domain->SetText(server.domain);
  controls_.user->SetText(server.user);
  controls_.password->SetText(server.pass);
  // Without a usable URL, as for a new account, TLS is on. Otherwise the box follows the scheme.
  controls_.tls->Selected(!url || url->scheme() == "https", true);
}

void ExchangeFields::SuggestLogin(const std::string& user, const std::string& password) {
  if (controls_.user->GetText() == suggested_user_) controls_.user->SetText(user);
  suggested_user_ = user;
  if (controls_.password->GetText().empty()) controls_.password->SetText(password);
}

qx::DetectInfo ExchangeFields::Read() const {
  qx::DetectInfo server;
  server.type = qx::DetectInfo::kActiveSync;
  server.security = controls_.tls->IsSelected() ? ConnectionSecurity::TLS : ConnectionSecurity::Clear;
  const std::string typed = GetTrimmedText(controls_.host);
  // The scheme is added just for the parser: "mail.example.org:8443" gives the host and port 8443.
  // Whether TLS is used comes from the check box. A text that can't be parsed leaves the host
  // empty.
  if (const auto url = platform::http::Url::Parse(typed.contains("://") ? typed : "https://" + typed)) {
    server.host = shared::ReadTypedHost(url->host());
    if (url->has_port()) server.port = url->port();
  }
  server.domain = GetTrimmedText(controls_.domain);
  server.user = GetTrimmedText(controls_.user);
  if (const size_t slash = server.user.find('\\'); slash != std::string::npos) {  // as others want it
    // "EXAMPLE\anna" becomes the domain EXAMPLE and the user anna. This wins over the domain
    // field.
    server.domain = server.user.substr(0, slash);
    server.user = server.user.substr(slash + 1);
  }
  server.pass = controls_.password->GetText();
  server.stored = stored_;
  // Its path may be another one than usual.
  const auto known = stored_ ? platform::http::Url::Parse(stored_->url) : std::nullopt;
  // Host, port and security must be set by now, for the URL is built from them to be compared with
  // the stored one.
  const auto built = platform::http::Url::Parse(qx::BuildActiveSyncURL(server));
  const bool is_same =
      known && built && known->scheme() == built->scheme() && DescribeHost(*known) == DescribeHost(*built);
  // Scheme, host and port are unchanged, so the stored URL is kept with its own path. After any
  // change there the usual path applies again.
  if (is_same) server.url = stored_->url;
  return server;
}

bool ExchangeFields::ShowMissing() {
  HideError();
  // Checked in this order, and only the first empty one is marked. The domain may stay empty.
  const std::pair<RichEdit*, const char*> needed[] = {{controls_.host, "STRID_LOGIN_EXCHANGE_SEVER_NULL"},
                                                      {controls_.user, "STRID_LOGIN_EXCHANGE_ACCOUNT_NOT_NULL"},
                                                      {controls_.password, "STRID_LOGIN_EXCHANGE_PASSWORD_NOT_NULL"}};
  for (const auto& [field, text_id] : needed) {
    if (!GetTrimmedText(field).empty()) continue;
    Mark(field, text_id);
    return true;
  }
  return false;
}

void ExchangeFields::ShowError(const LoginFailure& failure) {
  HideError();
  // Every failure not about the password marks the host.
  Mark(failure.field == LoginFailure::kPassword ? controls_.password : controls_.host, failure.text_id);
  marked_->SetSelAll();
}

void ExchangeFields::Mark(RichEdit* field, std::string_view text_id) {
  // Forgets the field marked before without resetting it, so callers go through HideError first.
  marked_ = field;
  field->SetClass(kWrongClass);
  controls_.error->SetText(GetStringById(text_id));
  controls_.error->SetVisible(true);
  field->SetFocus();
}

void ExchangeFields::HideError() {
  // The pointer is cleared with the mark, so a second call finds no field to reset.
  if (marked_) std::exchange(marked_, nullptr)->SetClass(kFieldClass);
  controls_.error->SetVisible(false);
}

void ExchangeFields::FocusFirstField() {
  const bool has_host = !GetTrimmedText(controls_.host).empty();
  (has_host ? controls_.password : controls_.host)->SetFocus();
}

}  // namespace ui
