/*
 * Empties whole folders while moves out of them and into them are still waiting for the server.
 * Mails that the user took out before must survive, while those that are in the folder go, even if
 * the client never listed them. Changes are made with the server down and then meet
 * EmptyMailBoxFlow once it is back, or the flow itself runs offline and leaves the work to a later
 * Replay.
 */
#include "engine/folders/empty_mailbox_flow.h"

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

class EmptyMailBoxFlowTest : public UplinkFixture {
 protected:
  shared::ErrorPtr Empty(const std::string& mailbox) {
    const auto emptied = client_->Expect<DoneCallback>();
    // The only pointer here dies with the statement, so the flow has to keep itself alive until it
    // has answered.
    std::make_shared<EmptyMailBoxFlow>(cache::GetMailboxById(account_, mailbox), 2)->Start(emptied);
    return std::get<0>(emptied.Wait());
  }
};

TEST_F(EmptyMailBoxFlowTest, WhatTheUserTookOutStays) {
  Start("abc");
  server_.Deliver(kUser, "Work", MakeMessage("x"));  // never listed here
  server_.Kill();
  Change("Work", "w", "INBOX");
  Change("INBOX", "a", "Work");
  Change("Work", "a", "INBOX");  // back, before the server knows that it was there
  Change("INBOX", "b", "Work");
  // After the changes Work holds b here, and the flow has to clear it from this cache as well.
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "Work"));
  server_.Start();
  EXPECT_FALSE(Empty("Work"));
  EXPECT_TRUE(cache::GetMailListCache(account_)->GetAllMails().empty());
  EXPECT_TRUE(IsReplayed());
  for (const char* const mailbox : {"INBOX", "Work"}) List(mailbox);
  // a and w were taken out and stay; b was put in and goes, together with x.
  EXPECT_EQ(OnServer("INBOX"), "a c w.");
  EXPECT_EQ(Stored("INBOX"), "a c w.");
  EXPECT_EQ(OnServer("Work"), "");
  EXPECT_EQ(Stored("Work"), "");
}

// To a server "3:*" is also the last message when its UID is 2.
TEST_F(EmptyMailBoxFlowTest, TheNewestMailStaysWhenItWasTakenOut) {
  Start("ab");
  server_.Kill();
  Change("INBOX", "b", "Work");
  Replay();
  server_.Start();
  // b has UID 2 and is still in the INBOX on the server. A deletion of "3:*" would be read as 2:3
  // and take b along before its move.
  EXPECT_FALSE(Empty("INBOX"));
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "");
  EXPECT_EQ(OnServer("Work"), "b w.");
}

TEST_F(EmptyMailBoxFlowTest, OfflineTheServerLearnsItLater) {
  Start("abc");
  server_.Kill();
  // The caller gets the error, yet the folder is empty here at once and the deletion stays queued.
  EXPECT_TRUE(Empty("INBOX"));
  EXPECT_EQ(Stored("INBOX"), "");
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "");
}

}  // namespace
}  // namespace qx
