/*
 * Checks how the settings of one account are kept in the AccountConfig table of its database. An
 * AccountConfig object is saved and loaded as a whole, while single records can also be read and
 * set by key. Some records are sealed by encryption, so the tests look at the stored values and
 * the raw file as well as at what the provider returns. Values in older forms are written directly
 * and must still load.
 */
#include "storage/account/account_config_provider.h"

#include <gtest/gtest.h>

#include "entity/migration_context.h"
#include "shared/security.h"
#include "storage/base/connection.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class AccountConfigTest : public testing::Test {
 protected:
  void SetUp() override {
    // The encryptor is set up before the provider is used, since saving and loading seal and open
    // values with it.
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    ASSERT_TRUE(connection_.Open(folder_ / "mail.db") && provider_.Initialize());
  }
  // A value as an earlier version wrote it.
  void SetSealed(const std::string& key, const std::string& json) {
    // Goes past the provider with plain SQL, because the value must be sealed with the fixed key.
    const StatementPtr statement = connection_.Prepare("INSERT OR REPLACE INTO AccountConfig VALUES(?,?)");
    ASSERT_TRUE(statement->BindText(0, key) && statement->BindBlob(1, shared::EncryptWithFixedKey(json)) &&
                statement->Run());
  }
  // Returns the value as it is stored, still sealed if it was sealed. A key without a row gives an
  // empty string.
  std::string GetStored(const std::string& key) {
    std::string value;
    provider_.Get(key, &value);
    return value;
  }

  // Members are destroyed in reverse order: the provider goes before the connection it points to,
  // and the connection before the folder that holds its file.
  test::TemporaryFolder folder_;
  Connection2 connection_;
  AccountConfigProvider provider_{&connection_};
};

TEST_F(AccountConfigTest, AWholeAccountComesBack) {
  entity::AccountConfig config;
  config.Type = entity::kImap;
  config.Email = "li@example.com";
  config.Authentication = false;
  config.LastReceiveTime = 1700000000000;
  config.CloudRules = "[]";
  config.MailBackupType = 3;
  auto imap = std::make_shared<entity::IMAPServerConfig>();
  imap->host = "imap.example.com";
  imap->pass = "secret";
  config.IMAPServerConfig = imap;
  auto session = std::make_shared<entity::VelmarkConfig>();
  session->cookies = {"sid=secret"};
  config.VelmarkConfig = session;
  auto calendar = std::make_shared<entity::CalendarConfig>();
  calendar->host = "calendar.example.com";
  config.CalendarConfig = calendar;
  ASSERT_TRUE(provider_.SaveAccountConfig(config));

  entity::AccountConfig again;
  ASSERT_TRUE(provider_.LoadAccountConfig(&again));
  EXPECT_EQ(again.Type, 2);
  EXPECT_EQ(again.Email, "li@example.com");
  EXPECT_FALSE(again.Authentication);
  // It was not set above, so this is the default surviving a save and a load.
  EXPECT_TRUE(again.RemindNewMails);
  EXPECT_EQ(again.LastReceiveTime, 1700000000000);
  EXPECT_EQ(again.CloudRules, "[]");
  EXPECT_EQ(again.MailBackupType, 3);
  ASSERT_TRUE(again.IMAPServerConfig && again.VelmarkConfig && again.CalendarConfig);
  EXPECT_EQ(again.IMAPServerConfig->pass, "secret");
  EXPECT_EQ(again.VelmarkConfig->cookies, session->cookies);
  EXPECT_EQ(again.POPServerConfig, nullptr);

  // A sealed record is made of whole 16-byte blocks, while the calendar record stays readable
  // JSON.
  EXPECT_EQ(GetStored("IMAPServerConfig").size() % 16, 0u);
  EXPECT_NE(GetStored("CalendarConfig").find("calendar.example.com"), std::string::npos);
  // Searches the bytes of the file itself. Both the password and the cookie contain the word.
  EXPECT_EQ(test::ReadText(folder_ / "mail.db").find("secret"), std::string::npos);
}

TEST_F(AccountConfigTest, AFailedSaveIsToldAndUndone) {
  entity::AccountConfig config;
  config.Email = "li@example.com";
  ASSERT_TRUE(provider_.SaveAccountConfig(config));
  // The trigger lets the save fail at one row in the middle of many. The address must then still
  // be the old one, so the rows are written in one transaction.
  ASSERT_TRUE(
      connection_.Execute("CREATE TRIGGER t BEFORE INSERT ON AccountConfig WHEN new.Key='CloudRules' "
                          "BEGIN SELECT RAISE(ABORT, 'no'); END"));
  config.Email = "wei@example.com";
  EXPECT_FALSE(provider_.SaveAccountConfig(config));
  EXPECT_EQ(GetStored("Email"), "li@example.com");

  ASSERT_TRUE(connection_.Execute("DROP TABLE AccountConfig"));
  EXPECT_FALSE(provider_.LoadAccountConfig(&config));  // else defaults would be saved over the settings
}

TEST_F(AccountConfigTest, ValuesOfEarlierVersions) {
  // The old retentionTime of the POP record becomes MailBackupType when loaded.
  SetSealed("POPServerConfig", R"({"retentionTime": 7})");
  SetSealed("ActiveSyncServerConfig", R"({"user": "li"})");
  // A record that opens but does not parse is left null and does not make the whole load fail.
  SetSealed("SMTPServerConfig", "no JSON");
  // This one is stored unsealed and must be read all the same.
  ASSERT_TRUE(provider_.Set("VelmarkConfig", std::string(R"({"cookies": ["sid=1"]})")));
  ASSERT_TRUE(provider_.Set("UserPromotionList", std::string(R"({"a@example.com": 1})")));
  entity::AccountConfig config;
  ASSERT_TRUE(provider_.LoadAccountConfig(&config));
  EXPECT_EQ(config.MailBackupType, 7);
  EXPECT_EQ(config.SMTPServerConfig, nullptr);
  EXPECT_EQ(config.VelmarkConfig->cookies, std::vector<std::string>{"sid=1"});
  const std::string device = config.ActiveSyncServerConfig->device_id;
  EXPECT_EQ(device.size(), 32u);
  entity::AccountConfig again;
  ASSERT_TRUE(provider_.LoadAccountConfig(&again));
  // A missing device id is filled in with 32 characters. It must be the same at the next load, so
  // it cannot simply be drawn anew each time.
  EXPECT_EQ(again.ActiveSyncServerConfig->device_id, device);

  // Sealing a sealed value again would make one decryption yield ciphertext instead of the JSON.
  for (int i = 0; i < 2; ++i) {  // the second time it is sealed already
    ASSERT_TRUE(provider_.Upgrade());
    EXPECT_EQ(shared::DecryptWithMachineKey(GetStored("UserPromotionList")), R"({"a@example.com": 1})");
  }
}

TEST_F(AccountConfigTest, SingleRecords) {
  EXPECT_FALSE(provider_.SetIMAPServerConfig(nullptr));
  // Without a stored context this succeeds but creates none, as the failing read below shows. Once
  // a context exists, the type is written into it.
  EXPECT_TRUE(provider_.SetMigrationType(3));  // nothing to set
  AccountConfigProvider::Ptr<entity::AccountMigrationContext> context;
  EXPECT_FALSE(provider_.GetMigrationContext(&context));
  ASSERT_TRUE(provider_.SetMigrationContext(std::make_shared<entity::AccountMigrationContext>()));
  EXPECT_TRUE(provider_.SetMigrationType(3) && provider_.GetMigrationContext(&context));
  EXPECT_EQ(context->currentMigrationType, 3);
}

}  // namespace
}  // namespace storage
