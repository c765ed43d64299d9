/*
 * Checks how changes made by the user wait for the server. The first tests run a SyncCache alone,
 * in memory: a batch is taken, stays out until Remove says what became of it, and then makes room
 * for the next. The others use an account's storage, where ApplyAndQueueAll changes the mails and
 * queues what is to be replayed, and where mails whose remote ids were forgotten get new ones when
 * server copies are bound to them or a move is answered.
 */
#include "storage/mail/sync_cache.h"

#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

// Without the database: what is added is written at once, and lives in memory only.
class SyncCacheTest : public testing::Test {
 protected:
  void Move(int64_t mail, const std::string& from, const std::string& to) {
    cache_.AddAll({MakeMoveSyncInfo(kAccount, mail, std::to_string(mail), from, to)});
  }
  std::vector<int64_t> TakeBatch(size_t most = 100) {
    SyncCache::Changes batch;
    cache_.GetBatch(&batch, most);
    return IdsOf(batch);
  }
  std::vector<int64_t> GetAll() {
    SyncCache::Changes all;
    cache_.GetAll(&all);
    return IdsOf(all);
  }
  // Ids of mails, not of changes: two changes of one mail show as the same number twice.
  static std::vector<int64_t> IdsOf(const SyncCache::Changes& changes) {
    std::vector<int64_t> ids;
    for (const entity::SyncInfo& change : changes) ids.push_back(change.MailId);
    return ids;
  }

  static constexpr entity::AccountKey kAccount = {1, entity::kImap};
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  SyncCache cache_{1};
};

using Ids = std::vector<int64_t>;

TEST_F(SyncCacheTest, BatchesOfOneKind) {
  Move(1, "a", "b");
  Move(2, "a", "b");
  cache_.AddAll({MakeMoveSyncInfo(kAccount, 3, "-1", "a", "b")});  // waits for its id
  Move(4, "a", "b");
  Move(5, "a", "c");
  for (const int64_t draft : {6, 7}) cache_.AddAll({{.MailId = draft, .RemoteId = "-2", .Type = entity::kSaveDraft}});
  EXPECT_EQ(TakeBatch(2), (Ids{1, 2}));
  // The limit is 100 now, but a batch that is out is handed out again as it was; mail 4 does not
  // join it.
  EXPECT_EQ(TakeBatch(), (Ids{1, 2}));  // nobody has said what became of it
  EXPECT_TRUE(cache_.Contains(entity::kMoveMail, 1) && cache_.Contains(entity::kSaveDraft, 7));
  cache_.Remove(false);
  // Given back, the batch is made up anew. 3 is passed over because its remote id is negative, and
  // 5 is left out because it goes to c, not to b.
  EXPECT_EQ(TakeBatch(), (Ids{1, 2, 4}));

  // Some of a batch have to be tried again. None has a row of its own, and still they do not take each other's place.
  SyncCache::Changes batch;
  cache_.GetBatch(&batch, 100);
  // Done, except for those in the map: 4 is finished, while 1 and 2 go back into the queue. They
  // come up again after 5, 6 and 7, so a retry does not hold up the rest.
  cache_.Remove(true, {{batch[0].LocalId, batch[0]}, {batch[1].LocalId, batch[1]}});
  EXPECT_EQ(TakeBatch(), Ids{5});
  cache_.Remove(true);
  // Drafts are not put together: 6 and 7 are of one kind and still come in two batches.
  EXPECT_EQ(TakeBatch(), Ids{6});
  cache_.Remove(true);
  EXPECT_EQ(TakeBatch(), Ids{7});
  cache_.Remove(true);
  std::vector<std::pair<bool, Ids>> removed;
  // The callback clears itself while it runs, which the cache has to bear. It need not have been
  // called when Remove returns, hence the RunUntil below.
  cache_.SetRemovedCallback([&](bool done, const SyncCache::Changes& changes) {
    removed.emplace_back(done, IdsOf(changes));
    cache_.ClearRemovedCallback();
  });
  Ids retried = TakeBatch();
  std::ranges::sort(retried);
  EXPECT_EQ(retried, (Ids{1, 2}));
  cache_.Remove(true);
  EXPECT_TRUE(test::RunUntil([&] { return !removed.empty(); }));
  EXPECT_EQ(removed[0].second.size(), 2u);

  EXPECT_EQ(GetAll(), Ids{3});
  // b is where the move of mail 3 leads, a is where the mail is taken from. DropLost goes by the
  // source, so the waiting change survives the first call and not the second.
  cache_.DropLost("b");
  EXPECT_EQ(GetAll(), Ids{3});
  cache_.DropLost("a");
  EXPECT_EQ(GetAll(), Ids{});
}

