/*
 * Runs MailContentProvider on real database files: a main one and a second, attached as "content",
 * that holds the table. The tests cover a table that lacks a column, the compression of long
 * bodies, and a batch that fails halfway. Compression must stay invisible to callers, so the rows
 * are read directly as well as through the provider. Initialize has to come before the first
 * insert, as it makes the table or completes it.
 */
#include "storage/mail/mail_content_provider.h"

#include <gtest/gtest.h>

#include "storage/base/connection.h"
#include "storage/base/statement_values.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class MailContentProviderTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(connection_.Open(folder_ / "mail.db") && connection_.Attach(folder_ / "content.db", "content") &&
                connection_.RegisterInSetFunction());
  }
  static entity::MailContentPtr MakeContent(entity::AccountKind kind, int64_t mail_id,
                                            std::optional<std::string> body) {
    entity::MailContentPtr content = entity::CreateMailContentForAccountType(kind);
    content->MailId = mail_id;
    if (body) content->OrigBody = std::make_shared<std::string>(*body);
    return content;
  }

  // Declared before the connection and so destroyed after it, when the files in it are closed.
  const test::TemporaryFolder folder_;
  Connection2 connection_;
};

TEST_F(MailContentProviderTest, ATableOfAnEarlierVersionLearnsWhichTextsAreSeen) {
  MailContentProvider provider({1, entity::kImap}, &connection_);
  ASSERT_TRUE(provider.Initialize() && provider.Insert({MakeContent(entity::kImap, 5, "old")}));
  // Without the column the table is as it was before Form existed. The second Initialize must add
  // it and keep the row that is there.
  ASSERT_TRUE(connection_.Execute("ALTER TABLE content.MailContent DROP COLUMN Form") && provider.Initialize());
  const entity::MailContentPtr content = MakeContent(entity::kImap, 5, "new");
  content->Form = entity::kOtherForm;
  ASSERT_TRUE(provider.Insert({content}));
  std::vector<entity::MailContentPtr> read;
  ASSERT_TRUE(provider.QueryByMailId(5, false, &read));
  ASSERT_EQ(read.size(), 2u);
  EXPECT_EQ(read[0]->Form, entity::kFormNotKnown);
  EXPECT_EQ(read[1]->Form, entity::kOtherForm);
}

TEST_F(MailContentProviderTest, LongBodiesAreStoredCompressed) {
  for (const entity::AccountKind kind : {entity::kWebmail, entity::kImap, entity::kActiveSync}) {
    MailContentProvider provider({1, kind}, &connection_);
    // All three kinds use the same table name on one connection, so each has to begin with a table
    // of its own.
    ASSERT_TRUE(connection_.Execute("DROP TABLE IF EXISTS content.MailContent") && provider.Initialize());
    // Just below the limit: 127 bytes are stored as they are, 128 are compressed. The zero bytes
    // show that a body is not cut at the first of them.
    const std::string text(127, '\0');
    const std::vector<entity::MailContentPtr> contents = {MakeContent(kind, 5, text), MakeContent(kind, 5, text + "x"),
                                                          MakeContent(kind, 5, std::nullopt)};
    ASSERT_TRUE(provider.Insert(contents));
    std::vector<std::string> rows;
    // Read past the provider, which would hide the compression. A body that is missing must be
    // stored as null and not as an empty text.
    ReadRows(connection_.Prepare("SELECT CompressType||typeof(OrigBody) FROM MailContent ORDER BY LocalId").get(),
             [&](const Statement& row) { rows.emplace_back(row.GetText(0)); });
    EXPECT_EQ(rows, (std::vector<std::string>{"0text", "1text", "0null"}));
    EXPECT_EQ(*contents[1]->OrigBody, text + "x");  // the record is as it was
    EXPECT_EQ(contents[1]->CompressType, 0);

    *contents[0]->OrigBody = std::string(1000, 'y');
    // The first body grows from 127 to 1000 bytes, so an update has to cope with the limit too.
    // The third has no body and must still have none afterwards.
    EXPECT_TRUE(provider.UpdateBodies({contents[0], contents[2]}));
    std::vector<entity::MailContentPtr> read;
    ASSERT_TRUE(provider.QueryByMailId(5, false, &read));
    ASSERT_EQ(read.size(), 3u);
    EXPECT_EQ(*read[0]->OrigBody, std::string(1000, 'y'));
    EXPECT_EQ(*read[1]->OrigBody, text + "x");
    EXPECT_EQ(read[1]->CompressType, 0);
    EXPECT_EQ(read[2]->OrigBody, nullptr);
    // The record read must be of the class that belongs to the provider's account kind, not just
    // of the common base.
    EXPECT_EQ(typeid(*read[0]), typeid(*contents[0]));
    std::set<int64_t> mails = {4, 5, 6};
    // Takes out of the set the mails that have content: 5 has three rows, 4 and 6 have none and
    // stay.
    EXPECT_TRUE(provider.KeepMailsWithoutContent(&mails));
    EXPECT_EQ(mails, (std::set<int64_t>{4, 6}));
    // The listed id is the one to keep, so one of the mail's three rows is left. The query
    // replaces what was in the vector.
    EXPECT_TRUE(provider.DeleteOthers(5, {read[1]->LocalId}) && provider.QueryByMailId(5, false, &read));
    EXPECT_EQ(read.size(), 1u);
  }
}

TEST_F(MailContentProviderTest, AFailureLeavesNoRowsAndNoIds) {
  MailContentProvider provider({1, entity::kImap}, &connection_);
  // The trigger refuses the second mail only, so the first row is already written when the batch
  // fails and has to be undone.
  ASSERT_TRUE(provider.Initialize() && connection_.Execute("CREATE TRIGGER content.Fail BEFORE INSERT ON MailContent "
                                                           "WHEN new.MailId=2 BEGIN SELECT RAISE(ABORT,'no'); END"));
  const std::vector<entity::MailContentPtr> contents = {MakeContent(entity::kImap, 1, std::string(500, 'x')),
                                                        MakeContent(entity::kImap, 2, std::string(500, 'x'))};
  EXPECT_FALSE(provider.Insert(contents));
  for (const entity::MailContentPtr& content : contents) {
    // An id left here would make the record look stored. The bodies must be readable text again,
    // too, although they are long enough to be compressed for writing.
    EXPECT_EQ(content->LocalId, 0);
    EXPECT_EQ(*content->OrigBody, std::string(500, 'x'));
  }
  std::vector<entity::MailContentPtr> read;
  EXPECT_TRUE(provider.QueryByMailId(1, false, &read));
  EXPECT_TRUE(read.empty());
}

}  // namespace
}  // namespace storage
