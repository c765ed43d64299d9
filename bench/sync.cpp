// A new IMAP account with 10,000 mails (200 MB) on a local Dovecot, until all of them are here and can be searched,
// against `mbsync` followed by `notmuch new` on the same mails. Before it: how long a task waits on the UI thread
// meanwhile, and the memory that the client takes.
// Links: engine_harness
#include <stdlib.h>

#include <algorithm>
#include <thread>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "engine/imap/list_all_imap_mails_task_queue.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "protocol/mime/message_builder.h"
#include "storage/mail/search_provider.h"
#include "storage/search/match_expression.h"
#include "tests/engine_harness/client.h"

namespace {

constexpr int kMails = 10'000;
constexpr const char *kOurs = "ours@example.org", *kOther = "other@example.org";

using bench::Expect;

// The mails of a mailbox that was used for years; every third one has a file, so that each takes 20 KB on average.
class MessageMaker {
 public:
  MessageMaker() {
    std::minstd_rand random;
    for (int i = 0; i < kFiles; ++i) {
      std::string data(10'000 + i * 8000, '\0');
      for (char& each : data) each = static_cast<char>(random() >> 8);
      test::WriteText(folder_ / std::to_string(i), data);
    }
  }
  std::string Make(int number) {
    const std::shared_ptr<entity::Mail> mail = mails_.Make(number);
    mail->attachments.clear();
    if (number % 3 == 0) {
      const auto file = std::make_shared<entity::IMFMailAttachment>();
      file->Name = "report.pdf";
      file->ContentType = "application/pdf";
      file->LocalPath = folder_ / std::to_string(number / 3 % kFiles);
      mail->attachments.push_back(file);
    }
    std::string message;
    Expect(mime::MessageBuilder(*mail).Write(&message) == mime::kBuilt, "Making a message");
    return message;
  }

 private:
  static constexpr int kFiles = 10;
  const test::TemporaryFolder folder_;
  bench::StoredMails mails_;
};

size_t ReadResidentMegabytes() {
  const std::string status = test::ReadText("/proc/self/status");
  return std::stoul(status.substr(status.find("VmRSS:") + 6)) / 1024;
}

// Posts a task to the UI thread every few milliseconds and notes how long it waits.
class Watch {
 public:
  ~Watch() { End(); }
  void End() {
    ending_ = true;
    if (thread_.joinable()) thread_.join();
  }
  double GetWait(double part) {  // ms
    std::ranges::sort(waits_);
    return waits_[static_cast<size_t>(part * (waits_.size() - 1))] / 1000.0;
  }
  size_t megabytes() const { return megabytes_; }

 private:
  void Run() {
    while (!ending_) {
      const auto posted = std::chrono::steady_clock::now();
      shared::PostTaskToMain([this, posted] {
        waits_.push_back(
            std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - posted).count());
      });
      megabytes_ = std::max(megabytes_, ReadResidentMegabytes());
      std::this_thread::sleep_for(std::chrono::milliseconds(4));
    }
  }

  std::atomic<bool> ending_ = false;
  std::vector<int64_t> waits_;  // microseconds; UI thread
  size_t megabytes_ = 0;
  std::thread thread_{[this] { Run(); }};
};

// Every mail goes to this address.
size_t CountFoundMails(test::Client* client, int64_t account) {
  const auto found = client->Expect<storage::SearchProvider::IdsCallback>();
  shared::PostTaskToDb(
      [&] { storage::GetSearchProvider(account)->SearchMailIds(storage::MatchInScope(0, {"li.wei"}), found); });
  return std::get<0>(found.Wait()).size();
}

void BringHome(test::Client* client, const test::Dovecot& server) {
  const int64_t account = client->AddIMAPAccount(server, kOurs, "secret");
  const auto done = client->Expect<qx::DoneCallback>();
  qx::ListAllImapMailsTaskQueue queue({cache::GetMailboxById(account, "INBOX")}, done);
  queue.Run();
  Expect(!std::get<0>(done.Wait(600'000)), "Listing");
  while (CountFoundMails(client, account) < kMails) test::RunUntil([] { return false; }, 50);
}

void BringHomeOther(const std::string& folder, const test::Dovecot& server) {
  test::WriteText(folder + "/mbsyncrc",
                  "IMAPAccount a\nHost 127.0.0.1\nPort " + std::to_string(server.imap_port()) + "\nUser " + kOther +
                      "\nPass secret\nSSLType None\nAuthMechs LOGIN\n\nIMAPStore far\nAccount a\n\nMaildirStore near\n"
                      "Path " +
                      folder + "/mail/\nInbox " + folder +
                      "/mail/INBOX\n\nChannel c\nFar :far:\n"
                      "Near :near:\nSync Pull\nCreate Near\nSyncState *\n");
  test::WriteText(folder + "/notmuchrc", "[database]\npath=" + folder + "/mail\n");
  std::filesystem::create_directories(folder + "/mail");
  const std::string commands = "mbsync -q -c " + folder + "/mbsyncrc c && NOTMUCH_CONFIG=" + folder +
                               "/notmuchrc notmuch new --quiet >" + folder + "/log 2>&1";
  Expect(system(commands.c_str()) == 0, "mbsync or notmuch");
}

}  // namespace

int main() {
  const test::TemporaryFolder profile, other;
  test::Dovecot server;
  MessageMaker maker;
  size_t bytes = 0;
  for (const char* user : {kOurs, kOther}) server.AddUser(user, "secret");
  for (int i = 0; i < kMails; ++i) {
    const std::string mail = maker.Make(i);
    bytes += mail.size();
    for (const char* user : {kOurs, kOther}) server.Deliver(user, "INBOX", mail);
  }
  printf("%d mails, %zu MB\n", kMails, bytes >> 20);
  bench::Times times;
  {
    test::Client client(profile.path());
    Watch watch;
    times.ours = bench::Measure([&] { BringHome(&client, server); });
    watch.End();
    test::RunUntil([] { return false; }, 10);
    printf(
        "A task on the UI thread waits %.1f ms (95th percentile; goal at most 16), at most %.1f ms; %zu MB of memory "
        "(goal below 300)\n",
        watch.GetWait(0.95), watch.GetWait(1), watch.megabytes());
    fflush(stdout);
  }
  times.other = bench::Measure([&] { BringHomeOther(other.path(), server); });
  bench::Report("sync", 0.3, times, 1, "s");
}
