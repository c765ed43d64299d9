/*
 * Turns an address with a password, or with a provider's code, into an account through a chain of
 * asynchronous steps on one object. Login clears what an earlier attempt left, Begin chooses the
 * route, and the routes lead to SetupAccount when a login is accepted or to a failure that Finish
 * reports. Where servers have to be looked for, the steps go round from AskForServers to
 * DidDetectConfig and back, as long as a candidate proves absent. Answers come through weak_, so
 * invalidating it drops what is still under way.
 */
#include "ui/login_window/login_controller.h"

#include "engine/accounts/account_life_span.h"
#include "engine/accounts/account_servers.h"
#include "engine/accounts/enterprise_accounts.h"
#include "engine/frame/login_hosts.h"
#include "engine/webmail/mail_recall_switch.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/sockets/dns.h"
#include "protocol/base/error_code.h"
#include "protocol/channel/session_manager.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "protocol/rorav/core.h"
#include "shared/address_text.h"
#include "shared/net_util.h"
#include "shared/service_settings.h"
#include "ui/network/network_status_manager.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

constexpr char kOfflineText[] = "STRID_LOGIN_ERROR_NET_LINK", kNotRestoredText[] = "STRID_LOGIN_ACTIVE_FAILED";

bool IsOffline() {
  return NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline;
}

// There is no such server, so there may be another one.
bool IsAbsent(const shared::ErrorPtr& error) {
  // Exchange errors have codes of their own, so they are told apart before CodeOf. A refused
  // password is not absence: that server is there, and the search stops at it.
  if (error->domain == qx::kExchangeErrorDomain) {
    return error->code == qx::kExchangeNotFound || error->code == qx::kExchangeNoAnswer;
  }
  const mail::ErrorCode code = mail::CodeOf(error);
  return code == mail::ErrorCode::Connection || code == mail::ErrorCode::NoValidServerFound;
}

// An address of the maker's own mail, which this client reaches.
bool IsWebmail(const std::string& address) {
  const std::string domain = platform::ToLowerAscii(shared::GetMailDomain(address));
  return xqp::HasChannelServices() && std::ranges::count(shared::GetServiceTexts("mail_domains"), domain) > 0;
}

}  // namespace

void LoginController::Login(Request request, Callback callback) {
  // An answer to the earlier attempt would otherwise come in later and act on the new request.
  weak_.Invalidate();
  request_ = std::move(request);
  callback_ = std::move(callback);
  servers_.reset();
  error_ = nullptr;
  search_.reset();
  detect_flow_.reset();
  setting_up_ = has_autodiscovered_ = false;
  known_ = cache::GetAccountConfig(request_.relogin);
  if (IsOffline()) return Finish({.failure = {.text_id = kOfflineText}});
  if (!request_.restored) return Begin();
  // Begin and Restore read known_, so they wait for this answer. Restore dereferences it without a
  // test, which holds because a null ends the attempt here.
  qx::AccountLifeSpan::ReadDeactivated(request_.restored, weak_.Bind([this](const cache::AccountConfigPtr& known) {
    if (!known) return Finish({.failure = {.text_id = kNotRestoredText}});
    known_ = known;
    Begin();
  }));
}

// The order is a ranking: a provider's code goes before typed servers, these before the servers
// that the account had, and the search comes last. Only the search fills search_, by which
// DidDetectConfig knows that another candidate may follow.
void LoginController::Begin() {
  if (request_.provider) return FetchTokens();
  if (!request_.servers.empty()) {
    // An account that is there goes on as the device that its server knows.
    if (request_.relogin && known_) {
      for (qx::DetectInfo& server : request_.servers) server.stored = known_->ActiveSyncServerConfig;
    }
    return DetectConfig(request_.servers);
  }
  // Where the servers of a removed account cannot be read any more, they are looked for as those of a new one.
  if (known_ && (request_.relogin || known_->HasCredentials())) {
    if (known_->RoravServerConfig) return SetupWebmail();
    const std::vector<qx::DetectInfo> servers = qx::GetAccountServers(*known_, request_.password);
    return servers.empty() ? Fail(nullptr) : DetectConfig(servers);
  }
  if (IsWebmail(request_.address)) return SetupWebmail();
  search_.emplace(shared::GetMailDomain(request_.address));
  AskForServers();
}

void LoginController::SetupWebmail() {
  entity::AccountInfo account;
  account.meta.type = entity::kWebmail;
  auto server = std::make_shared<entity::RoravServerConfig>();
  // A known webmail account logs in with the user name stored for it, which need not be the
  // address in the request.
  server->user = known_ && known_->RoravServerConfig ? known_->RoravServerConfig->user : request_.address;
  server->pass = request_.password;
  account.config.RoravServerConfig = server;
  rorav::Core::GetInstance()->Verify(
      server->user, server->pass, request_.sms_verified,
      weak_.Bind([this, account](const auto&, const shared::ErrorPtr& error, const auto&) {
        error ? Fail(error) : SetupAccount(account);
      }));
}

