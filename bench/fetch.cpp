// Brings 10,000 whole messages from a Dovecot on this computer and reads them, against mbsync, which
// stores them without waiting for the disk.
// Links: protocol test_peers
#include <stdio.h>
#include <stdlib.h>

#include "bench/mails.h"
#include "bench/read_mail.h"
#include "bench/support.h"
#include "platform/base/run_loop.h"
#include "platform/base/worker_pool.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "tests/peers/dovecot.h"

namespace {

// Fetch asks for all messages in batches, has each batch read by the worker pool and returns when
// the last one is done. RunMbsync pulls the same mailbox into a new folder. Fetch runs once before
// the comparison, and each of its runs checks the number of bytes against what was delivered.
constexpr int kMails = 10'000, kAtOnce = 50, kRounds = 3;

void Fetch(const test::Dovecot& server, size_t expected) {
  const auto info = std::make_shared<mail::IMAPSessionInfo>("127.0.0.1", "anna", "secret",
                                                            entity::ConnectionSecurity::Clear, server.imap_port());
  size_t size = 0;
  int waiting = 0;
  platform::RunLoop loop;
  for (int first = 1; first <= kMails; first += kAtOnce) {
    auto operation = std::make_shared<mail::IMAPFetchMessageOperation>(info, 2);
    // The second number is how far the range reaches beyond its first index: {1, 49} means
    // messages 1 to 50, and the next batch begins at 51. This makes 200 operations.
    operation->SetIndexes(shared::IndexSet::CreateWithRange({static_cast<uint64_t>(first), kAtOnce - 1}));
    // Each batch has its own list, shared by the callbacks and the worker, so it lives until the
    // last of them is done.
    auto mails = std::make_shared<std::vector<std::shared_ptr<const std::string>>>();
    operation->SetMessageCallback([&size, mails](uint32_t, std::shared_ptr<const std::string> raw) {
      size += raw->size();
      mails->push_back(std::move(raw));
    });
    // The error is not looked at here; messages that are missing show in the sum of bytes at the
    // end.
    operation->SetCallback([&, mails](const shared::ErrorPtr&, const mail::UidResult&) {
      const auto read = [mails] {
        for (const auto& raw : *mails) bench::ReadMail(*raw);
        // Frees a batch as soon as it is read, instead of holding all messages until the end.
        mails->clear();
      };
      platform::WorkerPool::PostAndReply(read, [&] {
        if (--waiting == 0) loop.Quit();
      });
    });
    // Counted up for all batches before the loop runs, so zero is reached when the last one has
    // been read.
    ++waiting;
    mail::GetIMAPOperationManager()->Add(operation);
  }
  loop.Run();
  if (size == expected) return;
  fprintf(stderr, "Not all came: %zu of %zu bytes\n", size, expected);
  exit(1);
}

void RunMbsync(const test::Dovecot& server) {
  // Mails and the state of the synchronisation both lie in this folder, so each round is a full
  // pull.
  const test::TemporaryFolder folder;
  test::WriteText(folder / "rc", "FSync no\n\nIMAPAccount a\nHost 127.0.0.1\nPort " +
                                     std::to_string(server.imap_port()) +
                                     "\nUser anna\nPass secret\nSSLType None\nAuthMechs LOGIN\n\nIMAPStore far\n"
                                     "Account a\n\nMaildirStore near\nInbox " +
                                     folder / "inbox\n\nChannel c\nFar :far:\nNear :near:\nCreate Near\nSync Pull\n" +
                                     "SyncState *\n");
  // The "c" after the space is the channel to synchronise, not part of the path.
  if (system(("mbsync -q -c " + folder / "rc c").c_str()) != 0) exit(1);
}

}  // namespace

int main() {
  // Stands before the first Fetch, whose operations need a loop on this thread for their answers.
  platform::PlainLoop loop;
  test::Dovecot server;
  server.AddUser("anna", "secret");
  bench::MailMaker maker;
  size_t size = 0;
  for (int i = 0; i < kMails; ++i) {
    const std::string mail = maker.Make(i);
    size += mail.size();
    server.Deliver("anna", "INBOX", mail);
  }
  Fetch(server, size);  // it makes its index once
  const bench::Times times = bench::Compare(
      kRounds, [&] { Fetch(server, size); }, [&] { RunMbsync(server); });
  bench::Report("fetch", 0.15, times, 1, "s");
  mail::AsyncMailOperationManager::Shutdown();
}
