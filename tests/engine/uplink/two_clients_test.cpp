/*
 * Runs two clients of one mail account against one Dovecot server and checks that both end up with
 * the same folders and mails. Each piece of work is a closure that Run() or Process carries out in
 * a client process of its own, so results come back only through files, the server or
 * expectations. SyncAll() brings a client up to date, and Agree() does so, compares each folder
 * with the server and returns the content as text. One test plays a fixed conflict in turns, the
 * other makes random changes in both at once.
 */
#include <filesystem>
#include <fstream>
#include <random>

#include "engine/downlink/sync_downlink_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/listable_mailbox.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

// Two clients of one account. Each has its profile, and they run in processes of their own.
class TwoClientsTest : public UplinkFixture {
 protected:
  using Process = test::ClientProcess;

  // As this test's client, there.
  std::function<void(test::Client&)> As(std::function<void()> work) {
    // The process owns its client and client_ only borrows it. Without release() the client would
    // be deleted a second time.
    return [this, work](test::Client& client) {
      client_.reset(&client);
      work();
      client_.release();
    };
  }
  void Run(const test::TemporaryFolder& profile, std::function<void()> work) {
    // Waits for the process to end, so two Run() calls in a row never overlap.
    EXPECT_TRUE(Process(profile.path(), As(std::move(work))).Wait());
  }
  void SetUpBoth(const std::string& subjects) {
    for (const char subject : subjects) server_.Deliver(kUser, "INBOX", MakeMessage({subject}));
    // Set here because an id learnt in a child process would not reach this one. It relies on the
    // first account of a fresh profile getting 1.
    account_ = 1;
    for (const test::TemporaryFolder* profile : {&profile_, &other_profile_}) {
      Run(*profile, [this] {
        client_->AddIMAPAccount(server_, kUser, "secret");
        SyncAll();
      });
    }
  }

  entity::Mailboxes GetFolders() const {
    entity::Mailboxes folders = cache::GetMailboxes(account_);
    std::erase_if(folders, [](const entity::Mailbox& folder) { return !IsListableRemoteMailbox(folder); });
    // A fixed order makes the texts of Agree() comparable between the two clients.
    std::ranges::sort(folders, {}, &entity::Mailbox::Id);
    return folders;
  }
  // As when the user looks at it.
  void Look(const entity::Mailbox& folder, DoneCallback done) {
    // The list gets the stored mails before the sync starts, as an open list would have them.
    cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, folder.Id));
    FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(folder, 2, {.done = std::move(done)});
  }
  void SyncAll() {
    FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->SetPatience(0);  // an emptied folder is believed
    // The order matters: folders first, then those made only here, then the waiting changes of
    // mails, which may need these folders. Looking comes last, so that it finds the server with
    // this client's changes applied.
    const auto synced = client_->Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    synced.Wait();
    const auto made = client_->Expect<SyncLocalFoldersCallback>();
    SyncLocalFolders(account_, 2, made);
    made.Wait();
    Replay();
    EXPECT_TRUE(IsReplayed());
    for (const entity::Mailbox& folder : GetFolders()) {
      const auto done = client_->Expect<DoneCallback>();
      Look(folder, done);
      EXPECT_FALSE(std::get<0>(done.Wait())) << folder.Id << shared::ToText(std::get<0>(done.Wait()));
    }
  }
  // "INBOX: a* b; Work: w.; ", of the folders with mails. The server has the same.
  std::string Agree() {
    SyncAll();
    std::string all;
    for (const entity::Mailbox& folder : GetFolders()) {
      const std::string here = Stored(folder.Id);
      EXPECT_EQ(here, OnServer(folder.Id)) << folder.Id;
      if (!here.empty()) all += folder.Id + ": " + here + "; ";
    }
    return all;
  }
  void ChangeFolder(const std::string& id, const std::string& name) {  // id "": a new one
    const auto done = client_->Expect<FolderOperationCallback>();
    const FolderOperationInfo folder{.mailbox_id = id, .display_name = name};
    id.empty() ? CreateFolder(account_, {}, folder, 2, done) : RenameFolder(account_, folder, 2, done);
    // The outcome is not checked, since at random the other client may have renamed the folder
    // just before.
    done.Wait();
  }

  // Of 40 draws, 6 toggle read, 6 toggle the star, 14 move, 9 look, 2 delete and 3 change a
  // folder. There must be at least one folder and one mail, or the remainder would be taken by
  // zero.
  void ChangeAtRandom(std::mt19937& random, const std::string& new_name) {
    const entity::Mailboxes folders = GetFolders();
    const entity::Mailbox& folder = folders[random() % folders.size()];
    entity::MailMetas mails;
    for (const entity::Mailbox& each : folders) {
      std::ranges::copy(client_->ReadStoredMails(account_, each.Id), std::back_inserter(mails));
    }
    const entity::MailMetaPtr mail = mails.at(random() % mails.size());
    const unsigned what = random() % 40;
    if (what < 6) return mail->Unread ? SyncMail::MarkRead({mail}) : SyncMail::MarkUnread({mail});
    if (what < 12) return mail->Starred ? SyncMail::MarkUnflagged({mail}) : SyncMail::MarkFlagged({mail});
    if (what < 26) return MarkMoved({mail}, folder.Id);
    if (what < 35) return Look(folder, {});
    if (what < 37) {
      // Both clients append to this one file in the first profile, as the test could not see a
      // list in their memory.
      std::ofstream(profile_ / "deleted", std::ios::app) << "<" + mail->Subject + ">";
      return SyncMail::DeleteMails({mail});
    }
    // Only a user's folder is renamed. A draw of 38 or 39 that hits another type makes a new
    // folder instead.
    if (what == 37 || folder.Type != entity::kUserFolder) return ChangeFolder("", new_name);
    ChangeFolder(folder.Id, new_name);
    // Dovecot's locks of a folder in use go along with it. Their owner finds them no more, and all wait for minutes.
    for (const char* const lock : {"dovecot-uidlist.lock", "dovecot.index.log.newlock"}) {
      std::error_code none;
      // The error code keeps a lock that isn't there from throwing.
      std::filesystem::remove(server_.mail_folder(kUser) + "/." + new_name + "/" + lock, none);
    }
  }

  const test::TemporaryFolder other_profile_;
};

