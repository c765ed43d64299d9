/*
 * Tells whether a typed password opens an account. Verify compares it with the stored one first,
 * and asks the server only about another password, and only if KnowsItsServer accepts the
 * connection. That login uses a copy of the account's settings with the typed password in place of
 * the stored one; its answer comes back through weak_. Each way ends in ReportResult, which uses
 * up the callback.
 */
#include "engine/accounts/account_verifier.h"

#include "engine/frame/mail_server.h"
#include "engine/lock/app_locker.h"
#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"

namespace qx {
namespace {

constexpr int kOperationPriority = 3;

template <class Server>
void SetPassword(const std::string& password, std::shared_ptr<const Server>* server) {
  // A server that the account does not have stays null. The others are shared and const, so a
  // changed copy takes the place of the record.
  if (!*server) return;
  auto changed = std::make_shared<Server>(**server);
  if constexpr (requires { changed->verifyMethod; }) changed->verifyMethod = entity::kByPassword;
  changed->pass = password;
  *server = std::move(changed);
}

// Who has the computer also has its network: over an open connection anybody can play the server and say yes. Only
// where the data has come from another computer nothing else is left to ask, and its files are open to whoever brought
// them.
bool KnowsItsServer(const entity::AccountConfig& config) {
  constexpr auto kOpen = entity::ConnectionSecurity::Clear;
  if (!AppLocker::GetInstance()->CanCheckCode()) return true;
  // The first receiving server found decides, and SMTP is not looked at. An ActiveSync url has to
  // begin with "https:" in any letter case, so an empty one fails.
  if (const auto* const imap = entity::GetImapServer(config)) return imap->sslType != kOpen;
  if (const auto* const pop = entity::GetPopServer(config)) return pop->sslType != kOpen;
  const auto* const exchange = entity::GetActiveSyncServer(config);
  return !exchange || platform::ToLowerAscii(exchange->url).starts_with("https:");
}

}  // namespace

entity::AccountConfig WithPassword(entity::AccountConfig config, const std::string& password) {
  SetPassword(password, &config.IMAPServerConfig);
  SetPassword(password, &config.POPServerConfig);
  SetPassword(password, &config.SMTPServerConfig);
  SetPassword(password, &config.RoravServerConfig);
  SetPassword(password, &config.ActiveSyncServerConfig);
  return config;
}

void AccountVerifier::Verify(Callback done) {
  done_ = std::move(done);
  const entity::AccountConfig& config = account_.config;
  // An empty password must not match an account that has none stored; it ends as a wrong one
  // without a login.
  if (!password_.empty() && password_ == config.GetPassword()) {
    ReportResult(kVerified);
  } else if (password_.empty() || !KnowsItsServer(config)) {
    ReportResult(kWrongPassword);
  } else {
    CheckLogin();
  }
}

void AccountVerifier::CheckLogin() {
  const entity::AccountConfig config = WithPassword(account_.config, password_);
  MailServer::Of(config.Type)->CheckLogin(config, kOperationPriority, weak_.Bind([this](const shared::ErrorPtr& error) {
    DidCheckLogin(error);
  }));
}

void AccountVerifier::DidCheckLogin(const shared::ErrorPtr& error) {
  if (!error) return ReportResult(kVerified);
  LOG(WARNING) << "The login of " << LogAccountKey(account_.meta.key()) << " is not verified: " << error;
  switch (mail::MeaningOf(error)) {
    case mail::Meaning::kNoConnection:
      return ReportResult(kNetworkFailure);
    case mail::Meaning::kLoginRefused:
      return ReportResult(kWrongPassword);
    default:
      return ReportResult(kOtherFailure);
  }
}

void AccountVerifier::ReportResult(Result result) {
  // The callback is moved out first: it runs once, and no member is touched after it.
  if (const Callback done = std::exchange(done_, nullptr)) done(result == kVerified, result);
}

}  // namespace qx
