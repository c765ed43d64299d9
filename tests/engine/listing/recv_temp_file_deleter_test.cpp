/*
 * Hands the deleter a mail whose attachments name paths inside and outside the account's receive
 * folder, then checks on disk what is left.
 */
#include "engine/listing/recv_temp_file_deleter.h"

#include "storage/account/account_path_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

TEST(RecvTempFileDeleter, TakesWhatLiesInTheReceiveFolderOnly) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser("anna@example.org", "secret");
  test::Client client(profile.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  const std::filesystem::path folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
  ASSERT_FALSE(folder.empty());
  std::filesystem::create_directories(folder / "unpacked/deep");
  entity::Mail mail;
  // Two paths lie in the folder, one of them two levels deep. "../kept" begins with the folder's
  // name but leads out of it, and the empty path stands for an attachment without a file.
  for (const std::string& file : {std::string(folder / "file"), std::string(folder / "unpacked/deep/file"),
                                  std::string(folder / "../kept"), std::string(profile / "kept"), std::string()}) {
    if (!file.empty()) test::WriteText(file, "text");
    mail.attachments.push_back(entity::CreateMailAttachmentForAccountType(entity::kPop));
    mail.attachments.back()->download_path = file;
  }
  // No attachment names this file, so it must outlast the others although it lies in the same
  // folder.
  test::WriteText(folder / "of another mail", "text");
  { RecvTempFileDeleter().Add(account, mail); }
  // The whole "unpacked" tree has to go, not just the file at its bottom.
  EXPECT_TRUE(test::RunUntil([&] { return !std::filesystem::exists(folder / "unpacked"); }));
  EXPECT_TRUE(test::RunUntil([&] { return !std::filesystem::exists(folder / "file"); }));
  EXPECT_TRUE(std::filesystem::exists(folder / "of another mail"));
  EXPECT_TRUE(std::filesystem::exists(folder / "../kept") && std::filesystem::exists(profile / "kept"));
}

}  // namespace
}  // namespace qx
