/*
 * Runs a table of account kind, folder type and sync state through IsListableRemoteMailbox and
 * checks the verdict on each row.
 */
#include "model/lookup/listable_mailbox.h"

#include <gtest/gtest.h>

namespace qx {
namespace {

TEST(ListableMailboxTest, OnlyFoldersThatTheServerHas) {
  // One type can go either way: -5 is listable for kind 1 but not for 2 or 4, and with kind 2 type
  // 20 passes in state 3 but not in 4 or 6.
  constexpr struct {
    int kind, type, state;
    bool listable;
  } kCases[] = {
      {2, 1, 0, true},   {2, 20, 3, true},  {1, -5, 0, true}, {2, -5, 0, false},  {4, -5, 0, false},  {3, 1, 3, false},
      {2, 20, 4, false}, {2, 20, 6, false}, {2, 0, 3, false}, {2, -10, 0, false}, {1, -20, 0, false}, {1, 20, 5, true},
  };
  for (const auto& [kind, type, state, listable] : kCases) {
    entity::Mailbox mailbox;
    mailbox.account_kind = static_cast<entity::AccountKind>(kind);
    mailbox.Type = entity::MailboxType{type};
    mailbox.SyncState = static_cast<entity::MailboxState>(state);
    EXPECT_EQ(IsListableRemoteMailbox(mailbox), listable) << kind << " " << type << " " << state;
  }
}

}  // namespace
}  // namespace qx
