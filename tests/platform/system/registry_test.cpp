/*
 * Checks a registry of keys and values that is kept in a database file below the user's
 * configuration folder. Each test gets a folder of its own and so begins with an empty store.
 * Several tests use two `Registry` objects on the same store to play two processes. `ToText` joins
 * the values into one string, so that a comparison covers their order as well.
 */
#include "platform/system/registry.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "platform/files/files.h"
#include "platform/sql/connection.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

constexpr RegistryRoot kUser = RegistryRoot::kCurrentUser, kMachine = RegistryRoot::kLocalMachine,
                       kClasses = RegistryRoot::kClassesRoot;

class RegistryTest : public testing::Test {
 protected:
  void SetUp() override { setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1); }
  test::TemporaryFolder folder_;
};

std::string ToText(const std::vector<RegistryValue>& values) {
  std::string text;
  for (const auto& [name, type, data] : values) text += name + ":" + std::to_string(type) + ":" + data + ";";
  return text;
}

TEST_F(RegistryTest, KeepsValuesInOrderForEveryProcess) {
  Registry registry, other;
  const std::string key = "Software\\Brellin\\Quorvane";
  // A value needs an existing key: setting one does not create the key.
  EXPECT_FALSE(registry.SetValue(kUser, key, {"a", 1, "x"}));
  EXPECT_EQ(registry.CreateKey(kUser, key), Registry::kNew);
  EXPECT_EQ(other.CreateKey(kUser, "SOFTWARE\\brellin\\QUORVANE"), Registry::kExisting);
  const std::string bytes("\x01\x00\xFF\x00", 4);
  for (const RegistryValue& value : {RegistryValue{"Zulu", 1, "päth"}, {"", 1, "own"}, {"Alpha", 3, bytes}}) {
    EXPECT_TRUE(registry.SetValue(kUser, key, value));
  }
  // The name differs only in case, so type and data are replaced in place. The entry keeps its
  // first position and its spelling `Zulu`.
  EXPECT_TRUE(other.SetValue(kUser, key, {"ZULU", 4, bytes}));
  EXPECT_EQ(ToText(*registry.GetValues(kUser, key)), "Zulu:4:" + bytes + ";:1:own;Alpha:3:" + bytes + ";");
  EXPECT_EQ(registry.GetValue(kUser, key, "alpha")->data, bytes);
  EXPECT_TRUE(registry.DeleteValue(kUser, key, "zulu"));
  EXPECT_FALSE(registry.DeleteValue(kUser, key, "zulu"));
  EXPECT_FALSE(other.GetValue(kUser, key, "Zulu"));
  EXPECT_FALSE(registry.KeyExists(kMachine, key));
}

TEST_F(RegistryTest, DeletesKeysWithAllBelow) {
  Registry registry;
  EXPECT_EQ(registry.CreateKey(kUser, "A\\B\\C"), Registry::kNew);
  EXPECT_EQ(registry.CreateKey(kUser, "A\\D"), Registry::kNew);
  EXPECT_TRUE(registry.SetValue(kUser, "A\\B\\C", {"x", 1, "1"}));
  EXPECT_EQ(registry.GetSubkeys(kUser, "a"), (std::vector<std::string>{"B", "D"}));
  // False as the last argument spares a key that still has subkeys; `A\D` below has none and goes.
  EXPECT_FALSE(registry.DeleteKey(kUser, "A", false));
  EXPECT_TRUE(registry.DeleteKey(kUser, "A\\D", false));
  EXPECT_TRUE(registry.DeleteKey(kUser, "A", true));
  // Deleting a key that is already gone counts as success, unlike `DeleteValue`, which answers
  // false the second time.
  EXPECT_TRUE(registry.DeleteKey(kUser, "A", true));
  EXPECT_FALSE(registry.KeyExists(kUser, "A\\B\\C"));
  // An empty path means the root itself, which cannot be deleted.
  EXPECT_FALSE(registry.DeleteKey(kUser, "", true));
  EXPECT_EQ(registry.CreateKey(kUser, "A\\B\\C"), Registry::kNew);
  EXPECT_TRUE(registry.GetValues(kUser, "A\\B\\C")->empty());
}

TEST_F(RegistryTest, ClassesAreThoseOfBothRootsTheUsersFirst) {
  Registry registry;
  registry.CreateKey(kMachine, "Software\\Classes\\mailto\\shell");
  registry.SetValue(kMachine, "Software\\Classes\\mailto", {"", 1, "machine"});
  registry.SetValue(kMachine, "Software\\Classes\\mailto", {"only", 1, "machine"});
  EXPECT_EQ(ToText(*registry.GetValues(kClasses, "mailto")), ":1:machine;only:1:machine;");
  registry.CreateKey(kUser, "Software\\Classes\\mailto\\Shell");
  registry.SetValue(kUser, "Software\\Classes\\mailto", {"", 1, "user"});
  // The user's unnamed value hides the machine's, while `only` still shows through. Subkeys merge
  // without regard to case, so `shell` and `Shell` become one, spelled as the user's.
  EXPECT_EQ(ToText(*registry.GetValues(kClasses, "mailto")), ":1:user;only:1:machine;");
  EXPECT_EQ(registry.GetSubkeys(kClasses, "mailto"), (std::vector<std::string>{"Shell"}));
  EXPECT_TRUE(registry.DeleteKey(kClasses, "mailto", true));
  EXPECT_FALSE(registry.KeyExists(kMachine, "Software\\Classes\\mailto"));
}

TEST_F(RegistryTest, BeginsAnewAfterAnotherProcessHasDeletedIt) {
  Registry registry, other;
  EXPECT_EQ(registry.CreateKey(kUser, "A"), Registry::kNew);
  // `A` holds no values, and a store that has only such keys counts as empty.
  EXPECT_TRUE(other.DeleteIfEmpty());
  EXPECT_FALSE(registry.KeyExists(kUser, "A"));
  EXPECT_FALSE(PathExists(Registry::GetFolder()));
  EXPECT_EQ(registry.CreateKey(kUser, "A"), Registry::kNew);
  EXPECT_TRUE(registry.SetValue(kUser, "A", {"x", 1, "1"}));
  EXPECT_TRUE(other.GetValue(kUser, "A", "x"));
}

TEST_F(RegistryTest, WhatCannotBeReadIsNotEmpty) {
  Registry registry;
  registry.CreateKey(kUser, "A");
  registry.SetValue(kUser, "A", {"x", 1, "1"});
  std::optional<RegistryValue> value;
  // The result says whether reading worked, not whether something was found: key `B` does not
  // exist, and this is still true.
  EXPECT_TRUE(registry.ReadValue(kUser, "B", "x", &value));
  {
    sql::Connection damage;
    ASSERT_TRUE(damage.Open(Registry::GetFolder() + "/registry.db"));
    // The file stays a valid database, but queries on `entries` now fail.
    ASSERT_TRUE(damage.Execute("ALTER TABLE entries RENAME TO lost"));
  }
  EXPECT_FALSE(registry.GetValues(kUser, "A"));
  EXPECT_FALSE(registry.ReadValue(kUser, "A", "x", &value));
  // If a failed read passed for an empty store, the user's data would be deleted here.
  EXPECT_FALSE(registry.DeleteIfEmpty());
  EXPECT_TRUE(PathExists(Registry::GetFolder() + "/registry.db"));
}

}  // namespace
}  // namespace platform
