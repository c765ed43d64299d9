/*
 * Makes database writes fail as on a full disk and checks that callers hear of it while the cache
 * keeps the old values. A second connection to the client's database adds SQLite triggers that
 * abort chosen statements. Both triggers exist when a test begins, so a test drops the one in its
 * way and sets it again for the failure it wants.
 */
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_config_util.h"
#include "platform/sql/connection.h"
#include "tests/ui/support/window_test.h"
#include "ui/signature/signature_controller.h"

namespace test {
namespace {

class FullDiskTest : public WindowTest {
 protected:
  FullDiskTest() {
    EXPECT_TRUE(disk_.Open(profile_ / "app.db"));
    for (const char* event : {"INSERT ON Signature", "UPDATE ON Account"}) Fill(event);
  }
  void Fill(const std::string& event) {
    // The event also serves as the trigger's name, in brackets because it contains spaces. SQLite
    // refuses a trigger on a missing table, so the client must have created the tables before.
    EXPECT_TRUE(
        disk_.Execute("CREATE TRIGGER [" + event + "] BEFORE " + event + " BEGIN SELECT RAISE(ABORT,'full'); END"));
  }
  std::string SaveSignature(const std::string& id, const std::string& html) {
    const auto saved = client_.Expect<std::function<void(const std::string&)>>();
    ui::SignatureController::SaveSignature(id, html, saved);
    // The callback's first argument is the id of the stored signature, empty if it was not stored.
    return std::get<0>(saved.Wait());
  }
  static std::string ReadSignature(const std::string& id) {
    const auto signature = cache::GetSignatureCache()->GetItem(id);
    return signature ? signature->content : "none";
  }

  platform::sql::Connection disk_;
};

TEST_F(FullDiskTest, ASignatureThatIsNotStoredIsNoneYet) {
  EXPECT_EQ(SaveSignature("", "new"), "");
  EXPECT_TRUE(cache::GetSignatureCache()->GetAllItems().empty());
  ASSERT_TRUE(disk_.Execute("DROP TRIGGER [INSERT ON Signature]"));
  const std::string id = SaveSignature("", "new");
  EXPECT_EQ(ReadSignature(id), "new");
  Fill("INSERT ON Signature");
  // The trigger on INSERT stops this change too, so an existing signature is also written by an
  // INSERT.
  EXPECT_EQ(SaveSignature(id, "changed"), "");
  EXPECT_EQ(ReadSignature(id), "new");
}

TEST_F(FullDiskTest, AnAccountWhoseNameIsNotStoredHasItsOldOne) {
  // Dropped before the account is added and set again afterwards, so that the failure hits the
  // renaming alone.
  ASSERT_TRUE(disk_.Execute("DROP TRIGGER [UPDATE ON Account]"));
  const int64_t account = AddAccount("anna@example.org");
  const std::string old = cache::GetAccountMeta(account)->name;
  Fill("UPDATE ON Account");
  const auto stored = client_.Expect<std::function<void(bool)>>();
  storage::AccountConfigUtil::UpdateAccountName(account, "Work", {}, stored);
  EXPECT_FALSE(std::get<0>(stored.Wait()));
  EXPECT_EQ(cache::GetAccountMeta(account)->name, old);
}

TEST_F(FullDiskTest, WhoeverNamesTheSenderHearsWhetherThatIsStored) {
  ASSERT_TRUE(disk_.Execute("DROP TRIGGER [UPDATE ON Account]"));
  const int64_t account = AddAccount("anna@example.org");
  const auto save = [&] {
    const auto stored = client_.Expect<std::function<void(bool)>>();
    storage::AccountConfigUtil::UpdateCloudSenderName(account, "Anna", {}, stored);
    return std::get<0>(stored.Wait());
  };
  platform::sql::Connection disk;
  // The sender name is kept in the account's own database, so the trigger has to go there and not
  // into app.db.
  ASSERT_TRUE(disk.Open(profile_ / "anna@example.org_0/mail.db"));
  ASSERT_TRUE(disk.Execute("CREATE TRIGGER Full BEFORE INSERT ON AccountConfig BEGIN SELECT RAISE(ABORT,'full'); END"));
  EXPECT_FALSE(save());
  ASSERT_TRUE(disk.Execute("DROP TRIGGER Full"));
  EXPECT_TRUE(save());
}

}  // namespace
}  // namespace test