TEST_F(TwoClientsTest, WhoComesLaterWithHisChangesFindsWhatTheOtherHasLeft) {
  server_.Deliver(kUser, "Old", MakeMessage("o"));
  server_.Deliver(kUser, "Gone", MakeMessage("g"));
  SetUpBoth("abcdef");
  // Without a server the changes of the first client have to wait, so those of the second get
  // there first.
  server_.Kill();
  Run(profile_, [this] {
    for (const char* const subject : {"a", "b", "c", "d"}) Change("INBOX", subject, "Work");
    Change("Work", "a", "star");
    Change("Work", "b", "INBOX");
    Change("INBOX", "e", "star");
    Change("INBOX", "f", "Gone");  // which has another name there by then
    Change("Old", "o", "Work");
  });
  server_.Start();
  Run(other_profile_, [this] {
    // The first client has moved and starred "a" meanwhile, but the deletion wins and "a" appears
    // nowhere below.
    Change("INBOX", "a", "delete");
    Change("INBOX", "b", "Trash");
    Change("INBOX", "c", "Work");
    Change("INBOX", "d", "read");
    Change("INBOX", "e", "read");
    ChangeFolder("Old", "New");
    ChangeFolder("Gone", "Kept");
    EXPECT_TRUE(IsReplayed());
  });
  for (const test::TemporaryFolder* profile : {&profile_, &other_profile_}) {
    // "b" stays in Trash, "c" is in Work once though both moved it, and "d" is both moved and
    // read. "f" follows its folder to the name Kept. New has lost "o" and is empty, so it is not
    // listed.
    Run(*profile, [this] { EXPECT_EQ(Agree(), "INBOX: e*.; Kept: f g; Trash: b; Work: c d. o w.; "); });
  }
  Run(other_profile_, [this] {
    Change("Kept", "f", "delete");
    EXPECT_TRUE(IsReplayed());
  });
  Run(profile_, [this] { EXPECT_TRUE(Agree().contains("Kept: g;")); });
}

TEST_F(TwoClientsTest, BothWorkAtTheSameTime) {
  constexpr int kSteps = 120, kNewMails = 10;
  std::vector<std::string> subjects = {"w"};
  for (const char subject : std::string("abcdefghijklmnopqrstuv")) subjects.push_back({subject});
  SetUpBoth("abcdefghijklmnopqrstuv");
  // A failure prints the seed, which repeats the choices but not the timing.
  const unsigned seed = std::random_device{}();
  SCOPED_TRACE(seed);
  const auto work = [&](unsigned who) {
    return As([this, seed, who] {
      std::mt19937 random(seed + who);
      client_->StartBackgroundWorks();
      for (int step = 0; step < kSteps; ++step) {
        // Client 0 uses Folder0 to Folder119 and client 1 Folder120 to Folder239, so no name is
        // given twice.
        ChangeAtRandom(random, "Folder" + std::to_string(who * kSteps + step));
        client_->TellStep();
        // The condition is never met, so this just lets background work run for a random while.
        test::RunUntil([] { return false; }, static_cast<int>(random() % 30));
      }
    });
  };
  {
    Process one(profile_.path(), work(0)), other(other_profile_.path(), work(1));
    for (int i = 0; i < kNewMails; ++i) {
      // One new mail after every 12 steps, which spreads the 10 over all 120.
      ASSERT_TRUE(one.WaitForSteps(kSteps / kNewMails));
      server_.Deliver(kUser, "INBOX", MakeMessage(subjects.emplace_back(std::to_string(i))));
    }
    ASSERT_TRUE(one.Wait() && other.Wait());
  }

  // The second client syncs after the first and may bring changes the first hasn't seen. Agree()
  // below therefore syncs the first once more.
  for (const test::TemporaryFolder* profile : {&profile_, &other_profile_}) Run(*profile, [this] { SyncAll(); });
  Run(other_profile_, [this] { test::WriteText(profile_ / "other", Agree()); });
  Restart();
  EXPECT_EQ(Agree(), test::ReadText(profile_ / "other"));
  // Not "once": a server may serve both when they move one mail in the same moment.
  std::string known = test::ReadText(profile_ / "deleted");
  for (const entity::Mailbox& folder : GetFolders()) {
    for (const auto& mail : client_->ReadStoredMails(account_, folder.Id)) known += "<" + mail->Subject + ">";
  }
  // Each mail must be in some folder or noted as deleted, so one lost during a move fails here.
  for (const std::string& subject : subjects) EXPECT_TRUE(known.contains("<" + subject + ">")) << subject;
}

}  // namespace
}  // namespace qx
