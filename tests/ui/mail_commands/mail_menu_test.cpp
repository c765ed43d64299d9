#include <algorithm>

#include "engine/uplink/long_change.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "tests/ui/support/written_mail.h"
#include "ui/base/dialog_window.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"

namespace {

using ui::MailMenuHandler;

class MailMenuTest : public test::WindowTest {
 protected:
  MailMenuTest() {
    entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
    std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.Type != entity::kInbox; });
    const std::pair<const char*, entity::MailboxType> kFolders[] = {
        {"Drafts", entity::kDrafts},  {"Sent", entity::kSent},     {"Trash", entity::kDeletedItems},
        {"Spam", entity::kSpam},      {"Outbox", entity::kOutbox}, {"delete", entity::kUserFolder},
        {"活动", entity::kUserFolder}};
    for (const auto& [id, type] : kFolders) {
      mailboxes.push_back({.account_id = account_,
                           .account_kind = entity::kImap,
                           .Id = id,
                           .DisplayName = id,
                           .Type = type,
                           .SyncState = entity::kOnServer});
    }
    cache::UpdateMailboxes(account_, mailboxes);
  }
  entity::MailMetaPtr Mail(const std::string& mailbox, bool unread = false) {
    entity::MailMeta mail{
        .LocalId = ++last_id_, .RemoteId = "7", .account_id = account_, .account_kind = entity::kImap};
    mail.Mailbox = mailbox == "INBOX" ? cache::GetMailboxByType(account_, entity::kInbox).Id : mailbox;
    mail.Unread = unread;
    mail.Froms = {"许南乔", "xu@b.example"};
    mail.ReceivedDate = last_id_;
    return std::make_shared<entity::MailMeta>(mail);
  }
  static std::string Names(const ui::MenuItems& items) {
    std::string names;
    for (const ui::MenuItemAttribute& item : items) {
      names += (names.empty() ? "" : " ") + (item.separator ? "-" : item.menu_name);
    }
    return names;
  }

  const int64_t account_ = AddAccount("lin@a.example");
  test::HostWindow* const host_ = test::HostWindow::Open();
  int64_t last_id_ = 0;
};

TEST_F(MailMenuTest, OffersWhatTheFolderOfAMailAllows) {
  const struct {
    const char *mailbox, *items;
  } kCases[] = {
      {"INBOX",
       "reply reply_all forward export_mail_as_attch - aggregation_x_mail aggregation_k_mail - move_all move_k_mail "
       "move_to - "
       "look_x_correspondence - read flag - "
       "hide_mail_photo - set_promotion set_as_spam_mail delete delete_ex export_mail"},
      {"Sent",
       "reedit - reply reply_all forward export_mail_as_attch - move_k_mail move_to - look_x_correspondence - read "
       "flag - hide_mail_photo - "
       "delete delete_ex export_mail"},
      {"Spam",
       "reply reply_all forward export_mail_as_attch - aggregation_x_mail aggregation_k_mail - move_all move_k_mail "
       "move_to - "
       "look_x_correspondence - read flag - "
       "hide_mail_photo - not_spam_mail delete_ex export_mail"},
      {"Trash",
       "reply reply_all forward export_mail_as_attch - move_all move_k_mail move_to - look_x_correspondence - read "
       "flag - hide_mail_photo - "
       "set_as_spam_mail "
       "delete_ex export_mail"},
      {"Drafts", "edit - delete delete_ex export_mail"},
      {"Outbox", "delete_ex"},
      {"gone", ""},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Names(MailMenuHandler::BuildMailListMenu(Mail(c.mailbox, true), true, true)), c.items) << c.mailbox;
  }
  MailMenuHandler::ShowMailListMenu(host_->GetHandle(), {150, 150}, Mail("INBOX", true), true,
                                    MailMenuHandler::kMailListMenu, true);
  test::act::Settle();
  test::SaveScreen("mail_menu");
}

TEST_F(MailMenuTest, TheOtherSideOfWhatTheUserWroteIsItsRecipient) {
  const auto sent = std::make_shared<entity::MailMeta>(*Mail("Sent"));
  sent->Froms = {"林", "lin@a.example"};
  sent->Tos = std::vector<entity::MailAddress>{{"周牧", "zhou@b.example"}};
  const ui::MenuItems items = MailMenuHandler::BuildMailListMenu(sent, true, true);
  const auto look = std::ranges::find(items, "look_x_correspondence", &ui::MenuItemAttribute::menu_name);
  ASSERT_NE(look, items.end());
  EXPECT_EQ(look->text, "查看与周牧的往来邮件");
}

TEST_F(MailMenuTest, OffersForSeveralWhatHoldsForAll) {
  const auto show = [&](const entity::MailMetas& mails, bool search) {
    return Names(MailMenuHandler::BuildMultiMenu(ui::FindMailFacts(mails, search), search,
                                                 cache::GetMailboxById(account_, mails[0]->Mailbox)));
  };
  EXPECT_EQ(show({Mail("活动"), Mail("活动", true)}, false),
            "export_mail_as_attch move_to move_all - read flag - set_as_spam_mail delete delete_ex export_mail");
  EXPECT_EQ(show({Mail("活动"), Mail("Sent")}, true),
            "export_mail_as_attch move_to move_all - unread flag - delete delete_ex export_mail");
  EXPECT_EQ(show({Mail("活动"), Mail("Drafts")}, true), "delete delete_ex");
}