void LoginController::LoginAfterSms(bool verified, Callback callback) {
  Request request = request_;
  request.sms_verified = verified;
  Login(std::move(request), std::move(callback));
}

// Goes on with the attempt that ended, so request_, servers_ and error_ are kept, unlike in Login.
// A no falls back on what the search had found before Exchange was tried.
void LoginController::LoginAtHost(const std::string& host, bool may_have_login, Callback callback) {
  callback_ = std::move(callback);
  qx::SetLoginHostAnswer(request_.address, host, may_have_login);
  may_have_login ? Autodiscover() : DidSearchInVain();
}

// Once SetupAccount has begun, this refuses and leaves the callback in place, so the result still
// arrives. Before that, the answers are cut off first and the detection is stopped after them.
bool LoginController::Cancel() {
  if (setting_up_) return false;
  weak_.Invalidate();
  callback_ = nullptr;
  if (detect_flow_) detect_flow_->Cancel();
  return true;
}

void LoginController::AskForServers() {
  search_->Next(weak_.Bind([this](const ServerConfig* servers) { DidFindServers(servers); }));
}

void LoginController::DidFindServers(const ServerConfig* servers) {
  if (!servers) return search_->is_in_table() ? DidSearchInVain() : Autodiscover();
  // The mails of a company may lie there, too.
  const bool is_elsewhere = !oauth::FindProviderOfDomain(shared::GetMailDomain(request_.address));
  // Example: an address at example.com whose IMAP server is Google's is sent to the web login,
  // while a domain that is itself a provider's goes on with the password.
  const bool at_google = is_elsewhere && oauth::FindProviderOfServer(servers->imap_server) == oauth::kGoogle;
  if (auto provider = at_google ? oauth::GetProvider(oauth::kGoogle) : std::nullopt) {
    return Finish({.failure = {.help = LoginFailure::kWebLogin}, .provider = std::move(provider)});
  }
  // DetectConfig dereferences servers_ when its list is empty, so it has to be set before the
  // call.
  servers_ = *servers;
  DetectConfig({});
}

// The servers of many offices speak only this, and their address gives nothing away.
void LoginController::Autodiscover() {
  has_autodiscovered_ = true;
  qx::DetectInfo exchange;
  exchange.type = qx::DetectInfo::kActiveSync;
  exchange.user = request_.address;
  exchange.pass = request_.password;
  DetectConfig({exchange});
}

void LoginController::DetectConfig(const std::vector<qx::DetectInfo>& candidates) {
  detect_flow_ = std::make_unique<qx::AccountConfigDetectFlow>();
  for (const qx::DetectInfo& candidate : candidates) detect_flow_->AddServerConfig(candidate);
  if (candidates.empty()) detect_flow_->SetAccount(request_.address, request_.password, &*servers_);
  // What the user typed may be wrong at either server; those that were found are known to be there.
  const bool detect_smtp = std::ranges::count(candidates, int{qx::DetectInfo::kSMTP}, &qx::DetectInfo::type) > 0;
  detect_flow_->Start(detect_smtp,
                      weak_.Bind([this](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
                        DidDetectConfig(error, std::move(account));
                      }));
}

void LoginController::DidDetectConfig(const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
  if (!error) return SetupAccount(std::move(*account));
  LOG(ERROR) << "Account login detect config failure. " << shared::ToText(error);
  // Exchange was the last resort. An error from a server that exists is shown, while
  // kExchangeNotFound only tells that the guess was wrong and leads back to the outcome of the
  // search.
  if (has_autodiscovered_) {
    const bool is_there = error->domain == qx::kExchangeErrorDomain && error->code != qx::kExchangeNotFound;
    return is_there ? Fail(error) : DidSearchInVain();
  }
  // If the first candidate gives no connection, the next one is asked; if that one refuses the
  // password, the attempt fails at once and no third is tried. Typed servers have no search_, so
  // their error is final.
  if (!search_ || !IsAbsent(error)) return Fail(error);
  // This error belongs to the candidate in servers_, so DidSearchInVain can report the two
  // together even after Exchange was tried in between.
  error_ = error;
  AskForServers();
}

