// A user who works while an IMAP server changes under him: at the end both have the same mails in the same places.
#include <random>

#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

const std::vector<std::string> kMailboxes = {"INBOX", "a", "b"};
constexpr int kMails = 12;

// Mails are known by the client's id, which the server does not see: it finds out whether the right one was meant.
class Server {
 public:
  struct Mail {
    int64_t id = 0;
    bool starred = false, unread = true;
  };
  struct Mailbox {
    uint32_t validity = 7;
    int64_t next_uid = 1;
    std::map<int64_t, Mail> mails;
  };

  int64_t Add(const std::string& mailbox, Mail mail) {
    Mailbox& target = mailboxes_[mailbox];
    target.mails[target.next_uid] = mail;
    return target.next_uid++;
  }
  // Old UIDs now name other mails.
  void Renumber(const std::string& mailbox, std::mt19937* random) {
    std::vector<Mail> mails;
    for (const auto& [uid, mail] : mailboxes_[mailbox].mails) mails.push_back(mail);
    std::ranges::shuffle(mails, *random);
    // Of the old mailbox the validity alone is carried over, raised by one. next_uid starts at 1
    // again, so the mails, added in shuffled order, take numbers that were used before.
    mailboxes_[mailbox] = {mailboxes_[mailbox].validity + 1};
    for (const Mail& mail : mails) Add(mailbox, mail);
  }
  Mailbox& Get(const std::string& mailbox) { return mailboxes_[mailbox]; }

 private:
  std::map<std::string, Mailbox> mailboxes_;
};

