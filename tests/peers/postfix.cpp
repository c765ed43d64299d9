#include "tests/peers/postfix.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/time.h"

namespace test {
namespace {

// False: the sender went in the midst of it, as a Postfix does that is stopped.
bool ReadData(Peer& peer, std::string* data) {
  std::string sent = "\r\n";
  while (!sent.ends_with("\r\n.\r\n")) {
    const std::string more = peer.Read();
    if (more.empty()) return false;
    sent += more;
  }
  for (size_t i = 2; i < sent.size() - 3; ++i) {
    if (sent[i] != '.' || sent[i - 1] != '\n') *data += sent[i];
  }
  return true;
}

}  // namespace

MailSink::MailSink() : server_([this](Peer& peer) { Talk(peer); }) {}

void MailSink::Talk(Peer& peer) {
  peer.Write("220 sink\r\n");
  ReceivedMail mail;
  const auto address = [](const std::string& line) {
    const size_t begin = line.find('<') + 1;
    return line.substr(begin, line.find('>') - begin);
  };
  for (std::string line; !(line = peer.ReadLine()).empty();) {
    if (line.starts_with("EHLO")) {
      peer.Write("250-sink\r\n250-8BITMIME\r\n250 SMTPUTF8\r\n");
      continue;
    }
    if (line.starts_with("MAIL")) mail = {.sender = address(line)};
    if (line.starts_with("RCPT")) mail.recipients.push_back(address(line));
    if (line.starts_with("DATA")) {
      peer.Write("354 go on\r\n");
      if (!ReadData(peer, &mail.data)) return;
      std::lock_guard guard(lock_);
      mails_.push_back(mail);
    }
    peer.Write("250 ok\r\n");
  }
}

std::vector<ReceivedMail> MailSink::mails() const {
  std::lock_guard guard(lock_);
  return mails_;
}

std::vector<ReceivedMail> MailSink::WaitForMails(size_t count, int ms) const {
  for (const int64_t end = platform::TicksMs() + ms; platform::TicksMs() < end; usleep(5000)) {
    if (auto all = mails(); all.size() >= count) return all;
  }
  return mails();
}

bool Postfix::IsAvailable() {
  return getuid() == 0;
}

Postfix::Postfix(const Dovecot& users, const std::string& settings)
    : smtp_port_(FindFreePort()), smtps_port_(FindFreePort()) {
  const std::string& folder = folder_.path();
  chmod(folder.c_str(), 0755);
  const passwd owner = *getpwnam("postfix");
  const gid_t drop = getgrnam("postdrop")->gr_gid;
  for (const char* name : {"conf", "spool", "spool/pid"}) std::filesystem::create_directory(folder_ / name);
  for (const char* name : {"data", "spool/active", "spool/bounce", "spool/corrupt", "spool/defer", "spool/deferred",
                           "spool/flush", "spool/hold", "spool/incoming", "spool/private", "spool/saved", "spool/trace",
                           "spool/maildrop", "spool/public"}) {
    std::filesystem::create_directory(folder_ / name);
    EXPECT_EQ(chown((folder_ / name).c_str(), owner.pw_uid, drop), 0);
  }
  const Certificate certificate = CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost");
  WriteText(folder_ / "conf/main.cf",
            "compatibility_level = 3.6\nqueue_directory = " + folder + "/spool\ndata_directory = " + folder +
                "/data\ndaemon_directory = /usr/lib/postfix/sbin\ncommand_directory = /usr/sbin\n"
                "inet_interfaces = 127.0.0.1\ninet_protocols = ipv4\nmyhostname = mail.test\nmynetworks =\n"
                "mydestination =\nalias_maps =\nalias_database =\nsmtpd_peername_lookup = no\n"
                "default_transport = smtp:[127.0.0.1]:" +
                std::to_string(sink_.port()) +
                "\n"
                "smtpd_relay_restrictions = permit_sasl_authenticated, reject\n"
                "smtpd_sasl_auth_enable = yes\nsmtpd_sasl_type = dovecot\nsmtpd_sasl_path = " +
                users.auth_socket() + "\nsmtpd_tls_security_level = may\nsmtpd_tls_cert_file = " + certificate.file +
                "\nsmtpd_tls_key_file = " + certificate.key_file + "\nmaillog_file = " + folder +
                "/log\nmaillog_file_prefixes = /\n" + settings + "\n");
  const std::string loopback = "127.0.0.1:";
  WriteText(folder_ / "conf/master.cf",
            loopback + std::to_string(smtp_port_) + " inet n - n - - smtpd\n" + loopback + std::to_string(smtps_port_) +
                " inet n - n - - smtpd -o smtpd_tls_wrappermode=yes\n"
                "postlog unix-dgram n - n - 1 postlogd\ncleanup unix n - n - 0 cleanup\nqmgr unix n - n 300 1 qmgr\n"
                "rewrite unix - - n - - trivial-rewrite\nbounce unix - - n - 0 bounce\ndefer unix - - n - 0 bounce\n"
                "trace unix - - n - 0 bounce\ntlsmgr unix - - n 1000? 1 tlsmgr\nproxymap unix - - n - - proxymap\n"
                "anvil unix - - n - 1 anvil\nsmtp unix - - n - - smtp\nerror unix - - n - - error\n"
                "retry unix - - n - - error\n");
  process_.emplace(std::vector<std::string>{"/usr/lib/postfix/sbin/master", "-c", folder_ / "conf", "-d"});
  EXPECT_TRUE(process_->WaitForPort(smtp_port_) && process_->WaitForPort(smtps_port_)) << ReadLog();
}

}  // namespace test