TEST_F(SyncCacheTest, AChangeToTheContraryTakesItsPlace) {
  const auto read = [&](bool on) { return MakeReadSyncInfo(kAccount, 1, "1", "a", on); };
  // Unread replaces read instead of joining it, and the next read replaces the unread, so one
  // change is left. Once that one is out in a batch it is no longer replaced, and the contrary one
  // is queued as well.
  cache_.AddAll({read(true), read(false)});
  EXPECT_FALSE(cache_.Contains(entity::kReadMail, 1));
  cache_.AddAll({read(true)});
  EXPECT_EQ(GetAll(), Ids{1});
  EXPECT_EQ(TakeBatch(), Ids{1});
  cache_.AddAll({read(false)});  // the server may have learned the first already
  EXPECT_EQ(GetAll(), (Ids{1, 1}));
}

using SyncProviderTest = AccountFixture;

TEST_F(SyncProviderTest, ChangesAndTheirMailsGoTogether) {
  AccountStorage* storage = AddAccount(entity::kImap);
  SyncProvider* changes = storage->sync_provider();
  entity::SyncInfo first = MakeStarSyncInfo(storage->account(), 1, "5", "a", true), second = first;
  second.Type = entity::kUnstarMail;
  std::vector<entity::SyncInfo> all;
  // Unstar takes the place of star, but in a row with a new id. Removing the first id then finds
  // nothing, still succeeds and leaves the second row.
  ASSERT_TRUE(changes->AddSyncInfo(&first) && changes->AddSyncInfo(&second) && changes->ReadAll(&all));
  ASSERT_EQ(all.size(), 1u);
  // The first may be on its way to the server: its end must not remove the second.
  EXPECT_NE(second.LocalId, first.LocalId);
  EXPECT_TRUE(changes->RemoveSyncInfos({first.LocalId}) && changes->ReadAll(&all));
  EXPECT_EQ(all.size(), 1u);

  // Only here: nothing to replay, but a draft is to be uploaded.
  std::vector<entity::SyncInfo> local = {MakeStarSyncInfo(storage->account(), 2, "-2", "a", true)};
  EXPECT_TRUE(changes->ApplyAndQueueAll(&local) && changes->ReadByMail(2, &all));
  EXPECT_TRUE(all.empty());
  local[0].Type = entity::kSaveDraft;
  EXPECT_TRUE(changes->ApplyAndQueueAll(&local) && changes->ReadByMail(2, &all));
  EXPECT_EQ(all.size(), 1u);
}

TEST_F(SyncProviderTest, AChangeFollowsAMailThatHasMoved) {
  AccountStorage* storage = AddAccount(entity::kImap);
  auto mail = std::make_shared<entity::MailMeta>();
  mail->Mailbox = "a";
  mail->RemoteId = "5";
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({mail}));
  // All made of what a window has known since before the first one.
  const entity::AccountKey account = storage->account();
  std::vector<entity::SyncInfo> changes = {MakeMoveSyncInfo(account, mail->LocalId, "5", "a", "b"),
                                           MakeMoveSyncInfo(account, mail->LocalId, "5", "a", "c"),
                                           MakeStarSyncInfo(account, mail->LocalId, "5", "a", true)};
  ASSERT_TRUE(storage->sync_provider()->ApplyAndQueueAll(&changes));
  std::string places;
  // ApplyAndQueueAll corrects a change to the place its mail has by then. The first move finds it
  // in a with 5. After that it is in b with no id from the server yet, written as -1, and after
  // the second move the star finds it in c.
  for (const entity::SyncInfo& change : changes) places += change.Mailbox + " " + change.RemoteId + ";";
  EXPECT_EQ(places, "a 5;b -1;c -1;");
}

