/*
 * Finds out step by step which CalDAV server an account uses, how to log in there and where the
 * user's calendars are. Start goes from the host to the login, the principal, the home set and the
 * allowed methods, and leaves out what is stored already; Try enters at the principal with a login
 * given to it. Each step fills more of server_, which the later ones read and the callback gets in
 * the end. A run ends in Answer, with the server, with an error or with neither.
 */
#include "engine/calendar/caldav_discovery.h"

#include "engine/contacts/refused_login.h"
#include "engine/frame/login_hosts.h"
#include "entity/account_traits.h"
#include "entity/service_hosts.h"
#include "model/cache/accounts.h"
#include "model/lookup/access_token.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"

namespace qx {
namespace {

constexpr char kWellKnown[] = "/.well-known/caldav";

shared::ErrorPtr MakeLogic(const char* description) {
  return shared::MakeLogicError(0, "Logical", description);
}

shared::ErrorPtr MakeNet(const char* description) {
  return shared::MakeNetError(0, "Net", description);
}

// Only host and path come from the place; https is set whatever the search has found.
entity::CalendarConfig MakeConfig(const webdav::ServerPlace& place) {
  entity::CalendarConfig config;
  config.https = true;
  config.host = place.host;
  config.path = place.path;
  return config;
}

}  // namespace

CalDavDiscovery::CalDavDiscovery(int64_t account, Callback callback)
    : account_(account), callback_(std::move(callback)) {}

void CalDavDiscovery::Start(bool anew) {
  anew_ = anew;
  const cache::AccountConfigPtr account = cache::GetAccountConfig(account_);
  if (!account) return Finish(MakeLogic("Account NOT found"));
  server_.user = account->GetUserName();
  server_.is_google = shared::IsGmailDomain(account->GetServerDomain());
  server_.is_corporate = account->IsCorporateServer();
  // A stored host comes before all other ways to find one. An empty one counts as none, so the
  // choices below are made again.
  if (account->CalendarConfig && !account->CalendarConfig->host.empty()) return DoGetToken();
  if (entity::TraitsOf(account->Type).has_own_calendar) {
    const auto config = entity::MakeBrellinCalendarConfig();
    return config->host.empty() ? Finish(nullptr) : DoStoreServer(*config);
  }
  if (server_.is_google) return DoStoreServer(*entity::MakeGoogleCalendarConfig());
  // DidFailPrincipal notes a refusal and stores an empty host, so a later run gets past the test
  // for a stored host. Without this line it would search again and offer the same login to the
  // same server.
  if (IsRefused(account_, DavService::kCalendars)) return Finish(nullptr);
  DoFindServer(*account);
}

void CalDavDiscovery::Try(const webdav::ServerPlace& place, const std::string& user, const std::string& password) {
  // This makes DoGetOptions answer without storing. As found_by_address_ stays false, a 401
  // reaches the caller as an error and is not noted as a refusal of the account.
  only_tries_ = true;
  server_.host = place.host;
  server_.user = user;
  server_.password = password;
  DoGetPrincipal(place.path);
}

// The server is a part of this object, so a receiver that drops the discovery must copy what it
// needs first.
void CalDavDiscovery::Answer(const CalDavServer* server, const shared::ErrorPtr& error) {
  const Callback callback = callback_;  // it may drop this object
  callback(server, error);
}

void CalDavDiscovery::DoFindServer(const entity::AccountConfig& account) {
  search_ = std::make_unique<webdav::ServerSearch>("caldav", account);
  if (!search_->HasDomain()) return Finish(MakeLogic("Cannot establish query domain"));
  LOG(INFO) << "Query calendar server config...";
  // From here on a 401 or 403 for the principal means that the guessed server does not take the
  // mail login. A later run that begins with the stored host leaves this false and reports the
  // error.
  found_by_address_ = true;
  search_->Start([this](const std::optional<webdav::ServerPlace>& place) {
    if (!place || !MayLogIn(*place)) return Finish(nullptr);
    DoStoreServer(MakeConfig(*place));
  });
}

bool CalDavDiscovery::MayLogIn(const webdav::ServerPlace& place) const {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  // It holds the account's id and not this object, which may be gone when the user agrees. A new
  // synchronisation is asked for then.
  const auto agreed = [id = account_] { GetServices().calendars->SyncLater(id); };
  return account &&
         (!place.may_be_a_website || MayLogInAt(account->email, place.host, LoginPurpose::kCalendars, agreed));
}

// The cache is set first because DoGetToken reads the config from there. A failed write to the
// database is only logged, and the run goes on. With an empty config, as after a refusal,
// DoGetToken finds no host and ends the run without an error.
void CalDavDiscovery::DoStoreServer(const entity::CalendarConfig& config) {
  LOG(INFO) << "Query calendar server config success. CalDAV host: " << config.host;
  cache::SetCalendarConfig(account_, &config);
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, stored = std::make_shared<entity::CalendarConfig>(config)] {
        storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
        return provider && provider->SetCalendarConfig(stored);
      },
      weak_.Bind([this](bool stored) {
        if (!stored) LOG(WARNING) << "Update calendar config failed";
        DoGetToken();
      }));
}

