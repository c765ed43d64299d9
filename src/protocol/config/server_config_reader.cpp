#include "protocol/config/server_config_reader.h"

#include "platform/http/url.h"

namespace {

using shared::Json;

using entity::ConnectionSecurity;

struct Fields {
  std::string* server;
  entity::ConnectionSecurity* security;
  int32_t *port, *account_type, *count;
};

ConnectionSecurity ParseSecurity(ServerConfigFormat format, const Json& entry) {
  if (format == ServerConfigFormat::kDomainQuery) {
    return entry.Get("s_ssl", false)      ? ConnectionSecurity::TLS
           : entry.Get("starttls", false) ? ConnectionSecurity::StartTLS
                                          : ConnectionSecurity::Clear;
  }
  const int32_t flag = entry.Get("flag", 1);
  return flag == 2 ? ConnectionSecurity::TLS : flag == 3 ? ConnectionSecurity::StartTLS : ConnectionSecurity::Clear;
}

void ParseMailServer(ServerConfigFormat format, const Json* entry, const Fields& fields) {
  if (!entry || !entry->IsObject()) return;
  *fields.server = entry->Get("server", std::string("localhost"));
  entry->Get("port", fields.port);
  *fields.security = ParseSecurity(format, *entry);
  *fields.count = 1;
  if (format != ServerConfigFormat::kDomainQuery) return;
  *fields.count = entry->Get("count", 0);
  *fields.account_type = entry->Get("accountType", 0);
}

void ParseExchange(const Json* entry, ServerConfig* config) {
  if (!entry || !entry->IsObject()) return;
  const std::string server = entry->Get("server", std::string("localhost"));
  const size_t colon = server.find(':');
  config->exchange_server = server.substr(0, colon);
  if (colon != std::string::npos) config->exchange_server_tail = server.substr(colon + 1);
  entry->Get("port", &config->exchange_port);
  config->exchange_ssl = entry->Get("s_ssl", true);
  config->exchange_account_type = entry->Get("accountType", 0);
  config->exchange_count = entry->Get("count", 0);
}

void ParseDavServer(const Json& object, std::string_view name, std::string* server, bool* https) {
  constexpr int32_t kEncrypted = 2;
  const Json* const entry = object.Find(name);
  if (!entry || !entry->Get("server", server)) return;
  *https = entry->Get("flag", 1) == kEncrypted;
}

// An address, "" for anything else.
std::string ParseAddress(const Json& object, std::string_view name, bool* https) {
  const auto url = platform::http::Url::Parse(object.Get(name, std::string()));
  if (url) *https = url->scheme() == "https";
  return url ? url->text() : "";
}

void ParseDomain(const Json& object, ServerConfig* config) {
  config->carddav_server = ParseAddress(object, "carddav_p", &config->carddav_https);
  config->carddav_c_server = ParseAddress(object, "carddav_c", &config->carddav_c_https);
  config->caldav_https = true;
  config->caldav_server = ParseAddress(object, "caldav", &config->caldav_https);
  if (config->caldav_server.empty()) object.Get("caldav", &config->caldav_server);  // the name of a host
  object.Get("caldav_tag", &config->caldav_tag);
  object.Get("corp", &config->corp);
  object.Get("extCorp", &config->ext_corp);
  object.Get("cusCorp", &config->cus_corp);
  if (const Json* const server = object.FindPath("setting.server")) server->Read(&config->setting_server);
  object.Get("velmarkLogin", &config->velmark_login);
}

}  // namespace

bool ParseServerConfig(ServerConfigFormat format, const Json& object, ServerConfig* config) {
  if (!object.IsObject()) return false;
  ServerConfig& c = *config;
  ParseMailServer(format, object.Find("imap"),
                  {&c.imap_server, &c.imap_security, &c.imap_port, &c.imap_account_type, &c.imap_count});
  ParseMailServer(format, object.Find("pop3"),
                  {&c.pop3_server, &c.pop3_security, &c.pop3_port, &c.pop3_account_type, &c.pop3_count});
  ParseMailServer(format, object.Find("smtp"),
                  {&c.smtp_server, &c.smtp_security, &c.smtp_port, &c.smtp_account_type, &c.smtp_count});
  ParseExchange(object.Find("exchange"), config);
  if (format == ServerConfigFormat::kLocalFile) {
    ParseDavServer(object, "carddav", &c.carddav_server, &c.carddav_https);
    ParseDavServer(object, "caldav", &c.caldav_server, &c.caldav_https);
  }
  if (format == ServerConfigFormat::kDomainQuery) ParseDomain(object, config);
  const bool receives = !c.imap_server.empty() || !c.pop3_server.empty();
  return (receives && !c.smtp_server.empty()) || !c.exchange_server.empty();
}
