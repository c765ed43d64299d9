/*
 * Runs a SOGo in a process of its own for tests, wired to the IMAP port of a Dovecot and the clear
 * port of an SmtpServer. The constructor starts it and blocks until its folder holds a file with
 * the ports, from which the port for all addresses is taken. Forget and ReadRequests work on that
 * same folder later, through the peer's tool and its log.
 */
#include "tests/peers/sogo_server.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <sstream>

namespace test {
namespace {

// An empty database, which takes a second to make. Beside the programs of this build.
std::string FindCache() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "sogo_database";
}

// Takes "\nhttps=4430\n" to 4430. The newline in the pattern means that the entry can't be the
// first line; 0 stands for not found.
uint16_t ReadPort(const std::string& ports) {
  const size_t at = ports.find("\nhttps=");
  return at == ports.npos ? 0 : static_cast<uint16_t>(std::stoi(ports.substr(at + 7)));
}

}  // namespace

bool SogoServer::IsAvailable() {
  return getuid() == 0 && access("/usr/sbin/sogod", X_OK) == 0 && std::filesystem::exists("/usr/lib/postgresql");
}

SogoServer::SogoServer(const Dovecot& dovecot, const SmtpServer& sending,
                       const std::vector<std::pair<std::string, std::string>>& users,
                       const std::vector<std::string>& options) {
  chmod(parent_.path().c_str(), 0755);
  const Certificate certificate =
      CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost,DNS:example.org,DNS:autodiscover.example.org");
  // The shell sees the program as $0, "run" as $1 and the folder as $2, so the output goes to a
  // log beside the folder. With exec the program takes the shell's place and keeps its process id.
  std::vector<std::string> words = {"sh",  "-c",   "exec \"$0\" \"$@\" >\"$2.log\" 2>&1", FindPeer("sogo"),
                                    "run", folder_};
  const auto add = [&words](const std::string& option, const std::string& value) {
    words.insert(words.end(), {option, value});
  };
  add("--imap", std::to_string(dovecot.imap_port()));
  add("--smtp", std::to_string(sending.smtp_port()));
  add("--certificate", certificate.file);
  add("--key", certificate.key_file);
  add("--cache", FindCache());
  for (const auto& [name, password] : users) add("--user", name + ":" + password);
  words.push_back("--smtp-login");
  words.insert(words.end(), options.begin(), options.end());
  process_.emplace(words);
  const auto is_ready = [this] { return std::filesystem::exists(folder_ + "/ports"); };
  // Waits 6000 times 10 ms, about a minute, and then goes on: the check below fails with both logs
  // in its message.
  for (int i = 0; i < 6000 && !is_ready(); ++i) usleep(10'000);
  port_ = ReadPort(ReadText(folder_ + "/ports"));
  EXPECT_NE(port_, 0) << ReadText(folder_ + ".log") << ReadText(folder_ + "/logs/sogo");
}

void SogoServer::Forget(const std::string& user, const std::string& device_id, const std::string& folder_id) const {
  const std::string prefix = "mail%2F";
  const std::string what = folder_id.empty() ? " resetdevice '" + user + "' '" + device_id + "'"
                                             : " resetfolder '" + user + "' '" + device_id + "+folder" +
                                                   folder_id.substr(prefix.size()) + "'";
  EXPECT_EQ(std::system((FindPeer("sogo") + " tool " + folder_ + " manage-eas" + what + " >/dev/null 2>&1").c_str()),
            0);
}

std::vector<std::string> SogoServer::ReadRequests() const {
  std::istringstream log(ReadText(folder_ + "/logs/http"));
  std::vector<std::string> lines;
  for (std::string line; std::getline(log, line);) lines.push_back(line);
  return lines;
}

}  // namespace test