TEST_F(MailMenuTest, NothingGoesForEverUnasked) {
  const std::vector<std::shared_ptr<entity::MailMeta>> mails = {std::make_shared<entity::MailMeta>(*Mail("Spam")),
                                                                std::make_shared<entity::MailMeta>(*Mail("Trash"))};
  for (const auto& mail : mails) mail->LocalId = 0;
  client_.OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas(mails); });
  const auto count = [&] {
    return client_.ReadStoredMails(account_, "Spam").size() + client_.ReadStoredMails(account_, "Trash").size();
  };
  for (const auto& [answer, left] : {std::pair("btn_cancel", 2u), {"btn_yes", 0u}}) {
    MailMenuHandler::DeleteMails(host_->GetHandle(), MailMenuHandler::kMailListMenu, {mails[0], mails[1]});
    auto* const box = test::FindOpen<ui::MsgBox>();
    ASSERT_TRUE(box);
    EXPECT_EQ(test::TextOf(box, "subject"), "彻底删除2封邮件？删除后无法恢复。");
    EXPECT_EQ(count(), 2u);
    test::Click(box, answer);
    test::act::Settle();
    EXPECT_TRUE(test::Becomes(count, left));
  }
}

TEST_F(MailMenuTest, WhereNoFolderTakesDeletedMailsTheUserIsToldAndLedToTheSetting) {
  entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.Type == entity::kDeletedItems; });
  cache::UpdateMailboxes(account_, mailboxes);
  MailMenuHandler::DeleteMails(host_->GetHandle(), MailMenuHandler::kMailListMenu, {Mail("INBOX")});
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ui::MsgBox>(); }));
  EXPECT_TRUE(test::TextOf(test::FindOpen<ui::MsgBox>(), "subject").contains("lin@a.example"));
  EXPECT_EQ(ui::MailOperationScheduler::GetInstance()->GetPendingCount(), 0);
  test::Click(test::FindOpen<ui::MsgBox>(), "btn_yes");
  EXPECT_TRUE(test::RunUntil([] { return ui::DialogWindow::ActivateOpen("MailboxSettingWindow"); }));
}

// Those that were thrown away before go for ever with the others, also when the client ends before that.
TEST_F(MailMenuTest, WhatIsDeletedFromSeveralFoldersGoesAlsoWhenTheClientEnds) {
  std::vector<std::shared_ptr<entity::MailMeta>> mails;
  for (const char* const mailbox : {"INBOX", "Trash"}) {
    mails.push_back(std::make_shared<entity::MailMeta>(*Mail(mailbox)));
    mails.back()->LocalId = 0;
  }
  client_.OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas(mails); });
  const auto in_trash = [&] { return client_.ReadStoredMails(account_, "Trash").size(); };
  const auto remove = [&] {
    MailMenuHandler::DeleteMails(host_->GetHandle(), MailMenuHandler::kMailListMenu, {mails[0], mails[1]});
    test::Click(test::FindOpen<ui::MsgBox>(), "btn_yes");
    test::act::Settle();
  };
  remove();
  EXPECT_EQ(in_trash(), 2u) << "it can be taken back";
  ui::MailOperationScheduler::GetInstance()->Undo();
  qx::LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([&] { return in_trash(); }, 1));
  remove();
  client_.OnDb([] { return true; });
  qx::LongChange::GoOn(account_);  // the next start
  EXPECT_TRUE(test::Becomes([&] { return in_trash(); }, 1));
  EXPECT_EQ(client_.ReadStoredMails(account_, "Trash")[0]->LocalId, mails[0]->LocalId);
  ui::MailOperationScheduler::GetInstance()->Undo();
}

// Also into a folder that is called like a command.
TEST_F(MailMenuTest, WhatCanBeTakenBackWaits) {
  std::vector<std::string> told;
  auto* const scheduler = ui::MailOperationScheduler::GetInstance();
  const auto tell = [&](const char* what) {
    return [&told, what](const ui::MailOperation& operation) {
      told.push_back(what + std::to_string(operation.GetType()) + " " + std::to_string(operation.GetCount()) + " " +
                     operation.GetTargetMailbox());
    };
  };
  scheduler->AddObserver(this, {.pending = tell("hide "), .undone = tell("show "), .committed = tell("done ")});
  const entity::MailMetaPtr mail = Mail("INBOX");
  const auto run = [&](const MailMenuHandler::Command& command) {
    MailMenuHandler::OnMenuSingleCallback(host_->GetHandle(), mail, MailMenuHandler::kMailListMenu, command);
  };
  run(MailMenuHandler::kDelete);
  EXPECT_EQ(scheduler->GetPendingCount(), 1);
  EXPECT_TRUE(scheduler->FilterPendingMails(entity::MailMetas{mail}).empty());
  scheduler->Undo();
  run({MailMenuHandler::kMoveTo, "delete"});
  scheduler->Undo();
  run({MailMenuHandler::kMoveTo, mail->Mailbox});  // it is there
  run(MailMenuHandler::kReply);
  EXPECT_EQ(test::TakeWrittenMail(), "1");
  EXPECT_EQ(told, (std::vector<std::string>{"hide 1 1 Trash", "show 1 1 Trash", "hide 0 1 delete", "show 0 1 delete"}));
  scheduler->RemoveObserver(this);
}

}  // namespace
