/*
 * Checks that finished work survives when the process is killed and when files cannot grow. A
 * running step number drives both tests: Step does the work of one number, Expect derives from the
 * count of finished steps how a mail must look, and Describe reads how it does look. In the first
 * test a forked worker reports through a pipe, and the parent kills it, counts the reports and
 * opens the storage again. The second works in one process under a limit on file sizes and repeats
 * the failed step once the limit is lifted.
 */
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "platform/files/files.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/sync_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

constexpr int kBatch = 3;

std::string MailboxAt(int round) {
  return "m" + std::to_string(round);
}

// Four transactions make a round: three mails come, get a star that the server will learn, their folder is renamed,
// the first is deleted.
class KilledTest : public AccountFixture {
 protected:
  static std::shared_ptr<entity::Mail> MakeMail(const std::string& folder, int round) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = MailboxAt(round);
    mail->meta->RemoteId = "9";
    mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>(30000, ' ');
    std::minstd_rand random(1);  // so that it stays long when it is compressed
    for (char& c : *mail->contents[0]->OrigBody) c = static_cast<char>('a' + random() % 26);
    mail->attachments = {entity::CreateMailAttachmentForAccountType(entity::kImap)};
    mail->attachments[0]->download_path = folder + "/received";
    test::WriteText(mail->attachments[0]->download_path, "file");
    return mail;
  }

  // Step 5, for example, is the second of round 1: mails 4 to 6 in "m1" get their star. The ids
  // are computed and not looked up, so they must run on without gaps, even after a step that
  // failed and was undone.
  bool Step(AccountStorage* storage, int step) {
    const int round = step / 4, first = round * kBatch + 1;
    const std::string mailbox = MailboxAt(round);
    switch (step % 4) {
      case 0:
        // Expect knows no state with one or two mails of a round, so a failure at the third has to
        // undo the first two as well.
        return storage->ExecuteInTransaction([&] {
          for (int i = 0; i < kBatch; ++i) {
            if (!SaveMail(storage, MakeMail(folder_.path(), round))) return false;
          }
          return true;
        });
      case 1: {
        std::vector<entity::SyncInfo> changes;
        for (int id = first; id < first + kBatch; ++id) {
          changes.push_back(MakeStarSyncInfo(storage->account(), id, "9", mailbox, true));
        }
        return storage->sync_provider()->ApplyAndQueueAll(&changes);
      }
      case 2:
        // The new name is the mailbox into which the next round puts its mails, so the mails of
        // all rounds so far gather in one.
        return storage->ReplaceMailbox(mailbox, {.Id = MailboxAt(round + 1)});
      default:
        return storage->DeleteMail(first);
    }
  }

  // Works until it is killed, and tells each step that is done.
  [[noreturn]] void Work(int64_t account_id, int step, int report) {
    // The child opens the storage for itself, since the parent closed it before the fork. It
    // leaves by _exit, which runs none of the exit handlers and destructors it has inherited from
    // the test program.
    if (!MainStorage::GetInstance()->Initialize()) _exit(1);
    AccountStorage* storage = GetAccountStorage(account_id);
    while (storage && Step(storage, step++)) {
      // One byte for each step, sent only after the step has returned, so a report stands for work
      // that must survive. The value of the byte is not looked at.
      if (write(report, "", 1) != 1) break;
    }
    _exit(1);
  }

  // How a mail stands after so many steps. "": it is not there.
  static std::string Expect(int id, int steps) {
    // "done" counts from the beginning of the mail's own round. Mail 5 after 7 steps: round 1, 3
    // steps done, so it is starred. Its mailbox is (7 + 1) / 4 = "m2", as the third step of a
    // round renames.
    const int round = (id - 1) / kBatch, done = steps - round * 4;
    if (done < 1 || (done >= 4 && id == round * kBatch + 1)) return "";
    return MailboxAt((steps + 1) / 4) + (done >= 2 ? " starred queued" : "") + " 30000 file";
  }
  // Contents and attachments are added even if the mail itself is not found, so whatever a
  // deletion leaves of them makes the text differ from "".
  static std::string Describe(AccountStorage* storage, int id) {
    entity::MailMetaPtr mail;
    std::vector<entity::MailContentPtr> contents;
    std::vector<entity::MailAttachmentPtr> attachments, huge;
    std::vector<entity::SyncInfo> changes;
    EXPECT_TRUE(storage->content_provider()->QueryByMailId(id, false, &contents) &&
                storage->attachment_provider()->GetAttachmentsByMailId(id, &attachments, &huge) &&
                storage->sync_provider()->ReadByMail(id, &changes));
    std::string text;
    if (storage->mailmeta_provider()->GetMailMeta(id, &mail)) {
      text = mail->Mailbox + (mail->Starred ? " starred" : "") + (changes.empty() ? "" : " queued");
    }
    for (const auto& content : contents) text += " " + std::to_string(content->OrigBody->size());
    for (const auto& attachment : attachments) text += " " + test::ReadText(attachment->LocalPath);
    return text;
  }
};

