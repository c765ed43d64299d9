#include "tests/peers/dovecot.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace test {
namespace {

// Mails may not belong to root.
constexpr uid_t kNobody = 65534;

// Without the penalty a wrong password does not slow down the next login. Processes take one client after the other, as
// on a large server; to start some for each connection costs more than what most tests do with it. The digests that
// take thousands of rounds are asked for by who tests them.
constexpr char kConfiguration[] = R"(
base_dir = FOLDER/run
state_dir = FOLDER/state
log_path = FOLDER/log
protocols = imap pop3
listen = 127.0.0.1
ssl = yes
ssl_cert = <CERTIFICATE
ssl_key = <KEY
disable_plaintext_auth = no
auth_mechanisms = plain login cram-md5
auth_failure_delay = 0
mail_location = maildir:~/mail
mail_uid = UID
mail_gid = GID
mail_home = FOLDER/home/%{user}
mail_fsync = never
mailbox_idle_check_interval = 1 s
mail_save_crlf = yes
mail_max_userip_connections = 100
first_valid_uid = 1
namespace inbox {
  inbox = yes
  separator = /
  mailbox Sent {
    special_use = \Sent
    auto = create
  }
  mailbox Trash {
    special_use = \Trash
    auto = create
  }
}
passdb users {
  driver = passwd-file
  args = scheme=plain username_format=%u FOLDER/users
}
userdb users {
  driver = static
}
USERS
service anvil {
  CHROOT
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  CHROOT
  service_count = 0
  inet_listener imap {
    port = IMAP_PORT
  }
  inet_listener imaps {
    port = IMAPS_PORT
  }
}
service pop3-login {
  CHROOT
  service_count = 0
  inet_listener pop3 {
    port = POP3_PORT
  }
  inet_listener pop3s {
    port = POP3S_PORT
  }
}
service imap {
  service_count = 100
}
service pop3 {
  service_count = 100
}
service auth {
  client_limit = 3000
  unix_listener FOLDER/auth {
    mode = 0666
  }
}
SETTINGS
)";

bool IsRoot() {
  return getuid() == 0;
}

void Replace(const std::string& word, const std::string& value, std::string* text) {
  for (size_t at = 0; (at = text->find(word, at)) != text->npos; at += value.size()) {
    text->replace(at, word.size(), value);
  }
}

// Since version 2.4 it has other names for many settings. A line for each: the old words, "|", the new ones.
constexpr char kNewWords[] =
#include "tests/peers/dovecot-2.4.inc"
    ;

// It also wants to hear which version a configuration is for.
void TranslateForNewVersion(std::string* configuration) {
  std::istringstream lines(kNewWords);
  for (std::string line; std::getline(lines, line);) {
    if (line.empty()) continue;
    Replace("\\n", "\n", &line);
    const size_t bar = line.find('|');
    Replace(line.substr(0, bar), line.substr(bar + 1), configuration);
  }
  configuration->insert(0, "dovecot_config_version = 2.4.0\ndovecot_storage_version = 2.4.0\n");
}

}  // namespace

bool Dovecot::IsOldVersion() {
  static const bool old = [] {
    FILE* const said = popen("PATH=$PATH:/usr/sbin dovecot --version", "r");
    char version[4] = {};
    const bool read = said && fgets(version, sizeof version, said);
    if (said) pclose(said);
    return read && std::string(version) == "2.3";
  }();
  return old;
}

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
  const bool root = IsRoot();
  std::string text = kConfiguration;
  const auto fill = [&text](const std::string& word, const std::string& value) { Replace(word, value, &text); };
  fill("SETTINGS", settings);
  if (!IsOldVersion()) TranslateForNewVersion(&text);
  fill("UID", std::to_string(root ? kNobody : getuid()));
  fill("GID", std::to_string(root ? kNobody : getgid()));
  const char* const kPorts[] = {"IMAP_PORT", "IMAPS_PORT", "POP3_PORT", "POP3S_PORT"};
  for (int i = 0; i < 4; ++i) fill(kPorts[i], std::to_string(ports_[i]));
  // As an ordinary user it can change neither the user nor the root of its processes.
  const std::string user = getpwuid(getuid())->pw_name, group = getgrgid(getgid())->gr_name;
  fill("USERS", root ? ""
                     : "default_internal_user = " + user + "\ndefault_login_user = " + user +
                           "\ndefault_internal_group = " + group + "\nservice stats {\n  chroot =\n}\n");
  fill("CHROOT", root ? "" : "chroot =");
  // The paths come last: their random letters may spell a short word.
  fill("KEY", certificate.key_file);
  fill("CERTIFICATE", certificate.file);
  fill("FOLDER", folder_.path());
  WriteText(folder_ / "dovecot.conf", text);
}

