#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tests/peers/certificates.h"
#include "tests/peers/server_process.h"

namespace test {

// A real server for IMAP and POP3, in a folder of its own. Each protocol has one port in the clear, which also takes
// STARTTLS, and one with TLS, with a certificate of our authority for 127.0.0.1 and localhost.
class Dovecot {
 public:
  // settings: more lines of its configuration, "imap_capability = IMAP4rev1", in the words of version 2.3. Those that
  // newer ones call otherwise stand in dovecot-2.4.inc.
  explicit Dovecot(std::string settings = {});
  ~Dovecot();
  static bool IsOldVersion();  // 2.3

  uint16_t imap_port() const { return ports_[0]; }
  uint16_t imaps_port() const { return ports_[1]; }
  uint16_t pop3_port() const { return ports_[2]; }
  uint16_t pop3s_port() const { return ports_[3]; }
  std::string auth_socket() const { return folder_ / "auth"; }  // where other servers ask for its users

  void AddUser(const std::string& name, const std::string& password);        // also to change the password
  bool HasUser(const std::string& name, const std::string& password) const;  // on any thread
  // Folders are named "INBOX" and "Work/Done". It is there at once, and clients that wait are told. seen: read already.
  void Deliver(const std::string& user, const std::string& folder, const std::string& message, bool seen = false);
  // The same with all its flags, in Maildir's letters and their order ("FS": starred, read), and the time it came (s).
  void DeliverAs(const std::string& user, const std::string& folder, const std::string& message,
                 const std::string& flags, int64_t received);
  std::vector<std::string> ReadMails(const std::string& user, const std::string& folder) const;  // in no order
  std::string mail_folder(const std::string& user) const { return FolderPath(user, "INBOX"); }
  void RebuildFolder(const std::string& user, const std::string& folder);  // which gets another UIDVALIDITY

  void Stop();  // in order
  void Kill();  // with all connections, at once
  void Start();
  std::string ReadLog() const;

 private:
  std::string PutIntoFolder(const std::string& user, const std::string& folder, const std::string& message,
                            const std::string& flags);  // its file
  std::string FolderPath(const std::string& user, const std::string& folder) const;
  void GiveAway(const std::string& path) const;  // to the user as whom it works on mails
  void WriteConfiguration(const std::string& settings) const;

  const TemporaryFolder folder_;
  std::vector<uint16_t> ports_;
  std::vector<std::pair<std::string, std::string>> users_;
  int delivered_ = 0;
  std::unique_ptr<ServerProcess> process_;
};

}  // namespace test
