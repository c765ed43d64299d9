#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/server_config.h"

namespace mail {

enum class ServerKind { IMAP = 1, POP3 = 2, SMTP = 3 };
const char* ServerKindName(ServerKind kind);  // "IMAP", "POP3", "SMTP"
constexpr int kAuthTypeOAuth = 512;

// Where and as whom to log in. Made from the account's settings for each operation; never keep it, passwords change.
// Nobody changes it once an operation has it.
class SessionInfo {
 public:
  SessionInfo(ServerKind kind, std::string host, std::string user, std::string password,
              entity::ConnectionSecurity connection, uint16_t port)
      : kind_(kind),
        host_(std::move(host)),
        user_(std::move(user)),
        password_(std::move(password)),
        connection_(connection),
        port_(port) {}
  void SetPassword(std::string password) { password_ = std::move(password); }
  void SetAuthType(int type) { auth_type_ = type; }  // 0: the best the server offers
  // The refresh token of the settings. The session gets the access token itself.
  void SetOAuthToken(std::string refresh_token) { oauth_token_ = std::move(refresh_token); }

  ServerKind kind() const { return kind_; }
  const std::string& host() const { return host_; }
  const std::string& user() const { return user_; }
  const std::string& password() const { return password_; }
  const std::string& oauth_token() const { return oauth_token_; }
  entity::ConnectionSecurity connection() const { return connection_; }
  uint16_t port() const { return port_; }
  int auth_type() const { return auth_type_; }
  bool uses_oauth() const { return auth_type_ == kAuthTypeOAuth; }
  // Kind, connection, user, host, port: what sessions may be shared for. No secret in it.
  std::string GetKey() const;
  bool HasCredentialsOf(const SessionInfo& other) const;

 private:
  ServerKind kind_;
  std::string host_, user_, password_, oauth_token_;
  entity::ConnectionSecurity connection_;
  uint16_t port_;
  int auth_type_ = 0;
};
using SessionInfoPtr = std::shared_ptr<const SessionInfo>;

struct IMAPSessionInfo : SessionInfo {
  IMAPSessionInfo(std::string host, std::string user, std::string password, entity::ConnectionSecurity connection,
                  uint16_t port)
      : SessionInfo(ServerKind::IMAP, std::move(host), std::move(user), std::move(password), connection, port) {}
};
struct POPSessionInfo : SessionInfo {
  POPSessionInfo(std::string host, std::string user, std::string password, entity::ConnectionSecurity connection,
                 uint16_t port)
      : SessionInfo(ServerKind::POP3, std::move(host), std::move(user), std::move(password), connection, port) {}
};
struct SMTPSessionInfo : SessionInfo {
  SMTPSessionInfo(std::string host, std::string user, std::string password, entity::ConnectionSecurity connection,
                  uint16_t port)
      : SessionInfo(ServerKind::SMTP, std::move(host), std::move(user), std::move(password), connection, port) {}
};

}  // namespace mail
