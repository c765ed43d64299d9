#include "tests/peers/dovecot.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

namespace test {
namespace {

// Mails may not belong to root.
constexpr uid_t kNobody = 65534;

bool IsRoot() {
  return getuid() == 0;
}

}  // namespace

Dovecot::Dovecot(std::string settings) {
  for (int i = 0; i < 4; ++i) ports_.push_back(FindFreePort());
  std::filesystem::create_directories(folder_ / "home");
  if (IsRoot()) chmod(folder_.path().c_str(), 0755);
  GiveAway(folder_ / "home");
  WriteConfiguration(settings);
  WriteText(folder_ / "users", "");
  Start();
}

// In order it waits a second for its clients.
Dovecot::~Dovecot() {
  Kill();
}

void Dovecot::WriteConfiguration(const std::string& settings) const {
  const Certificate certificate = CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost");
  const std::string& folder = folder_.path();
  const auto port = [this](int i) { return " {\n  port = " + std::to_string(ports_[i]) + "\n }\n"; };
  std::string text = "base_dir = " + folder + "/run\nstate_dir = " + folder + "/state\nlog_path = " + folder + "/log\n";
  text += "protocols = imap pop3\nlisten = 127.0.0.1\nssl = yes\n";
  text += "ssl_cert = <" + certificate.file + "\nssl_key = <" + certificate.key_file + "\n";
  text +=
      "disable_plaintext_auth = no\nauth_mechanisms = plain login cram-md5 scram-sha-1 scram-sha-256\n"
      "auth_failure_delay = 0\nfirst_valid_uid = 1\nmail_location = maildir:%h/mail\nmail_fsync = "
      "never\nmail_save_crlf = yes\n"
      "mail_max_userip_connections = 100\n"
      "namespace inbox {\n inbox = yes\n separator = /\n mailbox Sent {\n  special_use = \\Sent\n  auto = create\n }\n"
      " mailbox Trash {\n  special_use = \\Trash\n  auto = create\n }\n}\n";
  text += "passdb {\n driver = passwd-file\n args = scheme=plain username_format=%u " + folder + "/users\n}\n";
  const std::string uid = std::to_string(IsRoot() ? kNobody : getuid()),
                    gid = std::to_string(IsRoot() ? kNobody : getgid());
  text += "userdb {\n driver = static\n args = uid=" + uid + " gid=" + gid + " home=" + folder + "/home/%u\n}\n";
  // Its processes change neither their user nor their root when it does not run as root.
  std::string chroot;
  if (!IsRoot()) {
    const std::string user = getpwuid(getuid())->pw_name;
    text += "default_internal_user = " + user + "\ndefault_login_user = " + user + "\ndefault_internal_group = " + gid +
            "\n";
    chroot = " chroot =\n";
    text += "service anvil {\n chroot =\n}\nservice stats {\n chroot =\n}\n";
  }
  text +=
      "service imap-login {\n" + chroot + " inet_listener imap" + port(0) + " inet_listener imaps" + port(1) + "}\n";
  text +=
      "service pop3-login {\n" + chroot + " inet_listener pop3" + port(2) + " inet_listener pop3s" + port(3) + "}\n";
  text += "service auth {\n unix_listener " + auth_socket() + " {\n  mode = 0666\n }\n}\n" + settings + "\n";
  WriteText(folder_ / "dovecot.conf", text);
}

void Dovecot::Start() {
  process_ = std::make_unique<ServerProcess>(std::vector<std::string>{"dovecot", "-F", "-c", folder_ / "dovecot.conf"});
  for (const uint16_t port : ports_) ASSERT_TRUE(process_->WaitForPort(port)) << ReadLog();
}

void Dovecot::Stop() {
  process_.reset();
}

void Dovecot::Kill() {
  if (process_) process_->Kill();
  process_.reset();
}

std::string Dovecot::ReadLog() const {
  return ReadText(folder_ / "log");
}

void Dovecot::AddUser(const std::string& name, const std::string& password) {
  std::erase_if(users_, [&](const auto& user) { return user.first == name; });
  users_.emplace_back(name, password);
  std::string text;
  for (const auto& [user, secret] : users_) text += user + ":{plain}" + secret + "\n";
  WriteText(folder_ / "users.new", text);
  std::filesystem::rename(folder_ / "users.new", folder_ / "users");
}

void Dovecot::GiveAway(const std::string& path) const {
  if (!IsRoot()) return;
  ASSERT_EQ(chown(path.c_str(), kNobody, kNobody), 0);
}

std::string Dovecot::FolderPath(const std::string& user, const std::string& folder) const {
  std::string path = folder_ / "home/" + user + "/mail";
  if (folder == "INBOX") return path;
  path += "/." + folder;
  std::replace(path.end() - folder.size(), path.end(), '/', '.');
  return path;
}

void Dovecot::Deliver(const std::string& user, const std::string& folder, const std::string& message, bool seen) {
  const std::string path = FolderPath(user, folder);
  for (const std::string& each :
       {folder_ / "home/" + user, FolderPath(user, "INBOX"), path, path + "/tmp", path + "/new", path + "/cur"}) {
    if (mkdir(each.c_str(), 0700) == 0) GiveAway(each);
  }
  // Messages get their UIDs in the order of these names.
  char name[40];
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
  snprintf(name, sizeof name, "%lld.M%08d.test", static_cast<long long>(seconds), ++delivered_);
  WriteText(path + "/tmp/" + name, message);
  GiveAway(path + "/tmp/" + name);
  std::filesystem::rename(path + "/tmp/" + name, path + (seen ? "/cur/" : "/new/") + name + (seen ? ":2,S" : ""));
}

std::vector<std::string> Dovecot::ReadMails(const std::string& user, const std::string& folder) const {
  std::vector<std::string> mails;
  for (const char* part : {"/new", "/cur"}) {
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(FolderPath(user, folder) + part, missing)) {
      mails.push_back(ReadText(file.path()));
    }
  }
  return mails;
}

void Dovecot::RebuildFolder(const std::string& user, const std::string& folder) {
  const std::string path = FolderPath(user, folder);
  std::vector<std::filesystem::path> indexes;
  for (const auto& file : std::filesystem::directory_iterator(path)) {
    if (file.path().filename().string().starts_with("dovecot")) indexes.push_back(file.path());
  }
  for (const auto& file : indexes) std::filesystem::remove(file);
}

}  // namespace test