// Drives a client and a Server step by step. User changes go into the cache, which hands out
// batches to replay; a replayed move gives a new UID, which either goes back to the storage or
// gets lost, and then a listing has to find the mail again. The storage is used on the database
// thread through OnDb, while the cache is called from the test's own thread.
class SyncSimulation : public AccountFixture {
 protected:
  // Asked for anew at each use, because Restart closes and opens the storage in between.
  AccountStorage* Storage() { return GetAccountStorage(account_.id); }
  template <class Work>
  auto OnDb(Work work) {
    // The work runs on the database thread while this one turns its loop until the answer is in,
    // so the work may refer to the caller's locals. It has to return a value, even a meaningless
    // one, because the filled optional is the sign that it has finished.
    std::optional<std::invoke_result_t<Work&>> result;
    shared::PostTaskForResult(shared::QX_DB, work, [&](auto answer) { result = std::move(answer); });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }));
    return *result;
  }

  void SetUp() override {
    AccountFixture::SetUp();
    ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
    OnDb([this] {
      account_ = AddAccount(entity::kImap)->account();
      for (const std::string& id : kMailboxes) {
        Storage()->mailbox_provider()->InsertMailbox({.Id = id,
                                                      .Type = id == "INBOX" ? entity::kInbox : entity::kUserFolder,
                                                      .SyncState = entity::kOnServer,
                                                      .UidValid = 7});
      }
      std::vector<std::shared_ptr<entity::MailMeta>> mails;
      // The server's ids and the LocalIds have to agree: the mails are inserted in this order, and
      // later code takes 1 to 12 for both. Mail 1 goes to a, 2 to b, 3 to INBOX, and so on, four
      // to a folder.
      for (int i = 1; i <= kMails; ++i) {
        const std::string& mailbox = kMailboxes[static_cast<size_t>(i) % kMailboxes.size()];
        entity::MailMeta& mail = *mails.emplace_back(std::make_shared<entity::MailMeta>());
        mail.Mailbox = mailbox;
        mail.MessageId = "m" + std::to_string(i);
        mail.Unread = true;
        mail.RemoteId = std::to_string(server_.Add(mailbox, {i}));
      }
      return Storage()->mailmeta_provider()->InsertMailMetas(mails);
    });
    cache_ = SyncCacheManager::GetInstance()->GetOrCreateCache(account_.id);
  }
  void TearDown() override {
    // Closed on the database thread, and before Stop, since OnDb needs that thread for its answer.
    OnDb([] {
      MainStorage::GetInstance()->Close();
      return true;
    });
    shared::ThreadManager::GetInstance()->Stop();
    AccountFixture::TearDown();
  }

  size_t Random(size_t count) { return random_() % count; }
  entity::MailMetaPtr GetMail(int64_t id) {
    return OnDb([&] {
      entity::MailMetaPtr meta;
      Storage()->mailmeta_provider()->GetMailMeta(id, &meta);
      return meta;
    });
  }

  // Does what a user might: of ten draws three give a star change, three a read one, three a move
  // and one a deletion. Nothing is queued when the mail is gone or the move would lead to its own
  // folder.
  void ChangeSomething() {
    const int64_t id = 1 + static_cast<int64_t>(Random(kMails));
    entity::MailMetaPtr mail = GetMail(id);
    if (!mail) return;
    // What a window shows may have an older id.
    if (const entity::MailMetaPtr shown = shown_[id]; shown && shown->Mailbox == mail->Mailbox && Random(2))
      mail = shown;
    shown_[id] = mail;
    const size_t what = Random(10);
    if (what < 3) {
      cache_->AddAll({MakeStarSyncInfo(account_, id, mail->RemoteId, mail->Mailbox, Random(2))});
    } else if (what < 6) {
      cache_->AddAll({MakeReadSyncInfo(account_, id, mail->RemoteId, mail->Mailbox, Random(2))});
    } else if (what < 9) {
      const std::string& target = kMailboxes[Random(kMailboxes.size())];
      if (target == mail->Mailbox) return;
      cache_->AddAll({MakeMoveSyncInfo(account_, id, mail->RemoteId, mail->Mailbox, target)});
    } else {
      entity::SyncInfo change = MakeReadSyncInfo(account_, id, mail->RemoteId, mail->Mailbox, false);
      change.Type = entity::kDeleteMail;
      cache_->AddAll({change});
    }
  }

  // A body is fetched while its mail waits for a move.
  void FetchSomething() {
    const int64_t id = 1 + static_cast<int64_t>(Random(kMails));
    ServerPlace place;
    if (!OnDb([&] { return GetServerPlace(Storage(), id, &place); })) return;
    Server::Mailbox& mailbox = server_.Get(place.mailbox);
    // Under another validity the client can tell that its UID is out of date. Under the same one
    // the UID must lead to this very mail.
    if (mailbox.validity != place.uid_validity) return;
    const auto found = mailbox.mails.find(std::stoll(place.remote_id));
    ASSERT_TRUE(found != mailbox.mails.end() && found->second.id == id) << "mail " << id << " in " << place.mailbox;
  }

  void Replay(const entity::SyncInfo& change, std::vector<ServerPlace>* moved) {
    Server::Mailbox& mailbox = server_.Get(change.Mailbox);
    const auto found = mailbox.mails.find(std::stoll(change.RemoteId));
    if (found == mailbox.mails.end()) return;  // replayed before a restart
    ASSERT_EQ(found->second.id, change.MailId) << "the wrong mail, change " << int(change.Type);
    // Copied, since the entry is erased before the mail is added to its new folder, where it gets
    // the next UID.
    const Server::Mail mail = found->second;
    if (change.Type == entity::kStarMail || change.Type == entity::kUnstarMail)
      found->second.starred = change.Type == entity::kStarMail;
    if (change.Type == entity::kReadMail || change.Type == entity::kUnreadMail)
      found->second.unread = change.Type == entity::kUnreadMail;
    if (change.Type != entity::kDeleteMail && change.Type != entity::kMoveMail) return;
    mailbox.mails.erase(found);
    if (change.Type == entity::kDeleteMail) return;
    const int64_t uid = server_.Add(change.MailboxDest, mail);
    moved->push_back({mail.id, change.MailboxDest, std::to_string(uid), server_.Get(change.MailboxDest).validity});
  }

  void ReplayBatch() {
    // The values first: a batch that was taken later has no older ids.
    const auto validities = OnDb([this] {
      std::map<std::string, uint32_t> values;
      for (const std::string& id : kMailboxes) Storage()->mailbox_provider()->GetUidValidity(id, &values[id]);
      return values;
    });
    SyncCache::Changes batch;
    cache_->GetBatch(&batch, 3);
    if (batch.empty()) return;
    const std::string& mailbox = batch[0].Mailbox;
    const uint32_t validity = validities.at(mailbox);
    // UIDs of another validity may name other mails, so the batch is given back without being
    // replayed; a stored 0 is not held against it. One batch in five fails for no reason at all.
    // Listing the folder right away is left to chance, so the batch may also come back unchanged.
    if ((validity != 0 && validity != server_.Get(mailbox).validity) || Random(5) == 0) {
      cache_->Remove(false);
      if (Random(2)) List(mailbox);
      return;
    }
    // One batch of moves in six is refused, and the server's mails stay where they are. The user
    // may change something before the client puts its own mails back, which happens while the
    // batch is still out: Remove comes after it.
    if (batch[0].Type == entity::kMoveMail && Random(6) == 0) {
      if (Random(2)) ChangeSomething();
      EXPECT_TRUE(OnDb([&] { return RestoreRefusedMoves(Storage(), batch); }));
      cache_->Remove(true);
      return;
    }
    std::vector<ServerPlace> moved;
    for (const entity::SyncInfo& change : batch) Replay(change, &moved);
    if (Random(3) == 0) ChangeSomething();
    // One answer in three is lost: the server has moved the mails, the client does not learn their
    // new UIDs, and the changes are removed all the same. A later List has to bind these mails.
    if (!moved.empty() && Random(3) != 0) {
      EXPECT_TRUE(OnDb([&] { return SetMovedRemoteIds(Storage(), moved); }));
    }
    cache_->Remove(true);
  }

  void List(const std::string& id) {
    const uint32_t validity = server_.Get(id).validity;
    OnDb([&] {
      uint32_t known = 0;
      Storage()->mailbox_provider()->GetUidValidity(id, &known);
      return known != validity && ForgetRemoteIds(Storage(), id, validity);
    });
    std::vector<ServerCopy> copies;
    std::vector<int64_t> mails;
    for (const auto& [uid, mail] : server_.Get(id).mails) {
      // copies and mails run in parallel, so copies[i] must come back bound to mails[i]. The
      // client is given the text m3 for mail 3, as SetUp stored it, and not the id itself.
      copies.push_back({std::to_string(uid), "m" + std::to_string(mail.id)});
      mails.push_back(mail.id);
    }
    std::vector<ServerPlace> given;
    EXPECT_TRUE(OnDb([&] { return BindServerCopies(Storage(), id, &copies, &given); }));
    for (size_t i = 0; i < copies.size(); ++i) {
      EXPECT_TRUE(copies[i].skip || copies[i].mail_id == mails[i]) << "mail " << mails[i] << " in " << id;
    }
    // These the client would take for deleted on the server.
    const auto missing = OnDb([&] {
      // There are two ways to be missing: having no UID, or having one that the server's folder
      // does not hold. server_ can be read on this thread because the test's own waits in OnDb.
      std::vector<int64_t> unbound;
      std::vector<UidEntry> uids;
      GetUnboundMails(Storage(), id, &unbound);
      Storage()->mailmeta_provider()->GetUidMap(id, true, &uids);
      for (const UidEntry& entry : uids) {
        if (!server_.Get(id).mails.contains(entry.uid)) unbound.push_back(entry.mail_id);
      }
      return unbound;
    });
    EXPECT_EQ(missing, std::vector<int64_t>()) << "in " << id;
    // Comes after the binding, which may have found the id that a waiting change lacks; dropped
    // earlier, such a change would be lost.
    cache_->DropLost(id);
  }

  void Restart() {
    // The old cache goes before the storage is closed, and the new one is fetched after LoadAll
    // has run. The server, shown_ and random_ go on as they were, so the user may still act on
    // what was shown before.
    SyncCacheManager::GetInstance()->RemoveCache(account_.id);
    OnDb([&] {
      MainStorage::GetInstance()->Close();
      if (!MainStorage::GetInstance()->Initialize()) return false;
      SyncCacheManager::GetInstance()->LoadAll();
      return true;
    });
    cache_ = SyncCacheManager::GetInstance()->GetOrCreateCache(account_.id);
  }

  // The UI thread knows each row as it is, and nothing else.
  void ExpectSameQueue() {
    const auto describe = [](SyncCache::Changes changes) {
      std::ranges::sort(changes, {}, &entity::SyncInfo::LocalId);
      std::string text;
      for (const entity::SyncInfo& each : changes) {
        text += std::to_string(each.LocalId) + ": " + std::to_string(each.Type) + " " + std::to_string(each.MailId) +
                " " + each.RemoteId + " " + each.Mailbox + ">" + each.MailboxDest + "\n";
      }
      return text;
    };
    const SyncCache::Changes rows = OnDb([this] {
      SyncCache::Changes stored;
      EXPECT_TRUE(Storage()->sync_provider()->ReadAll(&stored));
      return stored;
    });
    SyncCache::Changes known;
    cache_->GetAll(&known);
    EXPECT_EQ(describe(known), describe(rows));
  }

  void ExpectSameAsServer() {
    std::map<int64_t, std::string> on_server;
    const auto describe = [](const std::string& mailbox, const std::string& uid, bool starred, bool unread) {
      return mailbox + " " + uid + (starred ? " starred" : "") + (unread ? " unread" : "");
    };
    for (const std::string& id : kMailboxes) {
      for (const auto& [uid, mail] : server_.Get(id).mails) {
        on_server[mail.id] = describe(id, std::to_string(uid), mail.starred, mail.unread);
      }
    }
    // A deleted mail gives an empty text on both sides: GetMail returns null, and on_server[id]
    // makes an empty entry.
    for (int64_t id = 1; id <= kMails; ++id) {
      const entity::MailMetaPtr mail = GetMail(id);
      EXPECT_EQ(mail ? describe(mail->Mailbox, mail->RemoteId, mail->Starred, mail->Unread) : "", on_server[id])
          << "mail " << id;
    }
  }

  void Run(unsigned seed, int steps) {
    random_.seed(seed);
    for (int i = 0; i < steps && !HasFailure(); ++i) {
      FetchSomething();
      // Of twenty draws ten are user changes, six are batches, two are listings, one is a
      // renumbering and one a restart.
      const size_t what = Random(20);
      if (what < 10)
        ChangeSomething();
      else if (what < 16)
        ReplayBatch();
      else if (what < 18)
        List(kMailboxes[Random(kMailboxes.size())]);
      else if (what < 19)
        server_.Renumber(kMailboxes[Random(kMailboxes.size())], &random_);
      else
        Restart();
      ExpectSameQueue();
    }
    SyncCache::Changes left;
    // Now the queue is worked off. ReplayBatch may give a batch back or add a change itself, so
    // this takes many rounds, with 200 as the limit. The listings in between can give an id to
    // changes that wait for one, which GetBatch would go on passing over.
    for (int i = 0; i < 200 && !HasFailure(); ++i) {
      OnDb([] { return true; });
      cache_->GetAll(&left);
      if (left.empty()) break;
      ReplayBatch();
      if (i % 5 == 0) List(kMailboxes[Random(kMailboxes.size())]);
    }
    EXPECT_TRUE(left.empty());
    // A move whose answer was lost may have left a mail without its new UID, and the comparison
    // includes UIDs.
    for (const std::string& id : kMailboxes) List(id);
    if (!HasFailure()) ExpectSameAsServer();
  }

  entity::AccountKey account_;
  Server server_;
  std::shared_ptr<SyncCache> cache_;
  std::map<int64_t, entity::MailMetaPtr> shown_;
  std::mt19937 random_;
};