TEST_F(SyncProviderTest, TheSameMoveTwiceIsQueuedOnce) {
  for (const entity::AccountKind kind : {entity::kImap, entity::kActiveSync}) {
    AccountStorage* storage = AddAccount(kind);
    auto mail = std::make_shared<entity::MailMeta>();
    mail->Mailbox = "a";
    mail->RemoteId = "5";
    ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({mail}));
    const entity::SyncInfo move = MakeMoveSyncInfo(storage->account(), mail->LocalId, "5", "a", "b");
    std::vector<entity::SyncInfo> first{move}, second{move}, queued;
    ASSERT_TRUE(storage->sync_provider()->ApplyAndQueueAll(&first));
    ASSERT_TRUE(storage->sync_provider()->ApplyAndQueueAll(&second));
    // The second call finds the mail in b already. It succeeds, but leaves its change marked as
    // not replayable and adds no row, so the row read back is the first one's.
    EXPECT_FALSE(IsReplayable(second[0]));
    EXPECT_TRUE(storage->sync_provider()->ReadByMail(mail->LocalId, &queued));
    ASSERT_EQ(queued.size(), 1u);
    EXPECT_EQ(queued[0].LocalId, first[0].LocalId);
  }
}

TEST_F(SyncProviderTest, AMoveThatWasMadeWithoutAnAnswerIsNotRepeatedWhenTheMailComesBack) {
  AccountStorage* storage = AddAccount(entity::kActiveSync);
  SyncProvider* queue = storage->sync_provider();
  auto mail = std::make_shared<entity::MailMeta>();
  mail->Mailbox = "a";
  mail->RemoteId = "5";
  mail->MessageId = "m";
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({mail}));
  const int64_t id = mail->LocalId;
  std::vector<entity::SyncInfo> moves = {MakeMoveSyncInfo(storage->account(), id, "5", "a", "b"),
                                         MakeMoveSyncInfo(storage->account(), id, "", "b", "c"),
                                         MakeMoveSyncInfo(storage->account(), id, "", "c", "a")};
  ASSERT_TRUE(queue->ApplyAndQueueAll(&moves));

  ASSERT_TRUE(ForgetRemoteIds(storage, "a", 0));  // the server lists it anew
  // The server has made the first move, but no answer gave the client the new id: the mail simply
  // turns up in b as 7. The test removes moves[1] and moves[2] by id but not moves[0], so the
  // queue can be empty at the end only if the first move was settled without that.
  std::vector<ServerCopy> listed = {{.remote_id = "7", .message_id = "m"}};
  std::vector<ServerPlace> given;
  ASSERT_TRUE(BindServerCopies(storage, "b", &listed, &given));
  ASSERT_EQ(given.size(), 1u);
  EXPECT_TRUE(SetMovedRemoteIds(storage, {{id, "c", "8"}}) && queue->RemoveSyncInfos({moves[1].LocalId}));
  EXPECT_TRUE(SetMovedRemoteIds(storage, {{id, "a", "9"}}) && queue->RemoveSyncInfos({moves[2].LocalId}));
  std::vector<entity::SyncInfo> left;
  EXPECT_TRUE(queue->ReadByMail(id, &left) && left.empty());
}