TEST_F(KilledTest, NothingThatWasReportedIsMissing) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const int64_t account_id = storage->account().id;
  ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = MailboxAt(0)}));
  std::mt19937 random(1);
  int steps = 0;
  for (int kill_count = 0; kill_count < 15; ++kill_count) {
    // A database connection must not be carried over a fork, so it is closed before each one.
    MainStorage::GetInstance()->Close();
    int report[2];
    ASSERT_EQ(pipe(report), 0);
    const pid_t worker = fork();
    if (worker == 0) Work(account_id, steps, report[1]);
    // Else the parent itself would hold the pipe open, and reading would not end when the worker
    // is dead.
    close(report[1]);
    // A while after a step was done, so that every part of one is hit.
    char done;
    const int least = 1 + static_cast<int>(random() % 6);
    for (int i = 0; i < least && read(report[0], &done, 1) == 1; ++i) ++steps;
    usleep(random() % 12000);
    kill(worker, SIGKILL);
    int status = 0;
    waitpid(worker, &status, 0);
    // A worker whose step failed has left by _exit, without a signal, and fails the test here.
    // Reports that are still in the pipe are counted after this, until its end.
    ASSERT_TRUE(WIFSIGNALED(status));
    while (read(report[0], &done, 1) == 1) ++steps;
    close(report[0]);

    ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
    storage = GetAccountStorage(account_id);
    ASSERT_TRUE(storage);
    // One more may have been done and not told.
    const int last = (steps / 4 + 2) * kBatch;
    std::vector<std::string> found, expected, next;
    for (int id = 1; id <= last; ++id) {
      found.push_back(Describe(storage, id));
      expected.push_back(Expect(id, steps));
      next.push_back(Expect(id, steps + 1));
    }
    // The step was committed, but the kill came before its report. It is counted now, or the next
    // worker would do it a second time. A state between the two fits neither list and fails.
    if (found == next) {
      ++steps;
    } else {
      ASSERT_EQ(found, expected) << "after " << steps << " steps";
    }
  }
  // Keeps the test from passing when the workers got hardly anywhere: this is more than five whole
  // rounds.
  EXPECT_GT(steps, 20);
}

// Files that cannot grow stand for a disk that is full. Each time another write of a step is the first to fail.
TEST_F(KilledTest, AFullDiskLosesNothing) {
  AccountStorage* storage = AddAccount(entity::kImap);
  ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = MailboxAt(0)}));
  // By default this signal ends the process. When it is ignored, a write beyond the limit fails
  // with an error that the storage can handle.
  signal(SIGXFSZ, SIG_IGN);
  int steps = 0;
  for (const rlim_t room : {0, 5'000, 20'000, 60'000, 100'000}) {
    // Measured anew each time, as the database has grown since. The limit holds for each file by
    // itself: with a room of 0, mail.db cannot grow at all.
    const auto size = static_cast<rlim_t>(platform::GetFileInfo(storage->folder() + "/mail.db")->size);
    // Only the soft limit is lowered. A hard limit, once lowered, could not be raised again
    // without special rights.
    const rlimit full = {size + room, RLIM_INFINITY}, free = {RLIM_INFINITY, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
    while (steps < 200 && Step(storage, steps)) ++steps;
    // The loop must have ended because a step failed, not because it ran out of numbers.
    ASSERT_LT(steps, 200);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &free), 0);
    for (int id = 1; id <= (steps / 4 + 2) * kBatch; ++id) ASSERT_EQ(Describe(storage, id), Expect(id, steps)) << id;
    // The step that failed must succeed once there is room: the failure may leave neither an open
    // transaction nor ids that are used up.
    ASSERT_TRUE(Step(storage, steps));
    ++steps;
  }
  signal(SIGXFSZ, SIG_DFL);
}

}  // namespace
}  // namespace storage
