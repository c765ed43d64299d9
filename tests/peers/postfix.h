#pragma once

#include <optional>
#include <string>

#include "tests/peers/smtp_server.h"

namespace test {

// A real server that takes mails from the users of a Dovecot and hands them on to a sink. One port in the clear, which
// also takes STARTTLS, one with TLS. It starts only as root, where it is installed:
// IsAvailable. Who only has to send takes an SmtpServer.
class Postfix {
 public:
  static bool IsAvailable();
  // settings: more lines of its configuration, "message_size_limit = 1000".
  explicit Postfix(const Dovecot& users, const std::string& settings = {});

  uint16_t smtp_port() const { return smtp_port_; }
  uint16_t smtps_port() const { return smtps_port_; }
  const SmtpServer& sink() const { return sink_; }
  std::string ReadLog() const { return ReadText(folder_ / "log"); }

 private:
  const TemporaryFolder folder_;
  const uint16_t smtp_port_, smtps_port_;
  SmtpServer sink_;
  std::optional<ServerProcess> process_;
};

}  // namespace test
