/*
 * Provides what measurements with a large mailbox share. One part makes the messages, which a
 * benchmark can deliver to a test server; BringHome() then adds the account, lists its inbox and
 * waits until a search finds kMails mails. Beside that, a watch on its own thread samples how long
 * the UI thread lets tasks wait and how much memory the process holds. End the watch before its
 * results are read.
 */
#pragma once

#include <stdlib.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "engine/imap/list_all_imap_mails_task_queue.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/mime/message_builder.h"
#include "storage/mail/search_provider.h"
#include "storage/search/match_expression.h"
#include "tests/engine_harness/client.h"

// The mailbox of somebody who comes with 10,000 mails.
namespace bench {

constexpr int kMails = 10'000;

// Every third one has a file, so that each takes 20 KB on average.
class MessageMaker {
 public:
  MessageMaker() {
    // The default seed gives the same files in each run, so that results can be compared.
    std::minstd_rand random;
    for (int i = 0; i < kFiles; ++i) {
      // From 10,000 to 82,000 bytes, 46,000 on average. Base64 makes about 61,000 of them, and a
      // third of the mails carry one: 20 KB for each mail.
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
      // Goes through the ten files in turn: mail 33 is the eleventh after mail 0 with a file and
      // gets file 1.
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
  StoredMails mails_;
};

// Posts a task to the UI thread every few milliseconds and notes how long it waits.
class Watch {
 public:
  ~Watch() { End(); }
  // May be called more than once: the destructor calls it again, and then there is nothing left to
  // join.
  void End() {
    ending_ = true;
    if (thread_.joinable()) thread_.join();
  }
  // `part` is from 0 to 1: with 101 waits, 0.95 gives the one at index 95 of the sorted list. At
  // least one wait must have been noted.
  double GetWait(double part) {  // ms
    std::ranges::sort(waits_);
    return waits_[static_cast<size_t>(part * (waits_.size() - 1))] / 1000.0;
  }
  size_t megabytes() const { return megabytes_; }
  static size_t ReadResidentMegabytes() {
    const std::string status = test::ReadText("/proc/self/status");
    // The kernel gives the number in kB after the six characters of the name; stoul() skips the
    // blanks before it.
    return std::stoul(status.substr(status.find("VmRSS:") + 6)) / 1024;
  }

 private:
  void Run() {
    while (!ending_) {
      const auto posted = std::chrono::steady_clock::now();
      shared::PostTaskToMain([this, posted] {
        // Noted on the UI thread, so the list needs no lock while the watch runs.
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
  // The last member, since the thread starts at once and uses all those above.
  std::thread thread_{[this] { Run(); }};
};

// Every mail goes to this address.
inline void WaitUntilSearchable(test::Client* client, int64_t account, size_t count) {
  size_t found = 0;
  while (found < count) {
    const auto ids = client->Expect<storage::SearchProvider::IdsCallback>();
    shared::PostTaskToDb(
        [&] { storage::GetSearchProvider(account)->SearchMailIds(storage::MatchInScope(0, {"li.wei"}), ids); });
    found = std::get<0>(ids.Wait()).size();
    // The condition never holds, so this is a pause of 50 ms in which the thread's own tasks go
    // on.
    if (found < count) test::RunUntil([] { return false; }, 50);
  }
}

// From the server's inbox, until all can be searched.
inline void BringHome(test::Client* client, const test::Dovecot& server, const std::string& user) {
  const int64_t account = client->AddIMAPAccount(server, user, "secret");
  const auto done = client->Expect<qx::DoneCallback>();
  // Lives on the stack, so the function must not return before `done` has been called.
  qx::ListAllImapMailsTaskQueue queue({cache::GetMailboxById(account, "INBOX")}, done);
  queue.Run();
  Expect(!std::get<0>(done.Wait(600'000)), "Listing");
  WaitUntilSearchable(client, account, kMails);
}

}  // namespace bench
