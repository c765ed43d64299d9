#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "tests/peers/dovecot.h"
#include "tests/peers/server.h"

namespace test {

struct ReceivedMail {
  std::string sender;
  std::vector<std::string> recipients;
  std::string data;  // as it came, without the doubled dots
};

// Takes all mails that it gets and keeps them.
class MailSink {
 public:
  MailSink();
  uint16_t port() const { return server_.port(); }
  std::vector<ReceivedMail> mails() const;
  // Waits until there are that many; all that are there.
  std::vector<ReceivedMail> WaitForMails(size_t count, int ms = 20000) const;

 private:
  void Talk(Peer& peer);

  mutable std::mutex lock_;
  std::vector<ReceivedMail> mails_;
  Server server_;
};

// A real server that takes mails from the users of a Dovecot and hands them on to a sink. One port in the clear, which
// also takes STARTTLS, one with TLS. It starts only as root: IsAvailable.
class Postfix {
 public:
  static bool IsAvailable();
  // settings: more lines of its configuration, "message_size_limit = 1000".
  explicit Postfix(const Dovecot& users, const std::string& settings = {});

  uint16_t smtp_port() const { return smtp_port_; }
  uint16_t smtps_port() const { return smtps_port_; }
  const MailSink& sink() const { return sink_; }
  std::string ReadLog() const { return ReadText(folder_ / "log"); }

 private:
  const TemporaryFolder folder_;
  const uint16_t smtp_port_, smtps_port_;
  MailSink sink_;
  std::optional<ServerProcess> process_;
};

}  // namespace test
