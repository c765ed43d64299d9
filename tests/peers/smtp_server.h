#pragma once

#include <functional>
#include <mutex>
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

struct SmtpRules {
  size_t largest_mail = 100'000'000;
  bool login_needs_tls = false;
  std::string unknown_recipient;                                                     // whom it refuses
  std::function<bool(const std::string& user, const std::string& token)> has_token;  // logins by XOAUTH2, too
};

// Takes mails and keeps them. One port in the clear, which also takes STARTTLS, one with TLS.
class SmtpServer {
 public:
  SmtpServer() : SmtpServer(nullptr, {}) {}  // from everybody
  explicit SmtpServer(const Dovecot& users, const SmtpRules& rules = {}) : SmtpServer(&users, rules) {}

  uint16_t smtp_port() const { return clear_.port(); }
  uint16_t smtps_port() const { return encrypted_.port(); }
  std::vector<ReceivedMail> mails() const;
  // Waits until there are that many; all that are there.
  std::vector<ReceivedMail> WaitForMails(size_t count, int ms = 20000) const;

 private:
  SmtpServer(const Dovecot* users, const SmtpRules& rules);
  void Talk(Peer& peer, bool encrypted);
  bool LogIn(Peer& peer, const std::string& command) const;
  std::string Take(Peer& peer, ReceivedMail* mail);  // the answer; "" when the sender has gone

  const Dovecot* const users_;
  const SmtpRules rules_;
  const Certificate certificate_;
  mutable std::mutex lock_;
  std::vector<ReceivedMail> mails_;
  Server clear_, encrypted_;
};

}  // namespace test
