/*
 * Takes the place of fsync and fdatasync for the whole program and notes the path behind the
 * descriptor, so that a test can see in which order files are flushed. Nothing is written to the
 * disk by it. The first test points "flushed" at a vector just around SaveMail and compares the
 * places of the attachment, its folder and mail.db. The second moves an account's folder while the
 * storage is closed, then loads the mail again from the new place.
 */
#include <filesystem>
#include <mutex>

#include "entity/attachment_file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "storage/account/vfs.h"
#include "storage/app/account_meta_provider.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"
#include "tests/storage/mail/account_fixture.h"

namespace {

std::mutex lock;                              // files are flushed by several threads
std::vector<std::string>* flushed = nullptr;  // paths, in order

// Linux keeps a symbolic link to the open file in /proc/self/fd for each descriptor. If it cannot
// be read, an empty path is noted and the caller gets -1, as from a flush that failed.
int Flush(int descriptor) {
  const std::lock_guard guard(lock);
  std::error_code error;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), error);
  if (flushed) flushed->push_back(path.string());
  return error ? -1 : 0;
}

}  // namespace

// In place of the system's, for everything in this program, the database engine included.
extern "C" __attribute__((visibility("default"))) int fsync(int descriptor) {
  return Flush(descriptor);
}
extern "C" __attribute__((visibility("default"))) int fdatasync(int descriptor) {
  return Flush(descriptor);
}

namespace storage {
namespace {

class FlushedFilesTest : public AccountFixture {
 protected:
  std::shared_ptr<entity::Mail> MakeMail(AccountStorage* storage, const std::string& file) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = storage->account().id;
    mail->meta->Mailbox = "INBOX";
    mail->attachments = {entity::CreateMailAttachmentForAccountType(storage->account().kind)};
    mail->attachments[0]->download_path = file;
    test::WriteText(file, "picture");
    return mail;
  }
};

// Else a cut of power leaves a mail whose attachment is empty, for good.
TEST_F(FlushedFilesTest, AnAttachmentIsOnTheDiskBeforeItsMail) {
  AccountStorage* storage = AddAccount(entity::kPop);
  const auto mail = MakeMail(storage, folder_ / "received");
  std::vector<std::string> paths;
  flushed = &paths;
  ASSERT_TRUE(SaveMail(mail));
  flushed = nullptr;
  const std::string& file = mail->attachments[0]->LocalPath;
  // A path that was not flushed gets the place paths.size(), which is behind a commit that was
  // found, so a flush that is missing fails the test just as a late one does.
  const auto place = [&](const std::string& path) { return std::ranges::find(paths, path) - paths.begin(); };
  const auto commit = std::ranges::find(paths, storage->folder() + "/mail.db") - paths.begin();
  ASSERT_LT(commit, std::ssize(paths));
  EXPECT_LT(place(file), commit);
  // The name of a new file is kept in its folder. Without a flush of that, the file may be gone
  // after a cut of power although its bytes were written.
  EXPECT_LT(place(platform::FolderOf(file)), commit);

  EXPECT_TRUE(entity::HasWholeFile(*mail->attachments[0]));
  // The file is still there, but with 0 bytes instead of the 7 of "picture": that it exists must
  // not be enough.
  test::WriteText(file, "");  // as such a cut has left it earlier
  EXPECT_FALSE(entity::HasWholeFile(*mail->attachments[0]));
}

// Else a draft that waits for the server would go there without it.
TEST_F(FlushedFilesTest, AnAttachmentIsThereWhereverItsAccountHasMoved) {
  AccountStorage* storage = AddAccount(entity::kPop);
  const auto mail = MakeMail(storage, folder_ / "received");
  ASSERT_TRUE(SaveMail(mail));
  const int64_t account = storage->account().id;
  const std::string old_folder = storage->folder(), new_folder = folder_ / "another disk";
  // The new path is noted while the storage is open. Then it is closed, so that the folder moves
  // with no database open in it, and Initialize has to find the account by the new path.
  ASSERT_TRUE(MainStorage::GetInstance()->account_meta_provider()->UpdateDataPath(account, new_folder));
  MainStorage::GetInstance()->Close();
  ASSERT_TRUE(platform::MovePath(old_folder, new_folder));
  ASSERT_TRUE(MainStorage::GetInstance()->Initialize() && GetAccountStorage(account));
  const auto moved = LoadFullMail(account, mail->meta->LocalId);
  ASSERT_TRUE(moved && moved->attachments.size() == 1);
  EXPECT_TRUE(entity::HasWholeFile(*moved->attachments[0])) << moved->attachments[0]->LocalPath;
}

}  // namespace
}  // namespace storage