void CalDavDiscovery::DoGetToken() {
  const cache::AccountConfigPtr account = cache::GetAccountConfig(account_);
  if (!account || !account->CalendarConfig) return Finish(MakeLogic("No calendar config"));
  const entity::CalendarConfig& config = *account->CalendarConfig;
  if (config.host.empty()) return Finish(nullptr);
  server_.https = config.https;
  server_.host = config.host;
  // DidFailPrincipal tries this path when the well-known one fails.
  configured_path_ = config.path;
  const bool uses_oauth = UsesAccessToken(*account);
  if (server_.is_google) {
    // The kind of login decides the root of the paths at Google: with a token it is /caldav/v2/,
    // with a password /calendar/dav/ and another host as well. That host is set in server_ alone;
    // the stored config keeps its own.
    server_.google_prefix = uses_oauth ? "/caldav/v2/" : "/calendar/dav/";
    if (!uses_oauth) {
      LOG(INFO) << "Using deprecated google caldav server.";
      server_.host = QUORVANE_GOOGLE_PASSWORD_CALENDAR_HOST;
    }
  }
  if (!uses_oauth) {
    server_.password = account->GetPassword();
    return DidGetToken();
  }
  GetAccessToken(*account, weak_.Bind([this](const std::string& token, bool) {
    if (token.empty()) LOG(WARNING) << "Access token refresh fail.";
    if (token.empty()) return Finish(MakeNet("Refresh oauth token failure."));
    server_.access_token = token;
    DidGetToken();
  }));
}

void CalDavDiscovery::DidGetToken() {
  const cache::AccountConfigPtr account = cache::GetAccountConfig(account_);
  if (!account) return Finish(MakeLogic("No calendar config"));
  // With anew the stored home set is passed over, so the principal, the home set and the methods
  // are all asked for again.
  server_.home_set = anew_ ? "" : account->CalendarHomeSet;
  if (server_.home_set.empty()) return DoGetPrincipal(kWellKnown);
  LOG(INFO) << "Found calendar-home-set on db: " << server_.home_set;
  // CalDavServer puts a collection's name right behind the home set: without the slash, "/dav/u"
  // and "work" would become "/dav/uwork/".
  if (!server_.home_set.ends_with('/')) server_.home_set += '/';
  server_.allowed_methods = account->CalendarAllowedOptions;
  // 0 stands for methods not known yet, and only then is the server asked for them.
  server_.allowed_methods == 0 ? DoGetOptions() : Answer(&server_, nullptr);
}

void CalDavDiscovery::DoGetPrincipal(const std::string& path) {
  requests_.Send(server_.MakeXmlRequest(webdav::Method::kPropfind, path, "0", caldav::MakePrincipalBody()),
                 std::make_shared<webdav::CurrentUserPrincipalResponseSerializer>(),
                 [this, path](std::optional<std::string> href, const shared::ErrorPtr& error) {
                   if (error) return DidFailPrincipal(path, error);
                   if (href->empty()) return Finish(MakeNet("parse principal url failed"));
                   server_.principal = webdav::GetHrefPath(*href);
                   LOG(INFO) << "Principal url: " << server_.principal;
                   DoGetHomeSet();
                 });
}

