/*
 * Adds the contact, calendar and company services that a mail domain publishes to an account's
 * settings, and looks for older accounts that lack them. FindEnterpriseAccountsFlow takes one
 * account at a time from the end of its list: DoNext looks in LocalConfig, DoAskMaker sends a
 * request if nothing is found there, and DidAskMaker evaluates either answer. A match is written
 * twice, to the cache at once and to the storage in a task for the database. Since accounts may
 * change or go between the steps, the flow keeps ids and looks each account up again.
 */
#include "engine/accounts/enterprise_accounts.h"

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/access_token.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "protocol/config/local_config.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

constexpr char kAskedKey[] = "EnterpriseAsked";

// "host", "host/path" or a whole address.
template <class Config>
std::shared_ptr<const Config> MakeDavConfig(const std::string& server, bool https, bool Config::*encrypted) {
  // Null leaves the service unset, so that a later call may still fill it.
  if (server.empty()) return nullptr;
  auto config = std::make_shared<Config>();
  (*config).*encrypted = https;
  const bool whole = server.find("://") != server.npos;
  const auto url = platform::http::Url::Parse(whole ? server : "https://" + server);
  config->host = url ? url->host() : server;
  if (url && url->path() != "/") config->path = url->path();
  return config;
}

// Also keeps the callers from a null IMAP record, which GetServices reads without a check.
bool MayBeUnknown(const entity::AccountInfo& account) {
  const config::ConfigService* const settings = config::GetAccountConfigService(account.meta.id);
  return account.config.IMAPServerConfig && !account.config.Enterprise && settings && !settings->GetBool(kAskedKey);
}

// Large services are none of the enterprise mail: the address and the server tell.
std::vector<std::string> GetServices(const entity::AccountInfo& account) {
  std::vector<std::string> domains{platform::ToLowerAscii(shared::GetMailDomain(account.meta.email))};
  std::string host = platform::ToLowerAscii(account.config.IMAPServerConfig->host);
  // After the domain of the address come the host and its parents: "a.b.c" adds "a.b.c" and "b.c",
  // but not "c", which has no dot left. The address domain has to stay first, as DoNext asks the
  // maker about the front one.
  for (size_t dot; (dot = host.find('.')) != host.npos; host.erase(0, dot + 1)) domains.push_back(host);
  return domains;
}

void Store(int64_t account, const ServerConfig& servers) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // The settings are loaded again and changed within one transaction, instead of writing the
  // cached ones, so that other stored values are not overwritten with older ones.
  const bool stored = storage && storage->ExecuteInTransaction([&] {
    entity::AccountConfig config;
    if (!storage->config_provider()->LoadAccountConfig(&config)) return false;
    TakePublishedServices(servers, &config);
    return storage->config_provider()->SaveAccountConfig(config);
  });
  if (!stored) LOG(ERROR) << "An account of the enterprise mail is known as one until the end only";
}

}  // namespace

void TakePublishedServices(const ServerConfig& servers, entity::AccountConfig* config) {
  if (!config->ContactConfig) {
    config->ContactConfig = MakeDavConfig(servers.carddav_server, servers.carddav_https, &entity::ContactConfig::ssl);
  }
  if (!config->EPContactConfig) {
    config->EPContactConfig =
        MakeDavConfig(servers.carddav_c_server, servers.carddav_c_https, &entity::ContactConfig::ssl);
  }
  if (!config->CalendarConfig) {
    config->CalendarConfig = MakeDavConfig(servers.caldav_server, servers.caldav_https, &entity::CalendarConfig::https);
  }
  // Unlike the records above, this flag is overwritten on each call. The settings server counts
  // only for the enterprise mail.
  config->Enterprise = servers.corp;
  if (!servers.corp || servers.setting_server.empty()) return;
  // The record is shared and const; the copy keeps its other values.
  auto settings = config->WebMailSettings ? std::make_shared<entity::WebMailSettings>(*config->WebMailSettings)
                                          : std::make_shared<entity::WebMailSettings>();
  settings->enterpriseSettings = servers.setting_server;
  config->WebMailSettings = std::move(settings);
}

bool MayTypeServer(const entity::AccountConfig& config, DavService service) {
  const entity::AccountTraits& traits = entity::TraitsOf(config.Type);
  // An account that logs in with a token, or that is at Gmail, is ruled out for both services.
  if (UsesAccessToken(config) || shared::IsGmailDomain(config.GetServerDomain())) return false;
  return service == DavService::kCalendars ? !traits.has_own_calendar : traits.has_contact_server;
}

void FindEnterpriseAccountsFlow::Run() {
  // Without an endpoint there is nobody to ask, and no account is marked as asked.
  if (!protocol::HasServiceEndpoint(protocol::Service::kMailServerSettings)) return;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (MayBeUnknown(*account)) accounts_.push_back(account->meta.id);
  }
  if (accounts_.empty()) return;
  Start();
  DoNext();
}

void FindEnterpriseAccountsFlow::DoNext() {
  if (accounts_.empty()) return Finish();
  const cache::AccountInfoPtr account = cache::GetAccount(accounts_.back());
  // The account may have been removed or changed since Run made the list. It stays at the end of
  // the list while it is asked about, because DidAskMaker takes its id from there.
  if (!account || !MayBeUnknown(*account)) {
    accounts_.pop_back();
    return DoNext();
  }
  const std::vector<std::string> services = GetServices(*account);
  // The domain is copied, as the list of services is gone if the answer comes later.
  const auto did_look = [this, domain = services.front()](const ServerConfig* known) {
    known ? DidAskMaker(known) : DoAskMaker(domain);
  };
  LocalConfig::GetInstance()->GetConfig(services, weak_.Bind(did_look));
}

void FindEnterpriseAccountsFlow::DoAskMaker(const std::string& domain) {
  request_.Start(domain, [this](const ServerConfig* servers) { DidAskMaker(servers); });
}

void FindEnterpriseAccountsFlow::DidAskMaker(const ServerConfig* servers) {
  const int64_t id = accounts_.back();
  accounts_.pop_back();
  // Posted, not called: DoNext may start request_ again, and was_answered() below must still speak
  // of this answer. It comes before the returns, so that the flow goes on after each of them.
  shared::PostTaskToMain(weak_.Bind([this] { DoNext(); }));
  const cache::AccountInfoPtr account = cache::GetAccount(id);
  config::ConfigService* const settings = config::GetAccountConfigService(id);
  // Without an answer the next start asks again.
  if ((!servers && !request_.was_answered()) || !account || !settings) return;
  // Set for a negative answer too, so that later starts leave the account alone.
  settings->SetBool(kAskedKey, true);
  settings->Serialize();
  const entity::IMAPServerConfig* const own = account->config.IMAPServerConfig.get();
  // The domain of the address may belong to the enterprise mail while the account uses another
  // server; only the same IMAP host proves it.
  if (!servers || !servers->corp || !own || !platform::EqualsIgnoringCase(own->host, servers->imap_server)) return;
  LOG(INFO) << "An account of the enterprise mail was found";
  cache::ChangeAccount(id, [&](entity::AccountInfo* info) { TakePublishedServices(*servers, &info->config); });
  // The task runs later, so it gets its own copy of what `servers` points to.
  shared::PostTaskToDb([id, found = *servers] { Store(id, found); });
}

}  // namespace qx
