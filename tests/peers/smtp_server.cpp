/*
 * Plays a mail server for tests: it speaks SMTP with whoever connects and keeps the mails it took.
 * Talk runs one conversation and holds its state in locals: whether it is encrypted, whether the
 * sender may send, and the mail in the making. Conversations therefore share just constant members
 * and `mails_`, which `lock_` guards. LogIn decides on an AUTH; Take reads the text after DATA and
 * stores the finished mail, which tests fetch with mails or WaitForMails.
 */
#include "tests/peers/smtp_server.h"

#include <unistd.h>

#include "platform/base/time.h"
#include "platform/crypto/crypto.h"

namespace test {
namespace {

constexpr char kTooLarge[] = "552 5.3.4 Message size exceeds fixed limit\r\n";

// False: the sender went in the midst of it, as a Postfix does that is stopped.
bool ReadData(Peer& peer, std::string* data) {
  // `sent` begins with a line end of its own, so that a mail without text, just ".\r\n", is found
  // too, at 0.
  constexpr std::string_view kEnd = "\r\n.\r\n";
  std::string sent = "\r\n";
  size_t end;
  for (size_t from = 0; (end = sent.find(kEnd, from)) == sent.npos;) {
    // Searches the last four characters again, since the five of kEnd may come split over two
    // reads.
    from = sent.size() - std::min(sent.size(), kEnd.size() - 1);
    const std::string more = peer.Read();
    if (more.empty()) return false;
    sent += more;
  }
  peer.PutBack(sent.substr(end + kEnd.size()));
  // Skips the added line end and keeps the text's last one: "a\r\n.\r\n" gives end = 3 and takes
  // indices 2 to 4. A dot after a newline is dropped, so "..b" becomes ".b".
  for (size_t i = 2; i < end + 2; ++i) {
    if (sent[i] != '.' || sent[i - 1] != '\n') *data += sent[i];
  }
  return true;
}

std::string AddressIn(const std::string& line) {
  const size_t begin = line.find('<') + 1;
  return line.substr(begin, line.find('>') - begin);
}

}  // namespace

// The two servers are declared last, so what their handlers use is built before them and destroyed
// after them. Without users there is no certificate, and the TLS port ends a connection without a
// greeting.
SmtpServer::SmtpServer(const Dovecot* users, const SmtpRules& rules)
    : users_(users),
      rules_(rules),
      certificate_(users ? CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost") : Certificate()),
      clear_([this](Peer& peer) { Talk(peer, false); }),
      encrypted_([this](Peer& peer) {
        if (users_ && peer.StartTls(certificate_)) Talk(peer, true);
      }) {}

void SmtpServer::Talk(Peer& peer, bool encrypted) {
  peer.Write("220 mail.test\r\n");
  bool may_send = !users_;
  ReceivedMail mail;
  for (std::string line; !(line = peer.ReadLine()).empty();) {
    std::string answer = "250 2.0.0 Ok\r\n";
    if (line.starts_with("EHLO")) {
      answer = "250-mail.test\r\n250-8BITMIME\r\n250-SIZE " + std::to_string(rules_.largest_mail) + "\r\n";
      if (users_ && !encrypted) answer += "250-STARTTLS\r\n";
      if (users_ && (encrypted || !rules_.login_needs_tls)) {
        answer += rules_.has_token ? "250-AUTH PLAIN LOGIN XOAUTH2\r\n" : "250-AUTH PLAIN LOGIN\r\n";
      }
      answer += "250 SMTPUTF8\r\n";
    } else if (line == "STARTTLS" && users_ && !encrypted) {
      peer.Write("220 2.0.0 Ready to start TLS\r\n");
      if (!peer.StartTls(certificate_)) return;
      encrypted = true;
      // The 220 had to go out before the handshake, so no answer follows here. The next EHLO can
      // then offer AUTH even if the rules demand TLS for it.
      continue;
    } else if (line.starts_with("AUTH")) {
      // `users_` is tested first because LogIn dereferences it. Every AUTH decides anew: a failed
      // one takes back an earlier success.
      may_send = users_ && (encrypted || !rules_.login_needs_tls) && LogIn(peer, line);
      answer = may_send ? "235 2.7.0 Authentication successful\r\n" : "535 5.7.8 Error: authentication failed\r\n";
    } else if (line.starts_with("MAIL")) {
      const size_t size = line.find(" SIZE=");
      mail = {.sender = AddressIn(line)};
      if (!may_send) answer = "530 5.7.0 Authentication required\r\n";
      // Tested last, so 552 wins over 530. A size of exactly `largest_mail` passes.
      if (size != line.npos && std::stoull(line.substr(size + 6)) > rules_.largest_mail) answer = kTooLarge;
    } else if (line.starts_with("RCPT")) {
      const std::string recipient = AddressIn(line);
      if (!may_send) {
        answer = "554 5.7.1 Relay access denied\r\n";
      } else if (recipient == rules_.unknown_recipient) {
        answer = "550 5.1.1 No such user\r\n";
      } else {
        mail.recipients.push_back(recipient);
      }
    } else if (line.starts_with("DATA")) {
      answer = mail.recipients.empty() ? "554 5.5.1 Error: no valid recipients\r\n" : Take(peer, &mail);
    } else if (line.starts_with("QUIT")) {
      peer.Write("221 2.0.0 Bye\r\n");
      return;
    }
    if (answer.empty() || !peer.Write(answer)) return;
  }
}

bool SmtpServer::LogIn(Peer& peer, const std::string& command) const {
  const auto ask = [&peer](const std::string& question) {
    peer.Write("334 " + platform::crypto::Base64Encode(question) + "\r\n");
    return platform::crypto::Base64Decode(peer.ReadLine()).value_or("");
  };
  if (command.starts_with("AUTH LOGIN")) {
    // "AUTH LOGIN " has 11 characters; a user name may follow at once, otherwise it is asked for.
    const std::string first = command.size() > 11 ? command.substr(11) : "";
    const std::string user = first.empty() ? ask("Username:") : platform::crypto::Base64Decode(first).value_or("");
    return users_->HasUser(user, ask("Password:"));
  }
  if (command.starts_with("AUTH XOAUTH2 ") && rules_.has_token) {
    // "user=…\1auth=Bearer …\1\1"
    const std::string told = platform::crypto::Base64Decode(command.substr(13)).value_or("");
    // In "user=anna\1auth=Bearer t1\1\1", end is 9 and token 15: the user is the 4 characters from
    // 5, the token the 2 from 22.
    const size_t end = told.find('\1'), token = told.find("Bearer ");
    return end != told.npos && token != told.npos &&
           rules_.has_token(told.substr(5, end - 5), told.substr(token + 7, told.find('\1', token) - token - 7));
  }
  if (!command.starts_with("AUTH PLAIN")) return false;
  // "\0user\0password"
  const std::string told =
      command.size() > 11 ? platform::crypto::Base64Decode(command.substr(11)).value_or("") : ask("");
  // A missing NUL gives npos + 1, which is 0, hence the tests below. For "\0anna\0pw" user is 1
  // and password 6.
  const size_t user = told.find('\0') + 1, password = told.find('\0', user) + 1;
  return user != 0 && password != 0 && users_->HasUser(told.substr(user, password - user - 1), told.substr(password));
}

std::string SmtpServer::Take(Peer& peer, ReceivedMail* mail) {
  peer.Write("354 End data with <CR><LF>.<CR><LF>\r\n");
  if (!ReadData(peer, &mail->data)) return "";
  // Judged after the whole text was read, so that the rest of it isn't taken for commands.
  if (mail->data.size() > rules_.largest_mail) return kTooLarge;
  std::lock_guard guard(lock_);
  // Leaves an empty mail behind, so another DATA without new recipients gets a 554.
  mails_.push_back(std::exchange(*mail, {}));
  return "250 2.0.0 Ok: queued\r\n";
}

std::vector<ReceivedMail> SmtpServer::mails() const {
  std::lock_guard guard(lock_);
  return mails_;
}

std::vector<ReceivedMail> SmtpServer::WaitForMails(size_t count, int ms) const {
  // Polls every 5 ms. When the time is up the caller gets what is there, perhaps fewer than
  // `count`.
  for (const int64_t end = platform::TicksMs() + ms; platform::TicksMs() < end; usleep(5000)) {
    if (auto all = mails(); all.size() >= count) return all;
  }
  return mails();
}

}  // namespace test
