/*
 * Builds a private mail system in a temporary folder, starts it and waits for both ports. Logins
 * are checked by the given Dovecot through its socket, so that has to keep running while mails are
 * sent. Accepted mails go to the sink, whose port is written into the configuration; it is a
 * member and thus already there when the constructor's body runs.
 */
#include "tests/peers/postfix.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace test {

namespace {

constexpr char kMaster[] = "/usr/lib/postfix/sbin/master";

}  // namespace

bool Postfix::IsAvailable() {
  return getuid() == 0 && access(kMaster, X_OK) == 0;
}

Postfix::Postfix(const Dovecot& users, const std::string& settings)
    : smtp_port_(FindFreePort()), smtps_port_(FindFreePort()) {
  const std::string& folder = folder_.path();
  // The daemons give up root for the account postfix and must still be able to pass through this
  // folder.
  chmod(folder.c_str(), 0755);
  const passwd owner = *getpwnam("postfix");
  const gid_t drop = getgrnam("postdrop")->gr_gid;
  // Parents come first. These stay root's, while the folders of the next loop go to the account
  // that the daemons run as.
  for (const char* name : {"conf", "spool", "spool/pid"}) std::filesystem::create_directory(folder_ / name);
  for (const char* name : {"data", "spool/active", "spool/bounce", "spool/corrupt", "spool/defer", "spool/deferred",
                           "spool/flush", "spool/hold", "spool/incoming", "spool/private", "spool/saved", "spool/trace",
                           "spool/maildrop", "spool/public"}) {
    std::filesystem::create_directory(folder_ / name);
    EXPECT_EQ(chown((folder_ / name).c_str(), owner.pw_uid, drop), 0);
  }
  const Certificate certificate = CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost");
  // With mydestination empty no mail is local, so it takes default_transport, whose brackets skip
  // the MX lookup. The relay restrictions let in a login only, even from 127.0.0.1. The caller's
  // settings stand last because the last value of a parameter counts.
  WriteText(folder_ / "conf/main.cf",
            "compatibility_level = 3.6\nqueue_directory = " + folder + "/spool\ndata_directory = " + folder +
                "/data\ndaemon_directory = /usr/lib/postfix/sbin\ncommand_directory = /usr/sbin\n"
                "inet_interfaces = 127.0.0.1\ninet_protocols = ipv4\nmyhostname = mail.test\nmynetworks =\n"
                "mydestination =\nalias_maps =\nalias_database =\nsmtpd_peername_lookup = no\n"
                "default_transport = smtp:[127.0.0.1]:" +
                std::to_string(sink_.smtp_port()) +
                "\n"
                "smtpd_relay_restrictions = permit_sasl_authenticated, reject\n"
                "smtpd_sasl_auth_enable = yes\nsmtpd_sasl_type = dovecot\nsmtpd_sasl_path = " +
                users.auth_socket() + "\nsmtpd_tls_security_level = may\nsmtpd_tls_cert_file = " + certificate.file +
                "\nsmtpd_tls_key_file = " + certificate.key_file + "\nmaillog_file = " + folder +
                "/log\nmaillog_file_prefixes = /\n" + settings + "\n");
  const std::string loopback = "127.0.0.1:";
  // The n in the fifth column keeps each service out of a chroot, so that absolute paths like
  // those of the certificate and the login socket stay valid.
  WriteText(folder_ / "conf/master.cf",
            loopback + std::to_string(smtp_port_) + " inet n - n - - smtpd\n" + loopback + std::to_string(smtps_port_) +
                " inet n - n - - smtpd -o smtpd_tls_wrappermode=yes\n"
                "postlog unix-dgram n - n - 1 postlogd\ncleanup unix n - n - 0 cleanup\nqmgr unix n - n 300 1 qmgr\n"
                "rewrite unix - - n - - trivial-rewrite\nbounce unix - - n - 0 bounce\ndefer unix - - n - 0 bounce\n"
                "trace unix - - n - 0 bounce\ntlsmgr unix - - n 1000? 1 tlsmgr\nproxymap unix - - n - - proxymap\n"
                "anvil unix - - n - 1 anvil\nsmtp unix - - n - - smtp\nerror unix - - n - - error\n"
                "retry unix - - n - - error\n");
  // Started only here, since master reads both files as it starts.
  process_.emplace(std::vector<std::string>{kMaster, "-c", folder_ / "conf", "-d"});
  EXPECT_TRUE(process_->WaitForPort(smtp_port_, 60'000) && process_->WaitForPort(smtps_port_, 60'000)) << ReadLog();
}

}  // namespace test