class SyncSimulationTest : public SyncSimulation, public testing::WithParamInterface<unsigned> {};

TEST_P(SyncSimulationTest, BothSidesAgreeInTheEnd) {
  Run(GetParam(), 120);
}

TEST_F(SyncSimulation, TheUiThreadLearnsWhatIsCommitted) {
  const auto add = [this](int64_t mail) {
    entity::SyncInfo change = MakeStarSyncInfo(account_, mail, std::to_string(mail), "a", true);
    return Storage()->sync_provider()->AddSyncInfo(&change);
  };
  int changes = 0;
  cache_->SetChangeCallback([&] { ++changes; });
  // Rolled back as a whole: the cache learns of neither change, and the callback is not called.
  EXPECT_FALSE(OnDb([&] { return Storage()->ExecuteInTransaction([&] { return add(1) && add(2) && false; }); }));
  ExpectSameQueue();
  EXPECT_EQ(changes, 0);
  EXPECT_TRUE(OnDb([&] {
    // The inner transaction takes back 4 alone. 3 and 5 are committed with the outer one, and a
    // single call announces both.
    return Storage()->ExecuteInTransaction(
        [&] { return add(3) && !Storage()->ExecuteInTransaction([&] { return add(4) && false; }) && add(5); });
  }));
  ExpectSameQueue();
  EXPECT_EQ(changes, 1);
  EXPECT_TRUE(cache_->Contains(entity::kStarMail, 5) && !cache_->Contains(entity::kStarMail, 4));

  // The account goes. What it still does is not taken for that of the next one with its number.
  SyncCacheManager::GetInstance()->RemoveCache(account_.id);
  // The row is written although the account's cache has been removed, and the cache made
  // afterwards starts empty.
  EXPECT_TRUE(OnDb([&] { return add(6); }));
  SyncCache::Changes known;
  SyncCacheManager::GetInstance()->GetOrCreateCache(account_.id)->GetAll(&known);
  EXPECT_TRUE(known.empty());
}

// The end of the range is not included: seeds 1 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, SyncSimulationTest, testing::Range(1u, 6u));

}  // namespace
}  // namespace storage
