/*
 * Checks that settings keep their types in memory, reach the database only through a
 * serialization, and survive failed, overlapping and unfinished writes. A test begins with Load,
 * which reads the stored values through OnDb and hands them to the manager; it then changes values
 * with the typed setters and looks at the stored text past the service, straight at the provider.
 * Writes are answered later, so where a result depends on such an answer the test polls with
 * Becomes instead of reading once.
 */
#include "model/settings/config_service.h"

#include "model/settings/config_service_manager.h"
#include "model/settings/key_tables.h"
#include "storage/app/app_config_provider.h"
#include "tests/engine/client_fixture.h"
#include "tests/support/becomes.h"

namespace config {
namespace {

class ConfigServiceTest : public qx::ClientFixture {
 protected:
  // A second call within a test plays a restart: what the getters return afterwards has to come
  // from the database.
  void Load() {
    const auto values = OnDb([] {
      ConfigValueMap loaded;
      EXPECT_TRUE(LoadAppConfigValues(&loaded));
      return loaded;
    });
    ConfigServiceManager::GetInstance()->Initialize(values, {});
  }
  // "none" marks a key that was not written, which an empty text could not be told from.
  std::string Stored(const std::string& key) {
    return OnDb([&] {
      std::string text = "none";
      storage::GetAppConfigProvider()->Get(key, &text);
      return text;
    });
  }
  bool Store(const std::string& key, const std::string& text) {
    return OnDb([&] { return storage::GetAppConfigProvider()->Set(key, text); });
  }
};

TEST_F(ConfigServiceTest, ValuesKeepTheirTypesAndComeBack) {
  Load();
  EXPECT_TRUE(GetAppBool("AutoRun"));
  EXPECT_EQ(GetAppInt("ClassifyRules"), 30);
  SetAppInt("AutoRun", 5);  // of another type
  SetAppString("Unknown", "x");
  SetAppBool("EnableGPU", false);  // the default, but chosen
  SetAppInt("SignatureMaxNum", -3);
  SetAppString("SelectSkin", "深色");
  // Setting a value alone stores nothing.
  EXPECT_EQ(Stored("SelectSkin"), "none");
  GetAppConfigService()->Serialize();
  EXPECT_EQ(Stored("EnableGPU"), "0");
  EXPECT_EQ(Stored("AutoRun"), "none");
  EXPECT_EQ(Stored("Unknown"), "none");

  Load();
  EXPECT_TRUE(GetAppBool("AutoRun"));
  EXPECT_EQ(GetAppInt("SignatureMaxNum"), -3);
  EXPECT_EQ(GetAppString("SelectSkin"), "深色");
  // Asking for a bool as a string gives an empty text, not a converted value.
  EXPECT_EQ(GetAppString("AutoRun"), "");
}

TEST_F(ConfigServiceTest, OnlyWhatChangedIsWritten) {
  Load();
  SetAppString("SelectSkin", "a");
  SetAppString("DataPath", "b");
  GetAppConfigService()->Serialize();
  EXPECT_EQ(Stored("SelectSkin"), "a");
  GetAppConfigService()->Serialize();  // while the first has not been answered
  SetAppString("SelectSkin", "c");     // likewise
  // The first write has already stored "b" here. A later write that repeated unchanged values
  // would put "b" over this text.
  ASSERT_TRUE(Store("DataPath", "another's"));
  EXPECT_TRUE(test::Becomes([&] { return Stored("SelectSkin"); }, "c"));
  EXPECT_EQ(Stored("DataPath"), "another's");
}

TEST_F(ConfigServiceTest, AFailedWriteIsRepeatedByTheNext) {
  Load();
  SetAppString("SelectSkin", "a");
  CloseDatabases();
  GetAppConfigService()->Serialize();
  ReopenDatabases();
  EXPECT_EQ(Stored("SelectSkin"), "none");
  // Nothing was set since the failed write, so "a" can arrive only if that value still counts as
  // unwritten.
  GetAppConfigService()->Serialize();  // waits for the answer of the first
  EXPECT_TRUE(test::Becomes([&] { return Stored("SelectSkin"); }, "a"));
}

// No reply runs any more when the client ends.
TEST_F(ConfigServiceTest, TheEndWritesWhateverIsUnderWay) {
  Load();
  const entity::AccountInfo account = StoreAccount("li@example.com");
  ConfigServiceManager::GetInstance()->SetAccountService(account.meta.id, {});
  SetAppString("SelectSkin", "a");
  GetAppConfigService()->Serialize();
  SetAppString("SelectSkin", "b");
  SetAppString("DataPath", "c");
  // The delay is far longer than the test, so "c" can be stored in time only by FlushAll.
  GetAppConfigService()->SerializeAfter(3600'000);
  GetAccountConfigService(account.meta.id)->SetString("WriteTemplate", "d");
  ConfigServiceManager::GetInstance()->FlushAll();
  EXPECT_EQ(Stored("SelectSkin"), "b");
  EXPECT_EQ(Stored("DataPath"), "c");
  const auto values = OnDb([&] {
    ConfigValueMap loaded;
    LoadAccountConfigValues(account.meta.id, &loaded);
    return loaded;
  });
  EXPECT_EQ(std::get<std::string>(values.at("WriteTemplate")), "d");
}

TEST_F(ConfigServiceTest, TheEarliestDelayCounts) {
  Load();
  SetAppString("SelectSkin", "a");
  GetAppConfigService()->SerializeAfter(3600'000);
  // The short delay stands between two long ones, so neither the first nor the last call may
  // decide alone.
  GetAppConfigService()->SerializeAfter(5);
  GetAppConfigService()->SerializeAfter(3600'000);
  EXPECT_TRUE(test::Becomes([&] { return Stored("SelectSkin"); }, "a"));
}

}  // namespace
}  // namespace config
