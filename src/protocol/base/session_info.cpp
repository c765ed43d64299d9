/*
 * Names the kinds of server, builds the key of a session, and compares the credentials of two
 * infos.
 */
#include "protocol/base/session_info.h"

namespace mail {

const char* ServerKindName(ServerKind kind) {
  return kind == ServerKind::IMAP ? "IMAP" : kind == ServerKind::POP3 ? "POP3" : "SMTP";
}

std::string SessionInfo::GetKey() const {
  return std::string(ServerKindName(kind_)) + "/" + std::to_string(static_cast<int>(connection_)) + "/" + user_ + "@" +
         host_ + ":" + std::to_string(port_);
}

// Host and port are left out; GetKey already keeps sessions of different servers apart.
bool SessionInfo::HasCredentialsOf(const SessionInfo& other) const {
  return user_ == other.user_ && password_ == other.password_ && oauth_token_ == other.oauth_token_ &&
         auth_type_ == other.auth_type_;
}

}  // namespace mail