void LoginController::SetupAccount(entity::AccountInfo account) {
  setting_up_ = true;
  if (request_.relogin) {
    // Read again, not taken from known_, because the account may have gone or changed while the
    // servers were asked.
    const cache::AccountConfigPtr known = cache::GetAccountConfig(request_.relogin);
    if (!known || known->Type != account.meta.type) {
      return Fail(shared::MakeLogicError(0, "", "The account is of another kind."));
    }
    account.config.MailBackupType = known->MailBackupType;  // which is not typed here
    const auto did_store = [this](const shared::ErrorPtr& error) { DidSetupAccount(error, {.id = request_.relogin}); };
    return qx::StoreAccountServers(request_.relogin, account.config, true, weak_.Bind(did_store));
  }
  account.config.Type = account.meta.type;
  if (request_.restored) return Restore(account.config);
  // For anna@xn--bcher-kva.example this is 5: the name keeps anna@ and shows the rest as
  // bücher.example, while the email keeps the encoded form. Without an @, npos + 1 is 0 and the
  // whole text is taken for the domain.
  const size_t domain = request_.address.rfind('@') + 1;
  account.meta.email = account.config.Email = request_.address;
  account.meta.name = request_.address.substr(0, domain) + shared::IdnToUnicode(request_.address.substr(domain));
  if (servers_) qx::TakePublishedServices(*servers_, &account.config);
  // It goes on without this controller.
  std::make_shared<qx::SetupAccountFlow>()->Start(
      account,
      weak_.Bind([this](const shared::ErrorPtr& error, entity::AccountKey key) { DidSetupAccount(error, key); }),
      request_.replaced);
}

void LoginController::Restore(const entity::AccountConfig& login) {
  if (known_->Type != login.Type) return Finish({.failure = {.text_id = kNotRestoredText}});
  auto config = std::make_shared<entity::AccountConfig>(login);
  config->MailBackupType = known_->MailBackupType;
  const auto did_activate = [this](bool active) {
    if (!active) return Finish({.failure = {.text_id = kNotRestoredText}});
    DidSetupAccount(nullptr, {.id = request_.restored, .kind = known_->Type});
  };
  qx::AccountLifeSpan::DoActive(request_.restored, weak_.Bind(did_activate), config);
}

void LoginController::DidSetupAccount(const shared::ErrorPtr& error, entity::AccountKey account) {
  if (error) return Fail(error);
  if (entity::TraitsOf(account.kind).recalls_mails) qx::OpenMailRecallSwitch(account.id, {});
  Finish({.account = account.id});
}

// Servers that were found but failed say more than a search without any result, so their error is
// preferred.
void LoginController::DidSearchInVain() {
  servers_ ? Fail(error_) : DidFindNothing();
}

// The DNS answer separates a domain that does not exist, where the address has to be corrected,
// from one whose servers the user has to type.
void LoginController::DidFindNothing() {
  if (request_.restored) return Fail(nullptr);  // the address was right before
  const auto did_ask = [this](bool absent) {
    if (!absent) return Fail(nullptr);
    Finish({.failure = {.help = LoginFailure::kAddress, .text_id = "STRID_LOGIN_ERROR_NO_DOMAIN"}});
  };
  platform::QueryDomainAbsent(shared::GetMailDomain(request_.address), weak_.Bind(did_ask));
}

void LoginController::Fail(const shared::ErrorPtr& error) {
  Result result;
  if (!request_.provider) result.servers = servers_;
  const std::string domain = platform::ToLowerAscii(shared::GetMailDomain(request_.address));
  result.failure = error ? DescribeLoginFailure(error, domain, detect_flow_ ? detect_flow_->failed() : qx::DetectInfo())
                         : LoginFailure{.help = LoginFailure::kServers,
                                        .text_id = "STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1",
                                        .field = LoginFailure::kHost};
  // A refused password shows that the server was reached, so it is reported without asking the
  // proxy.
  const bool may_be_proxy = result.failure.help == LoginFailure::kServers || result.failure.text_id == kOfflineText;
  may_be_proxy ? CheckProxy(std::move(result)) : Finish(result);
}

// A network that went meanwhile, or a proxy that does not work, looks like a server that is away.
void LoginController::CheckProxy(Result result) {
  if (IsOffline()) {
    result.failure = {.text_id = kOfflineText};
    return Finish(result);
  }
  const proxy::CustomProxyPtr proxy = proxy::CustomProxyManager::GetInstance()->GetProxyConfig();
  if (!proxy) return Finish(result);
  TestProxyValidity(*proxy, weak_.Bind([this, result = std::move(result)](int problem) mutable {
    if (problem != 0) {
      result.failure = {.help = LoginFailure::kProxy, .text_id = "STRID_LOGIN_ERROR_PROXY_DISCONNECTED"};
    }
    Finish(result);
  }));
}

// callback_ is emptied before the call, so a second Finish does nothing, and a new Login started
// by the callback keeps its own. The local copy outlives this object, and no member may be touched
// after the call.
void LoginController::Finish(const Result& result) {
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(result);  // which may delete this
}

}  // namespace ui
