/*
 * Checks folder roles, reminder settings and folder-list changes against the account's database
 * and the in-memory cache together. The fixture puts the same five IMAP folders into both; the
 * tests then change them through MailboxUtil or cache::UpdateMailboxes. Results are read from the
 * cache, from the stored rows, or from both with a comparison, so that a change that reaches one
 * side alone is noticed.
 */
#include "engine/folders/mailbox_util.h"

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "storage/account/account_config_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/client_fixture.h"

namespace storage {
namespace {

class MailboxUtilTest : public qx::ClientFixture {
 protected:
  void SetUp() override {
    ClientFixture::SetUp();
    const entity::AccountInfo account = StoreAccount("li@example.com");
    // Make() copies id_ into the mailboxes it builds, so it has to be set before the list below.
    id_ = account.meta.id;
    cache::GetCacheManager()->AddAccountCache(account);
    const entity::Mailboxes mailboxes = {Make("INBOX", 1), Make("Drafts", 2), Make("Trash", 4), Make("Work", 20),
                                         Make("Bin", 20)};
    for (const entity::Mailbox& mailbox : mailboxes) {
      ASSERT_TRUE(OnDb([&] { return GetMailboxProvider(id_)->InsertMailbox(mailbox); }));
    }
    cache::UpdateMailboxes(id_, mailboxes);
  }
  entity::Mailbox Make(const std::string& id, int type) {
    entity::Mailbox mailbox;
    mailbox.account_id = id_;
    mailbox.account_kind = entity::kImap;
    // Id and display name are equal, so the tests can address a folder by its plain name.
    mailbox.Id = mailbox.DisplayName = id;
    mailbox.Type = entity::MailboxType{type};
    return mailbox;
  }
  // Reads the row from the database and not from the cache, which is what makes the comparison in
  // TypeOf() worth something.
  entity::Mailbox Stored(const std::string& id) {
    return OnDb([&] {
      entity::Mailbox mailbox;
      EXPECT_TRUE(GetMailboxProvider(id_)->GetMailbox(id, &mailbox));
      return mailbox;
    });
  }
  // The cached type, which must be the stored one.
  int TypeOf(const std::string& id) {
    const int type = cache::GetMailboxById(id_, id).Type;
    EXPECT_EQ(Stored(id).Type, type) << id;
    return type;
  }

