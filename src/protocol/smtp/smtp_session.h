#pragma once

#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "protocol/base/line_reader.h"
#include "protocol/base/mail_operation.h"
#include "protocol/base/message_source.h"
#include "protocol/base/session.h"
#include "protocol/smtp/send_result.h"

namespace mail {

// The conversation with a server that takes mails. Session thread.
class SMTPSession final : public Session {
 public:
  // One mail to all of them or to nobody. After AddressUnavailable server_text() is the bare address.
  ErrorCode Send(const std::string& sender, const std::vector<std::string>& recipients, MessageSource* message,
                 const Progress& progress);
  // Envelopes without a mail: would the server take one for each of them?
  ErrorCode Try(const std::string& sender, const std::vector<std::string>& recipients);
  // After a broken connection: a new one. False: there is none, or the last mail may have arrived all the same.
  bool Resume() { return !result_.unconfirmed && Reopen() == ErrorCode::None; }
  // Nobody was logged in, because the server hides AUTH until the connection is encrypted.
  bool wants_tls_for_login() {
    return !info().user().empty() && !encrypted() && mechanisms_.empty() && extensions_.contains("STARTTLS");
  }
  SendResult TakeResult() { return std::exchange(result_, {}); }  // of the last of these two

 protected:
  ErrorCode Greet() override;
  ErrorCode LogIn() override;
  bool IsAlive() override;
  void SayGoodbye() override;
  void DidDisconnect() override;

 private:
  struct Reply {
    int code = 0;
    std::string enhanced, text;  // "5.7.8"; all lines
  };

  // None: there is a reply, whatever it says. secret: the end of the line.
  ErrorCode Command(const std::string& line, Reply* reply, const std::string& secret = {});
  ErrorCode ReadReply(Reply* reply);
  ErrorCode SayHello();
  ErrorCode LogInBy(const std::string& mechanisms, bool* tried, Reply* reply);
  ErrorCode SendEnvelope(const std::string& sender, const std::vector<std::string>& recipients,
                         const MessageSource* message);
  ErrorCode SendData(MessageSource* message, const Progress& progress);
  ErrorCode Refused(const Reply& reply, const std::string& address = {});  // remembers why
  void Reset();                                                            // forget the envelope

  std::unique_ptr<LineReader> reader_;
  std::set<std::string> extensions_;  // upper case: "8BITMIME", "SIZE"
  std::string mechanisms_;            // of AUTH; "" without it
  uint64_t largest_mail_ = 0;         // 0: the server names no limit
  SendResult result_;
};

}  // namespace mail