void Dovecot::Start() {
  std::filesystem::remove_all(folder_ / "run");  // sockets of the last one
  std::vector<std::filesystem::path> locks;      // those of a killed one hold SELECT up for minutes
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_.path())) {
    if (entry.path().extension() == ".lock" || entry.path().extension() == ".newlock") locks.push_back(entry.path());
  }
  for (const auto& lock : locks) std::filesystem::remove(lock);
  process_ = std::make_unique<ServerProcess>(std::vector<std::string>{"dovecot", "-F", "-c", folder_ / "dovecot.conf"});
  for (const uint16_t port : ports_) ASSERT_TRUE(process_->WaitForPort(port, 60'000)) << ReadLog();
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
  const bool known = std::erase_if(users_, [&](const auto& user) { return user.first == name; }) > 0;
  users_.emplace_back(name, password);
  std::string text;
  for (const auto& [user, secret] : users_) text += user + ":{plain}" + secret + "\n";
  WriteText(folder_ / "users.new", text);
  std::filesystem::rename(folder_ / "users.new", folder_ / "users");
  if (known) usleep(1'100'000);  // it looks once a second
}

bool Dovecot::HasUser(const std::string& name, const std::string& password) const {
  return ("\n" + ReadText(folder_ / "users")).contains("\n" + name + ":{plain}" + password + "\n");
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

std::string Dovecot::PutIntoFolder(const std::string& user, const std::string& folder, const std::string& message,
                                   const std::string& flags) {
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
  const std::string file = path + (flags.empty() ? "/new/" : "/cur/") + name + (flags.empty() ? "" : ":2," + flags);
  std::filesystem::rename(path + "/tmp/" + name, file);
  return file;
}

void Dovecot::Deliver(const std::string& user, const std::string& folder, const std::string& message, bool seen) {
  PutIntoFolder(user, folder, message, seen ? "S" : "");
}

void Dovecot::DeliverAs(const std::string& user, const std::string& folder, const std::string& message,
                        const std::string& flags, int64_t received) {
  const std::string file = PutIntoFolder(user, folder, message, flags);
  const timespec times[2] = {{received, 0}, {received, 0}};
  utimensat(AT_FDCWD, file.c_str(), times, 0);
}

std::vector<std::string> Dovecot::ReadMails(const std::string& user, const std::string& folder) const {
  const auto list = [&] {
    std::vector<std::filesystem::path> files;
    for (const char* part : {"/new", "/cur"}) {
      std::error_code missing;
      for (const auto& file : std::filesystem::directory_iterator(FolderPath(user, folder) + part, missing)) {
        files.push_back(file.path());
      }
    }
    return files;
  };
  // The server renames a file when it first sees it and with each flag: only a reading counts that nothing has crossed.
  for (;;) {
    const std::vector<std::filesystem::path> files = list();
    std::vector<std::string> mails;
    for (const std::filesystem::path& file : files) mails.push_back(ReadText(file));
    if (files == list()) return mails;
  }
}

void Dovecot::RebuildFolder(const std::string& user, const std::string& folder) {
  const std::string path = FolderPath(user, folder);
  std::string version, validity;  // "V1767607200"
  std::ifstream(path + "/dovecot-uidlist") >> version >> validity;
  std::vector<std::filesystem::path> indexes;
  for (const auto& file : std::filesystem::directory_iterator(path)) {
    if (file.path().filename().string().starts_with("dovecot")) indexes.push_back(file.path());
  }
  for (const auto& file : indexes) std::filesystem::remove(file);
  // The new value is the time in seconds.
  while (!validity.empty() && std::time(nullptr) <= std::atoll(validity.c_str() + 1)) usleep(10'000);
}

}  // namespace test
