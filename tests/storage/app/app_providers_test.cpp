/*
 * Checks the providers that share the application database: accounts, settings, portraits,
 * statistics, and the rows for signatures and mail templates. Each test opens a fresh file,
 * initialises its providers to get their tables, and then writes and reads through them. Where
 * values are to be sealed, the raw file is searched for the plain text. The tests also fix what
 * callers see when a row or a table is absent.
 */
#include <gtest/gtest.h>

#include "shared/security.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/app_tables.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/head_portrait_provider.h"
#include "storage/app/stat_provider.h"
#include "storage/base/connection.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class AppProvidersTest : public testing::Test {
 protected:
  void SetUp() override {
    // Comes first, because the providers for settings and statistics seal values with it.
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    ASSERT_TRUE(connection_.Open(folder_ / "app.db"));
  }

  test::TemporaryFolder folder_;
  Connection2 connection_;
};

TEST_F(AppProvidersTest, Accounts) {
  AccountMetaProvider provider(&connection_);
  ASSERT_TRUE(provider.Initialize());
  entity::AccountMeta account;
  account.type = entity::kImap;
  account.email = "li@example.com";
  account.data_path = "/data/li";
  ASSERT_TRUE(provider.Insert(&account));
  EXPECT_EQ(account.id, 1);
  // The id of a deleted account is not given out again, even if it was the highest.
  ASSERT_TRUE(provider.DeleteById(1) && provider.Insert(&account));
  EXPECT_EQ(account.id, 2);  // no account gets what another one left behind
  // The path is the one already stored, so success means that the row was found, not that
  // something changed.
  EXPECT_TRUE(provider.UpdateName(2, "Li") && provider.UpdateValid(2, 0) && provider.UpdateDataPath(2, "/data/li"));
  // Account 1 is deleted, and an update that meets no row is reported as a failure.
  EXPECT_FALSE(provider.UpdateDataPath(1, "/data/li"));

  std::vector<entity::AccountMeta> all;
  ASSERT_TRUE(provider.ReadAll(&all));
  ASSERT_EQ(all.size(), 1u);
  EXPECT_EQ(all[0].name, "Li");
  EXPECT_EQ(all[0].type, 2);
  EXPECT_EQ(all[0].valid, 0);
  EXPECT_EQ(all[0].data_path, "/data/li");
  account.id = 7;
  EXPECT_FALSE(provider.ReadById(&account));
  // A read that finds nothing leaves the caller's object as it was.
  EXPECT_EQ(account.email, "li@example.com");
  ASSERT_TRUE(connection_.Execute("DROP TABLE Account"));
  EXPECT_FALSE(provider.ReadAll(&all));
  // A failed read empties the list, so the row from the earlier call cannot pass for a result.
  EXPECT_TRUE(all.empty());
}

TEST_F(AppProvidersTest, Settings) {
  AppConfigProvider provider(&connection_);
  // Before Initialize there is no table, and the getter falls back to an empty string.
  EXPECT_EQ(provider.GetDataPath(), "");
  ASSERT_TRUE(provider.Initialize());
  // Four billion exceeds the largest signed 32-bit number, 2147483647, so the counter must be
  // stored and read without a sign.
  EXPECT_TRUE(provider.SetUnlockFailures(4000000000) && provider.SetDataPath("/data") && provider.RemoveDataPath());
  EXPECT_EQ(provider.GetUnlockFailures(), 4000000000);
  EXPECT_EQ(provider.GetDataPath(), "");
  EXPECT_EQ(provider.GetLockStatus(), 0);

  EXPECT_TRUE(provider.SetCustomProxyConfig("proxy secret") && provider.SetRoravPK("key secret"));
  // An empty key is refused and the old one stays, whereas an empty proxy setting is accepted
  // further down and clears the value.
  EXPECT_FALSE(provider.SetRoravPK(""));
  EXPECT_EQ(provider.GetCustomProxyConfig(), "proxy secret");
  EXPECT_EQ(provider.GetRoravPK(), "key secret");
  EXPECT_EQ(test::ReadText(folder_ / "app.db").find("secret"), std::string::npos);
  EXPECT_TRUE(provider.SetCustomProxyConfig(""));
  EXPECT_EQ(provider.GetCustomProxyConfig(), "");

  // One bad part empties the whole result. A leading zero is allowed in later parts, so "3.07"
  // gives 3 and 7, but "03.7" gives nothing. 4294967296 is 2^32 and no longer fits a part.
  const std::pair<const char*, std::vector<uint32_t>> versions[] = {
      {"3.7.1", {3, 7, 1}}, {"3.07", {3, 7}}, {"0.1", {0, 1}},    {"03.7", {}}, {"3.+7", {}},
      {"3..7", {}},         {"3.", {}},       {"4294967296", {}}, {"3.7 ", {}}, {"", {}}};
  for (const auto& [text, numbers] : versions) {
    provider.SetForceChangedCorpConfigVersion(text);
    EXPECT_EQ(provider.GetForceChangedCorpConfigVersion(), numbers) << text;
  }
}

