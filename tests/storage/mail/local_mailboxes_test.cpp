/*
 * Pins down which mailboxes an account of each kind begins with, and which mailbox type a folder
 * of the server gets. Show turns the default mailboxes into one line of ids and types, so that a
 * single comparison covers their number, order and types.
 */
#include "storage/mail/local_mailboxes.h"

#include <gtest/gtest.h>

namespace storage {
namespace {

std::string Show(entity::AccountKind kind) {
  std::string text;
  for (const entity::Mailbox& mailbox : MakeDefaultMailboxes({.id = 7, .kind = kind})) {
    EXPECT_EQ(mailbox.account_id, 7);
    EXPECT_EQ(mailbox.account_kind, kind);
    // Reminders are on exactly where the type is 1, so an Active Sync account begins without such
    // a mailbox.
    EXPECT_EQ(mailbox.IsRemindOn(), mailbox.Type == 1);
    // Ids are cut to six characters, so only the beginning of a longer one is compared.
    text += mailbox.Id.substr(0, 6) + ":" + std::to_string(mailbox.Type) + " ";
  }
  return text;
}

TEST(LocalMailboxesTest, EachKindBeginsWithItsOwn) {
  EXPECT_EQ(Show(entity::kWebmail), "1:1 2:2 3:3 4:4 5:5 7:7 18:18 -10:-10 -20:-20 -21:-21 -22:-22 ");
  EXPECT_EQ(Show(entity::kImap), "INBOX:1 Out-66:-10 LocalD:-20 LocalT:-21 LocalR:-22 ");
  EXPECT_EQ(Show(entity::kPop), "1:1 2:2 3:3 4:4 5:5 -10:-10 -20:-20 -21:-21 -22:-22 ");
  EXPECT_EQ(Show(entity::kActiveSync), "Out-66:-10 LocalD:-20 LocalT:-21 LocalR:-22 ");
  // A user's IMAP folder may have a number for its name.
  EXPECT_FALSE(IsOutboxMailbox({.id = 1, .kind = entity::kImap}, "-10"));
  EXPECT_TRUE(IsOutboxMailbox({.id = 1, .kind = entity::kPop}, "-10"));
}

TEST(LocalMailboxesTest, TypesOfServerFolders) {
  EXPECT_EQ(MailboxKindFromActiveSyncType(4), 4);
  EXPECT_EQ(MailboxKindFromActiveSyncType(5), 3);
  EXPECT_EQ(MailboxKindFromActiveSyncType(18), 0);
  EXPECT_EQ(MailboxKindFromActiveSyncType(19), 20);
  EXPECT_EQ(MailboxTypeOfWebmailFolder("18"), 18);
  // What is not a known folder becomes 20: a number without a meaning here, a negative one
  // although -22 is a local type, no text, a letter behind the digit, and a number beyond 32 bits.
  for (const char* folder : {"8", "-22", "", "1a", "99999999999999"}) EXPECT_EQ(MailboxTypeOfWebmailFolder(folder), 20);
}

}  // namespace
}  // namespace storage