// As scanners and faxes send them. A folder that starts over lists what is left of them.
TEST_F(SyncProviderTest, MailsThatShareAMessageIdTakeEachItsOwnNewId) {
  constexpr int64_t kMinute = 60'000, kNoon = 1'767'614'400'000;
  for (const entity::AccountKind kind : {entity::kImap, entity::kActiveSync}) {
    AccountStorage* const storage = AddAccount(kind);
    std::vector<std::shared_ptr<entity::MailMeta>> scans;
    for (int n = 0; n < 3; ++n) {
      auto scan = std::make_shared<entity::MailMeta>();
      scan->Mailbox = "a";
      scan->RemoteId = std::to_string(n + 1);
      scan->MessageId = "scan";
      scan->OrigDate = kNoon + n * kMinute;
      scans.push_back(scan);
    }
    ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas(scans) && ForgetRemoteIds(storage, "a", 7));
    std::vector<ServerCopy> listed;
    // Matched by date, not by order. Copy 12 is 500 ms from the third scan and 60,500 from the
    // second, so it takes the third; 11 finds the second in the same way. Copy 15 is 180,500 ms
    // after the last scan and gets no mail.
    for (const int n : {2, 1, 5}) {
      listed.push_back({.remote_id = std::to_string(n + 10),
                        .message_id = "scan",
                        .orig_date = kNoon + n * kMinute + 500,  // a header tells seconds
                        .size = 100});
    }
    std::vector<ServerPlace> given;
    ASSERT_TRUE(BindServerCopies(storage, "a", &listed, &given));
    EXPECT_EQ(listed[0].mail_id, scans[2]->LocalId);
    EXPECT_EQ(listed[1].mail_id, scans[1]->LocalId);
    EXPECT_EQ(listed[2].mail_id, 0);
  }
}

TEST_F(SyncProviderTest, ACopyStandsForAMailOfTheSameFolderFirstAndNeverForWhatWasSent) {
  AccountStorage* const storage = AddAccount(entity::kImap);
  ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = "sent", .Type = entity::kSent}));
  std::vector<std::shared_ptr<entity::MailMeta>> mails;
  for (const auto& [mailbox, date] : {std::pair("a", 1000), {"sent", 1000}, {"b", 1000}, {"b", 9000}}) {
    auto mail = std::make_shared<entity::MailMeta>();
    mail->Mailbox = mailbox;
    mail->MessageId = "m";
    mail->OrigDate = date;
    mails.push_back(mail);
  }
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas(mails));
  // The folder asked for comes first, the other one after it. The mail of date 9000 is left out
  // although it shares the Message-ID, and the sent one is found from its own folder alone.
  const auto find = [&](const std::string& mailbox) {
    entity::MailMetas copies;
    EXPECT_TRUE(FindCopies(storage, {.OrigDate = 1000, .MessageId = "m"}, mailbox, &copies));
    std::vector<std::string> found;
    for (const entity::MailMetaPtr& copy : copies) found.push_back(copy->Mailbox);
    return found;
  };
  using Folders = std::vector<std::string>;
  EXPECT_EQ(find("a"), (Folders{"a", "b"}));
  EXPECT_EQ(find("b"), (Folders{"b", "a"}));
  EXPECT_EQ(find("sent"), Folders{"sent"});
}

// The earlier product has noted their arrival some seconds later.
TEST_F(SyncProviderTest, AlarmsWithoutAMessageIdStandEachForItself) {
  AccountStorage* const storage = AddAccount(entity::kImap);
  ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = "a"}));
  std::vector<std::shared_ptr<entity::MailMeta>> alarms;
  for (const int64_t date : {10'000, 20'000, 30'000}) {
    auto alarm = std::make_shared<entity::MailMeta>();
    alarm->Mailbox = "a";
    alarm->Subject = "alarm";
    alarm->OrigDate = date;
    // Going by the nearest arrival would pick the wrong one: 20,000 is 3,000 from the first
    // alarm's 17,000, but 7,000 from the second's own 27,000. OrigDate has to decide.
    alarm->ReceivedDate = date + 7000;
    alarms.push_back(alarm);
  }
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas(alarms));
  for (const auto& alarm : alarms) {
    entity::MailMeta listed = *alarm;
    listed.ReceivedDate = listed.OrigDate;
    entity::MailMetas copies;
    ASSERT_TRUE(FindCopies(storage, listed, "a", &copies) && copies.size() == 1);
    EXPECT_EQ(copies[0]->LocalId, alarm->LocalId);
  }
}

}  // namespace
}  // namespace storage
