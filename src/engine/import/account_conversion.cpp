#include "engine/import/account_conversion.h"

#include <algorithm>
#include <charconv>

#include "engine/import/account_key.h"
#include "engine/import/cfg_table.h"
#include "engine/import/old_paths.h"
#include "entity/account_traits.h"
#include "entity/signature.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/http/url.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/service_settings.h"
#include "shared/text.h"

namespace migration {
namespace {

using entity::ConnectionSecurity;

struct OldSettings {
  std::string GetText(std::string_view name) const {
    const auto found = values.find(std::string(name));
    return found == values.end() ? "" : std::string(shared::TrimAscii(found->second));
  }
  // The number at its beginning; 0 without one.
  int64_t GetNumber(std::string_view name) const {
    const std::string text = GetText(name);
    int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
  }
  CfgTable values;
};

bool IsWebmailDomain(const std::string& domain) {
  return shared::IsBrellinMailDomain(domain) || std::ranges::count(shared::GetServiceTexts("mail_domains"), domain) > 0;
}

template <class Config>
std::shared_ptr<Config> MakeServer(const std::string& user, const std::string& password, const std::string& host,
                                   int64_t port, ConnectionSecurity security) {
  auto server = std::make_shared<Config>();
  server->user = user;
  server->pass = password;
  server->host = host;
  if (port > 0 && port <= UINT16_MAX) server->port = static_cast<uint16_t>(port);
  server->sslType = security;
  return server;
}

std::shared_ptr<const entity::ContactConfig> MakeContactConfig(const std::string& host, const std::string& path,
                                                               bool ssl) {
  if (host.empty()) return nullptr;
  auto config = std::make_shared<entity::ContactConfig>();
  config->ssl = ssl;
  config->host = host;
  config->path = path;
  return config;
}

// "host", "host/path" or a whole address.
std::shared_ptr<const entity::CalendarConfig> MakeCalendarConfig(const std::string& server, bool https) {
  if (server.empty()) return nullptr;
  const auto url = platform::http::Url::Parse(server.contains("://") ? server : "https://" + server);
  auto config = std::make_shared<entity::CalendarConfig>();
  config->https = https;
  config->host = url ? url->host() : server;
  if (url && url->path() != "/") config->path = url->path();
  return config;
}

void UseMakersServices(entity::AccountConfig* config) {
  config->ContactConfig = entity::MakeBrellinContactConfig();
  config->CalendarConfig = entity::MakeBrellinCalendarConfig();
}

void MakeWebmail(const std::string& password, entity::AccountConfig* config) {
  auto server = std::make_shared<entity::RoravServerConfig>();
  server->user = config->Email;
  server->pass = password;
  config->RoravServerConfig = std::move(server);
  UseMakersServices(config);
}

void MakeImap(const std::string& password, const std::string& imap_host, const std::string& smtp_host, int smtp_port,
              entity::AccountConfig* config) {
  constexpr int kImapPort = 993;
  config->IMAPServerConfig =
      MakeServer<entity::IMAPServerConfig>(config->Email, password, imap_host, kImapPort, ConnectionSecurity::TLS);
  config->SMTPServerConfig =
      MakeServer<entity::SMTPServerConfig>(config->Email, password, smtp_host, smtp_port, ConnectionSecurity::TLS);
}

void MakeEnterprise(const std::string& password, entity::AccountConfig* config, entity::WebMailSettings* settings) {
  constexpr int kSmtpPort = 994;
  MakeImap(password, shared::GetServiceText("enterprise_mail.imap_host"),
           shared::GetServiceText("enterprise_mail.smtp_host"), kSmtpPort, config);
  const std::string contacts = shared::GetServiceText("enterprise_mail.contacts_host");
  config->ContactConfig = MakeContactConfig(contacts, "/", true);
  config->EPContactConfig = MakeContactConfig(contacts, "/velmark", true);
  const std::string pages = shared::GetServiceText("enterprise_mail.pages_host");
  if (!pages.empty()) settings->enterpriseSettings = pages + "/mailapp/velmarksettings";
  config->Enterprise = true;
}

void MakeWithOwnServers(const OldSettings& old, const std::string& password, const std::string& domain,
                        const LocalConfig::Table& known_servers, entity::AccountConfig* config) {
  const int64_t bits = old.GetNumber("popset");
  const auto get_security = [bits](int bit) {
    return bits >> bit & 1 ? ConnectionSecurity::TLS : ConnectionSecurity::Clear;
  };
  const std::string host = old.GetText("server_recv");
  const int64_t port = old.GetNumber("port_recv");
  if (old.GetNumber("account_type") == kOldPop) {
    config->POPServerConfig = MakeServer<entity::POPServerConfig>(config->Email, password, host, port, get_security(0));
  } else {
    config->IMAPServerConfig =
        MakeServer<entity::IMAPServerConfig>(config->Email, password, host, port, get_security(0));
  }
  const std::string user = old.GetText("account_smtp_user"), own_password = old.GetText("account_smtp_pass");
  config->SMTPServerConfig = MakeServer<entity::SMTPServerConfig>(
      user.empty() ? config->Email : user, own_password.empty() ? password : DecryptPassword(own_password),
      old.GetText("server_smtp"), old.GetNumber("port_smtp"), get_security(1));

  if (const auto known = known_servers.find(domain); known != known_servers.end()) {
    config->ContactConfig = MakeContactConfig(known->second.carddav_server, "", known->second.carddav_https);
    config->CalendarConfig = MakeCalendarConfig(known->second.caldav_server, known->second.caldav_https);
  } else if (IsWebmailDomain(domain)) {
    UseMakersServices(config);
  }
}

bool HasServer(const entity::AccountConfig& config) {
  const entity::IMAPServerConfig* const imap = entity::GetImapServer(config);
  const entity::POPServerConfig* const pop = entity::GetPopServer(config);
  return !(imap && imap->host.empty()) && !(pop && pop->host.empty());
}

entity::AccountKind GetKind(int64_t old_type, const std::string& domain) {
  if (old_type == kOldPop) return entity::kPop;
  return old_type == kMakersMail && IsWebmailDomain(domain) ? entity::kWebmail : entity::kImap;
}

}  // namespace

AccountFault ConvertAccount(const LocalConfig::Table& known_servers, AccountRecord* record,
                            entity::AccountInfo* account) {
  constexpr int64_t kNoImport = 0x4000;
  constexpr int kSmtpPort = 465;
  const OldSettings old{ReadCfgTable(platform::FindIgnoringCase(record->accountPath, "Account.cfg"))};
  const int64_t type = old.GetNumber("account_type");
  record->email = old.GetText("account_mailaddr");
  const std::string domain = platform::ToLowerAscii(shared::GetMailDomain(record->email));
  if (record->email.empty() || !old.values.contains("account_type")) return AccountFault::kNoSettings;
  if (type < kMakersMail || type > kOldImap) return AccountFault::kUnknownKind;
  record->noImport = old.GetNumber("contactset") & kNoImport;
  if (record->noImport) LOG(INFO) << "Migration account no import. " << record->email;

  account->meta.email = account->meta.name = account->config.Email = record->email;
  account->meta.type = account->config.Type = GetKind(type, domain);
  record->originalType = type;
  record->accountType = account->meta.type;
  const std::string password = DecryptPassword(old.GetText("account_pass"));
  entity::AccountConfig& config = account->config;
  auto settings = std::make_shared<entity::WebMailSettings>();
  settings->localSignature = entity::kClientSignature;
  if (type != kMakersMail) {
    MakeWithOwnServers(old, password, domain, known_servers, &config);
  } else if (IsWebmailDomain(domain)) {
    MakeWebmail(password, &config);
  } else if (shared::IsBrellinCorpDomain(domain)) {
    const std::string host = shared::GetServiceText("corporate_mail.host");
    MakeImap(password, host, host, kSmtpPort, &config);
  } else {
    MakeEnterprise(password, &config, settings.get());
    // Without a server to fetch its mails from again, they are taken from the old files, as those of other servers.
    if (config.IMAPServerConfig->host.empty()) record->originalType = kOldImap;
  }
  config.WebMailSettings = std::move(settings);
  config.Authentication = HasServer(config);
  return AccountFault::kNone;
}

}  // namespace migration
