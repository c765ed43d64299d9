#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "protocol/base/session_info.h"

namespace mail {

// One conversation with a SASL mechanism, OAuth included. Texts are Base64, as they travel.
class SaslLogin {
 public:
  SaslLogin(const SessionInfo& info, std::string_view access_token);
  ~SaslLogin();
  SaslLogin(const SaslLogin&) = delete;

  // offered: "PLAIN CRAM-MD5". False: none suits. first: what the client says at once, when the mechanism begins so.
  bool Start(std::string_view offered, bool encrypted, std::string* mechanism, std::optional<std::string>* first);
  bool Step(std::string_view challenge, std::string* answer);  // false: cancel with "*"

 private:
  struct Conversation;
  const std::unique_ptr<Conversation> conversation_;
};

}  // namespace mail
