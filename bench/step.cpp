// What another device did to 200 mails in five folders of an account with 100,000: from the next poll until the client
// agrees with the server in every folder, against `mbsync` on the same account. Before it: how long the inbox takes,
// where the server tells at once.
// Links: engine_harness
#include <stdlib.h>

#include <filesystem>
#include <map>

#include "bench/support.h"
#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/list_all_imap_mails_task_queue.h"
#include "engine/imap/push_service_imap.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine_harness/client.h"

namespace {

// Sets up a local Dovecot with five folders, brings all mails home to our client and to a Maildir
// of mbsync, and lets a second IMAP connection play the other device. In every round that device
// changes a fresh range of UIDs, then our poll and mbsync are timed as they catch up, and our
// store is compared with the server folder by folder. Last, with push switched on, single changes
// in the inbox are followed until they reach our database. The first full fetch on both sides
// comes before any timing, so the rounds measure changes alone.
constexpr int kMailsInFolder = 20'000, kChangedInFolder = 40, kRounds = 5;
constexpr const char* kUser = "anna@example.org";
const std::vector<std::string> kFolders = {"INBOX", "One", "Two", "Three", "Four"};

using bench::Expect;

// The other device.
class Phone {
 public:
  explicit Phone(const test::Dovecot& server) : peer_(test::ConnectToLoopback(server.imap_port())) {
    // The greeting comes unasked and belongs to no command, so it is taken off before the first
    // one.
    peer_.ReadLine();
    Run("LOGIN " + std::string(kUser) + " secret");
  }
  // Returns all lines of the answer, with the tagged status last. One tag is enough, because a
  // command is sent only after the answer to the previous one has been read. An empty line counts
  // as a failure, as does any status but OK.
  std::vector<std::string> Run(const std::string& command) {
    std::vector<std::string> lines;
    peer_.Write("1 " + command + "\r\n");
    while (!(lines.emplace_back(peer_.ReadLine())).starts_with("1 ")) Expect(!lines.back().empty(), command);
    Expect(lines.back().starts_with("1 OK"), command + ": " + lines.back());
    return lines;
  }
  // A quarter of the mails from `first` on is read, starred, moved and deleted each.
  void Change(int first) {
    // With `first` = 1 the quarters are 1:10, 11:20, 21:30 and 31:40. kChangedInFolder has to be
    // divisible by 4.
    const auto range = [first](int quarter) {
      const int begin = first + quarter * kChangedInFolder / 4;
      return std::to_string(begin) + ":" + std::to_string(begin + kChangedInFolder / 4 - 1);
    };
    for (size_t i = 0; i < kFolders.size(); ++i) {
      Run("SELECT " + kFolders[i]);
      Run("UID STORE " + range(0) + " +FLAGS.SILENT (\\Seen)");
      Run("UID STORE " + range(1) + " +FLAGS.SILENT (\\Flagged)");
      // The last folder moves its mails to INBOX. A moved mail gets a new UID above those in its
      // new folder, so the low ranges of later rounds still meet untouched mails.
      Run("UID MOVE " + range(2) + " " + kFolders[(i + 1) % kFolders.size()]);
      Run("UID STORE " + range(3) + " +FLAGS.SILENT (\\Deleted)");
      Run("UID EXPUNGE " + range(3));
    }
    // Unlike CLOSE, this leaves the folder without expunging anything.
    Run("UNSELECT");
  }
  // Flags by UID.
  std::map<uint32_t, std::string> Read(const std::string& folder) {
    std::map<uint32_t, std::string> marks;
    Run("SELECT " + folder);
    for (const std::string& line : Run("UID FETCH 1:* (FLAGS)")) {
      const size_t uid = line.find("(UID ");
      if (uid == line.npos) continue;
      // "* 5 FETCH (UID 7 FLAGS (\Seen))" gives 7 and ".". A starred mail has "*", one with both
      // flags ".*", one with neither an empty text. ReadHere writes the same signs, so that the
      // two maps can be compared directly.
      marks[std::stoul(line.substr(uid + 5))] =
          std::string(line.contains("\\Seen") ? "." : "") + (line.contains("\\Flagged") ? "*" : "");
    }
    return marks;
  }

