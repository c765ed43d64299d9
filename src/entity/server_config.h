#pragma once

#include <cstdint>
#include <string>

#include "shared/json.h"

// How an account reaches its servers. In the JSON, "pass" and "sealedRefreshToken" are sealed with the machine key: a
// data folder that was copied to another user opens with empty ones. An earlier version wrote the token in the clear,
// as "refreshToken".
namespace entity {

// As stored.
enum class ConnectionSecurity : uint8_t { Clear = 0, TLS = 1, StartTLS = 2 };

// What IMAP, POP3 and SMTP have in common.
struct MailServerConfig : shared::JsonSeriable {
  ConnectionSecurity sslType = ConnectionSecurity::TLS;
  uint8_t verifyMethod = 0;  // 0 password, 1 OAuth token
  uint16_t port = 0;
  std::string host, user, pass;

 protected:
  explicit MailServerConfig(uint16_t port) : port(port) {}
  shared::Json ToCommonJson() const;
  void FromCommonJson(const shared::Json& value);
};

struct IMAPServerConfig : MailServerConfig {
  IMAPServerConfig() : MailServerConfig(993) {}
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string refreshToken;
};

struct SMTPServerConfig : MailServerConfig {
  SMTPServerConfig() : MailServerConfig(465) {}
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string refreshToken;
};

struct POPServerConfig : MailServerConfig {
  POPServerConfig() : MailServerConfig(995) {}
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  int32_t retentionTime = -1;  // days that a mail stays on the server; -1 for ever
};

struct ActiveSyncServerConfig : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string user, pass, url, server_domain, verify_domain;
  int32_t supported_version = 0, supported_command = 0;  // bits
  int32_t filter_type = 0;
  std::string device_id, policy_key, sync_key;
};

// The webmail.
struct RoravServerConfig : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string user, pass;
};

}  // namespace entity