// The user is told that the service is off, and where he opens it.
bool CalDavDiscovery::MayBeSwitchedOn(const shared::ErrorPtr& error) const {
  const cache::AccountConfigPtr account = cache::GetAccountConfig(account_);
  return error->code == 403 && account && shared::IsQQMailDomain(account->GetServerDomain());
}

void CalDavDiscovery::DidFailPrincipal(const std::string& path, const shared::ErrorPtr& error) {
  // The refusal is noted and an empty config stored, which ends the run with neither server nor
  // error. A 403 that MayBeSwitchedOn recognises goes on below instead, so that the caller can get
  // the error.
  if (found_by_address_ && (error->code == 401 || error->code == 403) && !MayBeSwitchedOn(error)) {
    LOG(WARNING) << "The calendar server wants another login: " << server_.host;
    NoteRefusal(account_, DavService::kCalendars);
    return DoStoreServer({});
  }
  const bool was_well_known = path == kWellKnown;
  // With "/dav/" configured, a failure at the well-known path leads to "/dav/". If that fails too,
  // path is no longer the well-known one, so there is no third try and no loop.
  const bool has_other = !configured_path_.empty() && configured_path_ != path;  // some answer where they are found
  if (was_well_known && has_other) return DoGetPrincipal(configured_path_);
  if (was_well_known && error->code == 404) {
    LOG(INFO) << "Well-known 404 for host : " << server_.host;
    if (server_.is_google) return DoGetPrincipal(server_.google_prefix + server_.user + "/user/");
  }
  // Here the account is marked as not logged in and the observers of kLoginFailed hear of it,
  // while the caller gets no error.
  if (error->code == 403 && server_.is_google) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
    cache::UpdateAccountAuthentication(account_, false);
    if (account) {
      notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kLoginFailed, *account);
    }
    return Finish(nullptr);
  }
  Finish(error);
}

void CalDavDiscovery::DoGetHomeSet() {
  requests_.Send(server_.MakeXmlRequest(webdav::Method::kPropfind, server_.principal, "0", caldav::MakeHomeSetBody()),
                 std::make_shared<caldav::CalendarSetURLResponseSerializer>(),
                 [this](std::optional<std::string> href, const shared::ErrorPtr& error) {
                   if (error) return Finish(error);
                   if (href->empty()) return Finish(MakeNet("parse calendar-home-set failed"));
                   server_.home_set = webdav::GetHrefPath(*href);
                   if (!server_.home_set.ends_with('/')) server_.home_set += '/';
                   LOG(INFO) << "Got calendar-home-set from server: " << server_.home_set;
                   DoGetOptions();
                 });
}

void CalDavDiscovery::DoGetOptions() {
  // The principal is empty when the home set came from the store, since the steps that find it
  // were left out.
  const std::string& path = server_.principal.empty() ? server_.home_set : server_.principal;
  requests_.Send(server_.MakeRequest<webdav::AuthRequestSerializer>(webdav::Method::kOptions, path),
                 std::make_shared<webdav::OptionsResponseSerializer>(),
                 [this](std::optional<std::vector<std::string>> names, const shared::ErrorPtr& error) {
                   if (error) return Finish(error);
                   server_.allowed_methods = webdav::ParseAllowedMethods(*names);
                   // Storing 0 would be of no use, as DidGetToken reads it as not known.
                   if (server_.allowed_methods == 0) return Finish(MakeNet("parse ALLOW failed"));
                   only_tries_ ? Answer(&server_, nullptr) : DoStoreHomeSet();
                 });
}

void CalDavDiscovery::DoStoreHomeSet() {
  const std::string home_set = server_.home_set;
  const auto options = static_cast<int64_t>(server_.allowed_methods);
  // The task has copies of all it needs, for it runs on another thread and may outlast this
  // object. If it fails, a later start of the client has to find the place again.
  shared::PostTaskToDb([account = account_, home_set, options] {
    storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
    if (!provider || !provider->SetCalendarHomeSet(home_set) || !provider->SetCalendarAllowedOptions(options)) {
      LOG(WARNING) << "Update calendar config failed";
    }
  });
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
    info->config.CalendarHomeSet = home_set;
    info->config.CalendarAllowedOptions = options;
  });
  // This comes last because the callback may drop this object.
  Answer(&server_, nullptr);
}

}  // namespace qx
