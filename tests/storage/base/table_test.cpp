/*
 * Checks the layer that turns column names into SQL and C++ values into bound parameters and back,
 * as well as the key-value table built on it. Pets is a plain table with an integer key, Settings
 * a KVProvider, and both work on the one connection that SetUp opens. The tests go from the SQL
 * texts to rows, to the function QXInSet and to transactions.
 */
#include "storage/base/table.h"

#include <gtest/gtest.h>

#include "storage/base/connection.h"
#include "storage/base/kv_provider.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class Pets final : public SchemaTable {
 public:
  // "ID" is the key column that WhereKey, PrepareSelectByKey and DeleteByKey use.
  explicit Pets(Connection2* connection) : SchemaTable(connection, "Pets", "ID") {}
  bool CreateTable() override {
    return connection()->Execute("CREATE TABLE IF NOT EXISTS Pets(ID INTEGER PRIMARY KEY, Name TEXT, Age INTEGER)");
  }
};

class Settings final : public KVProvider {
 public:
  using KVProvider::KVProvider;
  // Until this has run, Get, Set and Remove return false.
  bool Initialize() override { return OpenTable("Settings"); }
};

class TableTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(connection_.Open(folder_ / "test.db"));
    ASSERT_TRUE(pets_.CreateTable());
  }

  test::TemporaryFolder folder_;
  Connection2 connection_;
  Pets pets_{&connection_};
};

TEST_F(TableTest, Texts) {
  // Empty column names are skipped. An empty list stands for the whole row: Pets names its columns
  // nowhere but in its CREATE TABLE, so the three placeholders below come from the table in the
  // database.
  EXPECT_EQ(pets_.BuildInsert({"ID", "", "Name"}, InsertMode::kReplace),
            "INSERT OR REPLACE INTO Pets(ID,Name) VALUES(?,?)");
  EXPECT_EQ(pets_.BuildInsert({}), "INSERT INTO Pets VALUES(?,?,?)");
  EXPECT_EQ(pets_.BuildSelect({}), "SELECT * FROM Pets");
  EXPECT_EQ(pets_.BuildSelect({"Name"}, pets_.WhereKey()), "SELECT Name FROM Pets WHERE ID=?");
  EXPECT_EQ(pets_.BuildUpdate({"Name", "Age"}, "WHERE ID=?"), "UPDATE Pets SET Name=?,Age=? WHERE ID=?");
  EXPECT_EQ(pets_.BuildUpdate({}), "UPDATE Pets SET ID=?,Name=?,Age=?");
  EXPECT_EQ(pets_.BuildDelete(), "DELETE FROM Pets");
  EXPECT_EQ(pets_.IndexName({"Name", "Age"}), "PetsIndexOfNameANDAge");
  // An index whose names are all empty has no columns and is refused.
  EXPECT_FALSE(pets_.CreateIndex({""}));
  EXPECT_TRUE(pets_.CreateIndex({"Name", "Age"}, true, "WHERE Age>0"));
  EXPECT_TRUE(pets_.DropIndex({"Name", "Age"}));
  // Table names match without regard to case, as in SQLite, and an index does not count as a
  // table.
  EXPECT_TRUE(connection_.DoesTableExist("pETS"));
  EXPECT_FALSE(connection_.DoesTableExist("PetsIndexOfNameANDAge"));
}

TEST_F(TableTest, RowsGoInAndComeOut) {
  const StatementPtr insert = pets_.PrepareInsert({});
  // A null for the INTEGER PRIMARY KEY lets SQLite choose the ID; the empty optional is stored as
  // NULL, which the query for Age IS NULL finds below.
  ASSERT_TRUE(RunWith(insert.get(), nullptr, "Mia", std::optional<int>()));
  // A statement that has run must be reset before it takes new values.
  insert->Reset();
  // The ID needs more than 32 bits, and the text has a zero byte inside, so a length taken from a
  // C string would cut it to "a".
  ASSERT_TRUE(RunWith(insert.get(), int64_t{5000000000}, std::string("a\0b", 3), 7));

  StatementPtr select = pets_.PrepareSelectByKey({});
  ASSERT_TRUE(BindValues(select.get(), 0, 5000000000) && select->Step());
  int64_t id = 0;
  std::string name;
  uint8_t age = 0;
  ASSERT_TRUE(ReadColumns(*select, 0, &id, &name, &age));
  EXPECT_EQ(id, 5000000000);
  EXPECT_EQ(name, std::string("a\0b", 3));
  EXPECT_EQ(age, 7);
  // Three values from column 1 on would need column 3, but the row ends at column 2.
  EXPECT_FALSE(ReadColumns(*select, 1, &id, &name, &age));

  EXPECT_TRUE(pets_.DeleteByKey(5000000000));
  select = pets_.PrepareSelect({"Name"}, "WHERE Age IS NULL");
  ASSERT_TRUE(ReadFirstValue(select.get(), &name));
  EXPECT_EQ(name, "Mia");
  // The second call goes on to the next row instead of starting again, and there is none.
  EXPECT_FALSE(ReadFirstValue(select.get(), &name));
}

TEST_F(TableTest, QXInSetTakesOnlyASetOfOurs) {
  ASSERT_TRUE(connection_.RegisterInSetFunction());
  ASSERT_TRUE(connection_.Execute("INSERT INTO Pets VALUES(1,'a',1),(2,'b',1),(3,'c',1)"));
  // Binds the set as the second argument of QXInSet and counts the matching rows; of {1, 3, 9} two
  // are in the table.
  const auto count = [&](const std::set<int64_t>& ids) {
    const StatementPtr statement = pets_.PrepareSelect({"COUNT(*)"}, "WHERE QXInSet(ID,?)");
    int result = -1;
    EXPECT_TRUE(BindIdSet(statement.get(), 0, ids) && ReadFirstValue(statement.get(), &result));
    return result;
  };
  EXPECT_EQ(count({1, 3, 9}), 2);
  EXPECT_EQ(count({}), 0);
  int result = -1;  // an address that somebody guessed is no set
  ASSERT_TRUE(ReadFirstValue(connection_.Prepare("SELECT QXInSet(1,4096)").get(), &result));
  EXPECT_EQ(result, 0);
}

TEST_F(TableTest, Settings) {
  Settings settings(&connection_);
  std::string text = "as it was";
  // Each call returns false, so the || goes on and tries all three.
  EXPECT_FALSE(settings.Get("a", &text) || settings.Set("a", 1) || settings.Remove("a"));  // not open yet
  ASSERT_TRUE(settings.Initialize());
  // An absent key leaves the caller's value alone, so a default can be put there beforehand.
  EXPECT_FALSE(settings.Get("a", &text));
  EXPECT_EQ(text, "as it was");

  ASSERT_TRUE(settings.Set("a", int64_t{-5000000000}) && settings.Set("b", std::string("x\0y", 3)));
  int64_t number = 0;
  EXPECT_TRUE(settings.Get("a", &number) && settings.Get("b", &text));
  EXPECT_EQ(number, -5000000000);
  EXPECT_EQ(text, std::string("x\0y", 3));

  // Both changes are made before the function returns false; afterwards "a" has its old number and
  // "b" exists again.
  EXPECT_FALSE(settings.RunInTransaction([&] { return settings.Set("a", 1) && settings.Remove("b") && false; }));
  EXPECT_TRUE(settings.Get("a", &number) && settings.Get("b", &text));
  EXPECT_EQ(number, -5000000000);
  EXPECT_TRUE(settings.Remove("a"));
  EXPECT_FALSE(settings.Get("a", &number));
}

}  // namespace
}  // namespace storage