TEST_F(AppProvidersTest, PicturesAndStatistics) {
  HeadPortraitProvider pictures(&connection_);
  StatProvider stat(&connection_);
  ASSERT_TRUE(pictures.Initialize() && stat.Initialize());
  entity::HeadPortraitData picture;
  picture.Email = "Li@Example.com";
  picture.Url = "old";
  picture.UpdateTime = 1700000000;
  entity::HeadPortraitData newer = picture;
  newer.Email = "li@example.com";
  newer.Url = "new";
  // The two addresses differ only in case and count as one key, so the later entry of the list
  // replaces the earlier.
  ASSERT_TRUE(pictures.Save({picture, newer}));
  std::vector<entity::HeadPortraitData> rows;
  ASSERT_TRUE(pictures.Get("LI@example.com", &rows));
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].Url, "new");
  EXPECT_EQ(rows[0].UpdateTime, 1700000000);
  // Having no picture is no error: the call succeeds and empties the list.
  EXPECT_TRUE(pictures.Get("wei@example.com", &rows));
  EXPECT_TRUE(rows.empty());

  std::string text;
  ASSERT_TRUE(stat.Write("a", "plain value") && stat.Read("a", &text));
  EXPECT_EQ(text, "plain value");
  EXPECT_EQ(test::ReadText(folder_ / "app.db").find("plain value"), std::string::npos);
  EXPECT_TRUE(stat.Write("a", ""));
  // An empty value can be written but reads back as if there were none.
  EXPECT_FALSE(stat.Read("a", &text));
  EXPECT_TRUE(stat.Delete("a"));
}

TEST_F(AppProvidersTest, SignaturesAndTemplates) {
  SignatureProvider signatures(&connection_);
  MailTemplateProvider templates(&connection_, 1);
  // Both providers go through their common base, so the same steps must hold for each.
  for (CloudRowProvider* provider : std::initializer_list<CloudRowProvider*>{&signatures, &templates}) {
    ASSERT_TRUE(provider->Initialize());
    ASSERT_TRUE(provider->Save({{"a", "1", 1, "meta", "A"}, {"b", "1", 2, "", "B"}, {"c", "1", 1, "", "C"}}));
    ASSERT_TRUE(provider->Save({{"a", "2", 4, "newer", "AA"}}));
    std::vector<entity::CloudRow> rows;
    // Row b has status 2 and is filtered out. Row a now has status 4 and still precedes c, so
    // saving it again updated the row rather than appending a new one.
    ASSERT_TRUE(provider->GetByStatus({1, 4}, &rows));
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_EQ(rows[0].UID, "a");  // in its old place
    EXPECT_EQ(rows[0].Etag, "2");
    EXPECT_EQ(rows[0].Content, "AA");
    // Only templates keep Meta; for signatures it is dropped.
    EXPECT_EQ(rows[0].Meta, provider == &templates ? "newer" : "");
    EXPECT_TRUE(provider->SetStatus({"b", "c"}, 5) && provider->Delete({"a"}) && provider->GetByStatus({5}, &rows));
    EXPECT_EQ(rows.size(), 2u);
    // An empty list of statuses selects no rows, not all of them.
    EXPECT_TRUE(provider->GetByStatus({}, &rows) && rows.empty());
  }
  EXPECT_TRUE(connection_.DoesTableExist("MailTemplateCommon"));
  EXPECT_EQ(MailTemplateTableName(2), "MailTemplateCustom");
}

}  // namespace
}  // namespace storage
