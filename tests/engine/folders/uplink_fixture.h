/*
 * Gives the tests one IMAP account in a client with a profile of its own, and a live Dovecot
 * server that holds its mails. Start must come first, as it makes the client and the account that
 * the other methods work with. Change queues what the user does, Pass and Replay send the queue to
 * the server, and IsReplayed waits until it is empty; RunElsewhere changes the server without the
 * client. Stored and OnServer describe both sides in the same form, so comparing two strings shows
 * whether they agree.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/listing/mail_list_service.h"
#include "engine/uplink/uplink_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {

inline constexpr const char* kUser = "anna@example.org";

// The subject also makes the Message-ID, so mails with different letters count as different
// messages, though they have the same date, text and size.
inline std::string MakeMessage(const std::string& subject) {
  return "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
         "@example.org>\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nHello\r\n";
}

// An IMAP account whose user changes mails here, and its server. Mails are named by one letter.
class UplinkFixture : public testing::Test {
 protected:
  explicit UplinkFixture(const std::string& settings = {}) : server_(settings) {
    server_.AddUser(kUser, "secret");
    // Creates Work with one mail that is read from the start, which is why the tests expect "w."
    // there.
    server_.Deliver(kUser, "Work", MakeMessage("w"), true);
  }
  // port: of what stands before the server.
  void Start(const std::string& subjects, uint16_t port = 0) {
    // Delivered before the client exists, so that the first listing brings them all. Their order
    // here gives them their uids.
    for (const char subject : subjects) server_.Deliver(kUser, "INBOX", MakeMessage({subject}));
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(port != 0 ? port : server_.imap_port(), kUser, "secret");
    List("INBOX");
    List("Work");
    AwaitTexts({"INBOX", "Work"});
  }
  // They are fetched behind a listing. When a folder is renamed meanwhile, Dovecot's locks in it go along, and whoever
  // comes next waits for minutes.
  void AwaitTexts(const std::vector<std::string>& mailboxes) {
    EXPECT_TRUE(test::RunUntil([&] {
      // An empty mailbox counts as done, because all_of is true for no elements.
      return std::ranges::all_of(mailboxes, [this](const std::string& mailbox) {
        const entity::MailMetas mails = client_->ReadStoredMails(account_, mailbox);
        return std::ranges::all_of(mails, [](const entity::MailMetaPtr& mail) { return mail->Summary != nullptr; });
      });
    }));
  }
  void Restart() {
    // Reset first: with the assignment alone the new client would open the profile while the old
    // one still uses it.
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }
  void List(const std::string& mailbox) {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, mailbox), {}, kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait())) << shared::ToText(std::get<0>(listed.Wait()));
  }

  // As the user does it. "star", "read", "delete", or the mailbox to move to.
  void Change(const std::string& mailbox, const std::string& subject, const std::string& what) {
    const entity::MailMetas mails = client_->ReadStoredMails(account_, mailbox);
    const auto mail = std::ranges::find(mails, subject, &entity::MailMeta::Subject);
    ASSERT_NE(mail, mails.end()) << subject;
    const entity::AccountKey account{account_, entity::kImap};
    const int64_t id = (*mail)->LocalId;
    const std::string& remote_id = (*mail)->RemoteId;
    SyncUplinkService service;
    if (what == "star") {
      service.QueueStar(account_, 2, {storage::MakeStarSyncInfo(account, id, remote_id, mailbox, true)});
    } else if (what == "read") {
      service.QueueRead(account_, 2, {storage::MakeReadSyncInfo(account, id, remote_id, mailbox, true)});
    } else if (what == "delete") {
      // A deletion carries the same ids and mailbox as a read change, so only the Type is
      // replaced.
      entity::SyncInfo change = storage::MakeReadSyncInfo(account, id, remote_id, mailbox, true);
      change.Type = entity::kDeleteMail;
      service.QueueDelete(account_, 2, {change});
    } else {
      service.QueueStar(account_, 2, {storage::MakeMoveSyncInfo(account, id, remote_id, mailbox, what)});
    }
    // Waits until the database has had its turn, so that the caller finds the change in the queue
    // and in the store.
    client_->OnDb([] { return true; });
  }

  void Pass() {
    // The callback carries no error, so a pass that failed looks like one that succeeded;
    // IsReplayed tells the difference.
    const auto done = client_->Expect<std::function<void()>>();
    StartSyncUplinkLoop(account_, 2, done);
    done.Wait();
  }
  void Replay() {
    for (int pass = 0; pass < 2; ++pass) Pass();  // the first may have begun, and failed, before
  }
  size_t CountQueued() const {
    storage::SyncCache::Changes changes;
    storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&changes);
    return changes.size();
  }
  testing::AssertionResult IsReplayed() {
    if (test::RunUntil([this] { return CountQueued() == 0; })) return testing::AssertionSuccess();
    storage::SyncCache::Changes left;
    storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&left);
    testing::AssertionResult failure = testing::AssertionFailure();
    for (const entity::SyncInfo& change : left) {
      failure << "left: type " << int{change.Type} << " of mail " << change.MailId << ", " << change.Mailbox << " "
              << change.RemoteId << " > " << change.MailboxDest << "; ";
    }
    return failure;
  }

  // Another client, with a connection of its own.
  void RunElsewhere(const std::vector<std::string>& commands) {
    test::Peer peer(test::ConnectToLoopback(server_.imap_port()));
    peer.ReadLine();
    peer.Write("1 LOGIN " + std::string(kUser) + " secret\r\n");
    while (!peer.ReadLine().starts_with("1 OK")) {
    }
    for (const std::string& command : commands) {
      // One tag is enough for all commands, as each answer is read up to its tagged line before
      // the next command goes out. Untagged lines are skipped, and an empty line counts as a
      // failure.
      peer.Write("2 " + command + "\r\n");
      std::string line;
      while (!(line = peer.ReadLine()).starts_with("2 ")) ASSERT_FALSE(line.empty()) << command;
      EXPECT_TRUE(line.starts_with("2 OK")) << command << ": " << line;
    }
  }

  // "a* b." : starred, read.
  static std::string Describe(const entity::MailMetas& mails) {
    // Sorted, so that the order of the mails does not matter, but with doubles kept: a mail stored
    // twice gives "a a" and fails the comparison.
    std::multiset<std::string> texts;
    for (const entity::MailMetaPtr& mail : mails) {
      texts.insert(mail->Subject + (mail->Starred ? "*" : "") + (mail->Unread ? "" : "."));
    }
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : " ") + text;
    return all;
  }
  std::string Stored(const std::string& mailbox) { return Describe(client_->ReadStoredMails(account_, mailbox)); }
  std::string OnServer(const std::string& mailbox) {
    auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(CreateReceivingSessionInfo(account_), 3);
    operation->SetFolder(mailbox);
    operation->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
    const auto fetched = client_->Expect<mail::IMAPFetchMessagesOperation::Callback>();
    operation->SetCallback(fetched);
    mail::GetIMAPOperationManager()->Add(operation);
    entity::MailMetas mails;
    for (const auto& message : std::get<1>(fetched.Wait()).messages) {
      mails.push_back(message->ToMail({account_, entity::kImap}, mailbox)->meta);
    }
    return Describe(mails);
  }

  // Destroyed in reverse order: first the client, then its server, then the folder with the
  // profile that the client uses.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
};

}  // namespace qx
