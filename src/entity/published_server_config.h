#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "entity/server_config.h"

// The mail servers that somebody published for a mail domain. account_type 2:
// the login name is the part of the address before its "@". count: how much speaks for it; -1, there is none.
struct ServerConfig {
  std::string imap_server;
  entity::ConnectionSecurity imap_security = entity::ConnectionSecurity::Clear;
  int32_t imap_port = 0, imap_account_type = 0, imap_count = -1;
  std::string pop3_server;
  entity::ConnectionSecurity pop3_security = entity::ConnectionSecurity::Clear;
  int32_t pop3_port = 0, pop3_account_type = 0, pop3_count = -1;
  std::string exchange_server, exchange_server_tail;  // the second: its Windows domain
  int32_t exchange_port = 0, exchange_account_type = 0, exchange_count = -1;
  bool exchange_ssl = false;
  std::string smtp_server;
  entity::ConnectionSecurity smtp_security = entity::ConnectionSecurity::Clear;
  int32_t smtp_port = 0, smtp_account_type = 0, smtp_count = -1;
  // Contacts and calendars: a host or an address, "" without one. The second contacts are those of the company.
  std::string carddav_server, carddav_c_server, caldav_server;
  bool carddav_https = false, carddav_c_https = false, caldav_https = false;
  // Of a domain that the maker serves.
  int32_t caldav_tag = 0;
  bool corp = false, ext_corp = false, cus_corp = false;
  std::string setting_server, velmark_login;

  bool PrefersExchange() const { return exchange_count > std::max({imap_count, pop3_count, 0}); }
};