 private:
  test::Peer peer_;
};

std::map<uint32_t, std::string> ReadHere(test::Client* client, int64_t account, const std::string& folder) {
  std::map<uint32_t, std::string> marks;
  for (const entity::MailMetaPtr& mail : client->ReadStoredMails(account, folder)) {
    // The UID is the key, so a mail that is missing here or left over makes the maps differ just
    // as a wrong flag does.
    marks[std::stol(mail->RemoteId)] = std::string(mail->Unread ? "" : ".") + (mail->Starred ? "*" : "");
  }
  return marks;
}

void Poll(int64_t account) {
  auto* const scheduler = qx::FlowManager::GetInstance()->Get<qx::MailNotificationFlowScheduler>();
  scheduler->StartFetch(account, false);
  // Relies on StartFetch having marked the account as running by the time it returns; otherwise
  // the wait could end before the poll has begun.
  Expect(test::RunUntil([&] { return !scheduler->IsRunning(account); }, 600'000), "Polling");
}

void BringHome(test::Client* client, int64_t account) {
  entity::Mailboxes folders;
  for (const std::string& folder : kFolders) folders.push_back(cache::GetMailboxById(account, folder));
  const auto done = client->Expect<qx::DoneCallback>();
  // The queue lives on the stack, so this function must not return before the callback has come.
  qx::ListAllImapMailsTaskQueue queue(folders, done);
  queue.Run();
  Expect(!std::get<0>(done.Wait(3'600'000)), "Listing");
}

// Writes one of two settings files for the same Maildir and returns the command that uses it. The
// one without waiting for the disk is for the first big fetch, the other for the timed rounds.
// Since SyncState * keeps the state inside the Maildir, the second goes on where the first
// stopped.
std::string Configure(const std::string& folder, const test::Dovecot& server, bool waits_for_disk) {
  const std::string file = folder + (waits_for_disk ? "/mbsyncrc" : "/firstrc");
  const std::string port = std::to_string(server.imap_port()), user = kUser;
  test::WriteText(file, std::string(waits_for_disk ? "" : "FSync no\n") + "IMAPAccount a\nHost 127.0.0.1\nPort " +
                            port + "\nUser " + user +
                            "\nPass secret\nSSLType None\nAuthMechs LOGIN\n\nIMAPStore far\nAccount a\n\n"
                            "MaildirStore near\nSubFolders Verbatim\nPath " +
                            folder + "/mail/\nInbox " + folder +
                            "/mail/INBOX\n\nChannel c\nFar :far:\nNear :near:\nPatterns INBOX One Two Three Four\n"
                            "Sync Pull\nCreate Near\nRemove Near\nExpunge Near\nSyncState *\n");
  std::filesystem::create_directories(folder + "/mail");
  return "mbsync -q -c " + file + " c 2>/dev/null";
}

// The slowest of some changes in the folder that the server watches for us.
double MeasureInbox(test::Client* client, int64_t account, Phone* phone) {
  auto* const push = qx::PushServiceIMAP::GetInstance();
  push->SetPushCallback([](int64_t id) {
    qx::FlowManager::GetInstance()->Get<qx::MailNotificationFlowScheduler>()->StartFetch(id, true);
  });
  push->Register(account);
  // Lets the loop run for the full 5 seconds, so that the watch on the server can stand before the
  // first change.
  test::RunUntil([] { return false; }, 5000);
  double slowest = 0;
  // UIDs 19,990 to 19,994. The rounds in main reach UID 200 at most, so these are still unread.
  for (int uid = kMailsInFolder - 10; uid < kMailsInFolder - 5; ++uid) {
    phone->Run("SELECT INBOX");
    const auto is_read = [&] {
      return client->OnDb([&] {
        entity::MailMetas mails;
        storage::GetMailMetaProvider(account)->GetMailMetasByRemoteIds("INBOX", {std::to_string(uid)},
                                                                       storage::RowScope::kLive, &mails);
        // A mail that is not found does not count as read.
        return mails.size() == 1 && !mails[0]->Unread;
      });
    };
    slowest = std::max(slowest, bench::Measure([&] {
                         phone->Run("UID STORE " + std::to_string(uid) + " +FLAGS.SILENT (\\Seen)");
                         Expect(test::RunUntil(is_read, 60'000), "Following the inbox");
                       }));
  }
  push->Unregister(account);
  return slowest;
}

}  // namespace

int main() {
  const test::TemporaryFolder profile, other;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  for (const std::string& folder : kFolders) {
    for (int i = 0; i < kMailsInFolder; ++i) {
      const std::string name = folder + std::to_string(i);
      server.Deliver(kUser, folder,
                     "From: li@example.org\r\nSubject: " + name + "\r\nMessage-ID: <" + name +
                         "@example.org>\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nHello\r\n");
    }
  }
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  BringHome(&client, account);
  // Takes up what a first poll has to do, so that the first timed one finds nothing but the
  // changes of the phone.
  Poll(account);
  Expect(system(Configure(other.path(), server, false).c_str()) == 0, "mbsync");
  const std::string command = Configure(other.path(), server, true);
  Phone phone(server);
  int first = 1;
  std::vector<double> ours, theirs;
  for (int round = 0; round < kRounds; ++round, first += kChangedInFolder) {
    phone.Change(first);
    ours.push_back(bench::Measure([&] { Poll(account); }));
    theirs.push_back(bench::Measure([&] { Expect(system(command.c_str()) == 0, "mbsync"); }));
    for (const std::string& folder : kFolders) {
      // This is outside both timings. It proves that our poll was complete, since a poll that left
      // something out would look fast.
      Expect(ReadHere(&client, account, folder) == phone.Read(folder), "Agreeing in " + folder);
    }
  }
  phone.Run("UNSELECT");
  printf("The inbox follows after %.2f s (goal at most 2)\n", MeasureInbox(&client, account, &phone));
  fflush(stdout);
  bench::Report("step", 1.0, {bench::Median(ours), bench::Median(theirs)}, 1000, "ms");
}