  int64_t id_ = 0;
};

TEST_F(MailboxUtilTest, OtherFoldersTakeDraftsAndDeletedMail) {
  // An empty drafts id leaves that role where it is. Bin takes type 4, and Trash, which held it,
  // falls back to the ordinary 20.
  EXPECT_TRUE(MailboxUtil::SetDraftAndDeleteMailbox(id_, "", "Bin"));
  EXPECT_EQ(TypeOf("Drafts"), 2);
  EXPECT_EQ(TypeOf("Bin"), 4);
  EXPECT_EQ(TypeOf("Trash"), 20);
  EXPECT_TRUE(MailboxUtil::SetDraftAndDeleteMailbox(id_, "Bin", "Drafts"));  // they trade places
  EXPECT_EQ(TypeOf("Bin"), 2);
  EXPECT_EQ(TypeOf("Drafts"), 4);
  EXPECT_FALSE(MailboxUtil::SetDraftAndDeleteMailbox(id_, "Bin", "Drafts"));  // as it is
  // Refused are one folder for both roles, Drafts while it still holds the deleted role (type 4
  // since the trade), the inbox, and an unknown id. The first element is spelled as a pair because
  // the list's type is deduced from it.
  for (const auto& [drafts, deleted] : {std::pair{"Work", "Work"}, {"Drafts", ""}, {"INBOX", ""}, {"None", ""}}) {
    EXPECT_FALSE(MailboxUtil::SetDraftAndDeleteMailbox(id_, drafts, deleted)) << drafts;
  }
  EXPECT_EQ(TypeOf("Bin"), 2);

  // As another computer chose it, where the server had no folder for drafts.
  EXPECT_TRUE(MailboxUtil::ApplyImapMapping(id_, shared::JsonRead(R"({"drafts":"","deleted":"Trash"})")));
  EXPECT_EQ(TypeOf("Bin"), 2);
  // Trash takes the role back from Drafts, while the empty drafts entry has left Bin at 2.
  EXPECT_EQ(TypeOf("Trash"), 4);
  EXPECT_FALSE(MailboxUtil::ApplyImapMapping(id_, shared::JsonRead(R"({"drafts":"","deleted":"None"})")));
}

TEST_F(MailboxUtilTest, RemindersTravelThroughTheCloud) {
  // The unknown folder "None" is passed over: it neither fails the call nor shows up in the
  // settings written below.
  MailboxUtil::SetRemind(id_, std::nullopt, {{"Work", true}, {"INBOX", false}, {"None", true}});
  EXPECT_TRUE(Stored("Work").IsRemindOn());
  EXPECT_FALSE(Stored("INBOX").IsRemindOn());
  const shared::Json settings = MailboxUtil::WriteNoticeFolders(id_);
  // Drafts and Trash are left out, while Bin is listed as false although nobody has set it.
  EXPECT_EQ(shared::JsonWrite(settings), R"({"folders":{"Bin":false,"INBOX":false,"Work":true},"remind":true})");

  // Takes the reminder away here, so that applying the saved settings has something to bring back.
  MailboxUtil::SetNotRemind(cache::GetMailboxById(id_, "Work"));
  EXPECT_TRUE(cache::GetRemindMailboxes(id_).empty());
  EXPECT_TRUE(MailboxUtil::ApplyNoticeFolders(id_, settings));
  EXPECT_EQ(cache::GetRemindMailboxes(id_).size(), 1u);
  EXPECT_TRUE(Stored("Work").IsRemindOn());
  // Either key missing, a number for the switch or an array for the folders makes the whole object
  // invalid.
  for (const char* broken :
       {"{}", R"({"remind":false})", R"({"remind":1,"folders":{}})", R"({"remind":false,"folders":[]})"}) {
    EXPECT_FALSE(MailboxUtil::ApplyNoticeFolders(id_, shared::JsonRead(broken))) << broken;
  }
  // An empty folder object is valid, unlike a missing one, so the switch is turned off in the
  // cache and in the database.
  EXPECT_TRUE(MailboxUtil::ApplyNoticeFolders(id_, shared::JsonRead(R"({"remind":false,"folders":{}})")));
  EXPECT_FALSE(cache::GetAccountConfig(id_)->RemindNewMails);
  EXPECT_FALSE(OnDb([&] {
    // Starts at 1 so that a failed read looks like a switch that is still on and fails the test.
    int64_t on = 1;
    GetAccountConfigProvider(id_)->Get("RemindNewMails", &on);
    return on != 0;
  }));
}

TEST_F(MailboxUtilTest, NewFolderListsTellWhatCameAndWent) {
  std::vector<std::string> added, removed;
  int calls = 0;
  notify::FolderNotificationDelegate observer;
  observer.OnMailboxesChanged = [&](int64_t, const std::vector<std::string>& a, const std::vector<std::string>& r) {
    ++calls, added = a, removed = r;
  };
  entity::Mailboxes mailboxes = cache::GetMailboxes(id_);  // with the starred view, which is no folder
  EXPECT_EQ(mailboxes.back().Type, -5);
  cache::UpdateMailboxes(id_, mailboxes);
  EXPECT_EQ(calls, 0);
  mailboxes[0].DisplayName = "renamed";
  cache::UpdateMailboxes(id_, mailboxes);
  // Reads the counter and sets it back to zero, so that the next check sees its own call alone.
  EXPECT_EQ(std::exchange(calls, 0), 1) << "another client has named it so";
  std::ranges::find(mailboxes, "Work", &entity::Mailbox::Id)->Type = entity::kSpam;
  cache::UpdateMailboxes(id_, mailboxes);
  EXPECT_EQ(calls, 1) << "a folder gets another icon, name and place with its role";
  cache::UpdateMailboxes(id_, {Make("INBOX", 1), Make("New", 20)});
  EXPECT_EQ(added, std::vector<std::string>{"New"});
  EXPECT_EQ(removed, (std::vector<std::string>{"Bin", "Drafts", "Trash", "Work"}));
  // The list just given had no entry of type -5, yet the starred view is still there and still
  // belongs to the account.
  EXPECT_EQ(cache::GetMailboxByType(id_, -5).account_id, id_);
}

}  // namespace
}  // namespace storage
