/*
 * Drives the folder, rule, mailbox setting and aggregation windows with clicks and keys, then
 * checks the outcome on a test mail server, in the client's cache or in what a callback received.
 * The fixture sets up a server with one user, an account for it and a host window. A test opens a
 * dialog, acts on it, waits until it has closed and then reads what was saved. Window() looks the
 * dialog up again at each call, so one test can open several in turn without holding a stale
 * pointer.
 */
#include <gmock/gmock.h>

#include "engine/folders/folder_service.h"
#include "engine/folders/mailbox_util.h"
#include "engine/listing/mail_list_service.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "tests/ui/support/window_test.h"
#include "ui/folders/classification_moveto_window.h"
#include "ui/folders/folder_window.h"
#include "ui/folders/letter_classification_item.h"
#include "ui/folders/letter_classification_window.h"
#include "ui/folders/mailbox_setting_window.h"
#include "ui/framework/list_box.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_commands/aggregation.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// The static counter goes on rising from test to test within a process, so two mails get different
// Message-IDs even when sender and subject match. The empty line after Date ends the headers.
std::string Message(const std::string& from, const std::string& subject) {
  static int number = 0;
  return "From: " + from + "\r\nTo: anna@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" +
         std::to_string(++number) + "@example.org>\r\nDate: Mon, 1 Jun 2026 10:00:00 +0800\r\n\r\nHello\r\n";
}

class FolderWindowsTest : public test::WindowTest {
 protected:
  FolderWindowsTest() {
    server_.AddUser("anna", "secret");
    server_.Deliver("anna", "INBOX", Message("xu@b.example", "Seats"));
    server_.Deliver("anna", "INBOX", Message("he@c.example", "Poster"));
    // One mail lies in Work on the server from the start, which is why the rule test expects one
    // more there than the rule has moved. The tests also use Work as a folder to rename or choose.
    server_.Deliver("anna", "Work", Message("lin@d.example", "Old"));
    account_ = client_.AddIMAPAccount(server_, "anna", "secret");
    host_ = test::HostWindow::Open();
  }
  // Null when no dialog is open; WaitUntilClosed depends on that, and Type dereferences the result
  // unchecked, so a dialog must be open before Type is called.
  static ui::DialogWindow* Window() { return test::FindOpen<ui::DialogWindow>(); }
  // Replaces the whole text of a named field, so nothing has to be cleared first. test::act::Type
  // differs: it names no field and depends on the focus.
  static void Type(const char* field, const std::string& text) {
    Window()->FindControl<ui::RichEdit>(field)->SetText(text);
  }
  // Polls, because a dialog that asks the server can stay open for a while after the click. The
  // result is false if time runs out, so callers assert it before they read what was saved.
  static bool WaitUntilClosed() {
    return test::RunUntil([] { return !Window(); });
  }
  // The entry of the open menu.
  static void Choose(int number) {
    // The number counts presses of Down from where the menu starts, so 0 would send Return alone.
    for (int i = 0; i < number; ++i) test::act::Press(platform::kKeyDown);
    test::act::Press(platform::kKeyReturn);
    test::act::Settle();
  }
  // Returns after the listing has answered, so the cache can be read next. A first value that
  // tests false means success.
  void ListInbox() {
    auto listed = client_.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxByType(account_, entity::kInbox), {}, qx::kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
  }
  // Asks the server through a folder sync instead of trusting the cache. The sync also updates the
  // cached mailboxes, so a test may call this for that effect and ignore the names.
  std::vector<std::string> ListServerFolders() {
    auto synced = client_.Expect<qx::SyncFoldersCallback>();
    qx::SyncImapFolders(account_, 2, synced);
    std::vector<std::string> names;
    for (const entity::Mailbox& mailbox : std::get<1>(synced.Wait())) names.push_back(mailbox.DisplayName);
    return names;
  }

  // client_ belongs to the base class, so it is built before this server and destroyed after it.
  test::Dovecot server_;
  int64_t account_ = 0;
  test::HostWindow* host_ = nullptr;
};

TEST_F(FolderWindowsTest, AFolderIsMadeAndRenamedOnTheServerOrTheWindowSaysWhyNot) {
  ui::FolderWindow::Show(ui::FolderWindow::kCreate, host_->GetHandle(), account_, {}, {});
  ASSERT_TRUE(Window());
  // With no name typed there is nothing to create, so the button starts disabled.
  EXPECT_FALSE(Window()->FindControl("btn_ok")->IsEnabled());
  // Each name breaks one rule. A forbidden character is reported once even if repeated: "a*b?c*"
  // gives "*?". "work" collides with Work, so case does not count. The last name has 12 Chinese
  // characters; at two letters each that makes 24, over the limit of 20.
  const std::pair<const char*, const char*> kFaults[] = {
      {"a*b?c*", "名称不能包含以下字符：*?"},
      {"收件箱", "这个名称已被使用，请换一个"},
      {"work", "同一位置已有同名文件夹"},
      {"十一个字的名称就太长了呢", "名称过长，最多10个汉字或20个字母"}};
  // The same dialog serves all rounds, since a refused name leaves it open.
  for (const auto& [name, fault] : kFaults) {
    Type("re_folder_name", name);
    test::Click(Window(), "btn_ok");
    EXPECT_EQ(test::TextOf(Window(), "error_info"), fault);
  }
  test::SavePicture(Window()->GetHandle(), "folder_window");
  // The spaces must be trimmed, because the server is later searched for the bare name. Setting a
  // new text also has to hide the error left by the last refused name.
  Type("re_folder_name", " 展览 ");
  EXPECT_FALSE(test::IsShown(Window(), "error_info"));
  test::act::Press(platform::kKeyReturn);
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_THAT(ListServerFolders(), Contains("展览"));

  const entity::Mailboxes made = cache::GetMailboxes(account_);
  const auto folder = std::ranges::find(made, "展览", &entity::Mailbox::DisplayName);
  // The rename below needs the folder's id and parent, which come from this cache entry.
  ASSERT_NE(folder, made.end());
  ui::FolderWindow::Show(ui::FolderWindow::kRename, host_->GetHandle(), account_, {},
                         {.parent_id = folder->Parent, .mailbox_id = folder->Id, .display_name = "展览"});
  EXPECT_EQ(test::TextOf(Window(), "re_folder_name"), "展览");
  Type("re_folder_name", "画展");
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_THAT(ListServerFolders(), testing::AllOf(Contains("画展"), Not(Contains("展览"))));

  // Another program allows more.
  ui::FolderWindow::Show(ui::FolderWindow::kRename, host_->GetHandle(), account_, {},
                         {.mailbox_id = "Work", .display_name = "Ausstellungen und Plakate"});
  // The field shows the name handed to Show, not the server's: the folder is still called Work
  // there.
  EXPECT_EQ(test::TextOf(Window(), "re_folder_name"), "Ausstellungen und Plakate");
  // This has 23 characters, more than the 20 a new folder may have, but it is accepted here, where
  // the old name has 25.
  Type("re_folder_name", "Ausstellung und Plakate");
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_THAT(ListServerFolders(), Contains("Ausstellung und Plakate"));

  server_.Stop();
  ui::FolderWindow::Show(ui::FolderWindow::kCreate, host_->GetHandle(), account_, {}, {});
  Type("re_folder_name", "发票");
  test::Click(Window(), "btn_ok");
  // A failed connection may take long to show, hence the minute. The dialog has to stay open with
  // its field enabled, so that the user can try again.
  ASSERT_TRUE(test::RunUntil([] { return test::IsShown(Window(), "error_info"); }, 60000));
  EXPECT_THAT(test::TextOf(Window(), "error_info"), HasSubstr("网络连接失败"));
  EXPECT_TRUE(Window()->FindControl("re_folder_name")->IsEnabled());
}

TEST_F(FolderWindowsTest, ARuleMovesWhatIsThereAndWhatComes) {
  ListInbox();
  ui::ShowMoveSenderWindow(host_->GetHandle(), account_, "xu@b.example");
  ASSERT_TRUE(Window());
  auto* const folders = Window()->FindControl<ui::ListBox>("box_mailbox_list");
  std::vector<std::string> names;
  for (int i = 0; i < folders->GetCount(); ++i) {
    auto* const row = static_cast<ui::Box*>(folders->GetItemAt(i));
    names.push_back(static_cast<ui::Label*>(row->FindSubControl("lab_text"))->GetText());
    // The click selects the target while the names are being collected, so Return can confirm it
    // afterwards.
    if (names.back() == "Work") test::Click(row);
  }
  EXPECT_THAT(names, testing::AllOf(Contains("Work"), Not(Contains("草稿箱"))));
  test::SavePicture(Window()->GetHandle(), "move_sender_window");
  test::act::Press(platform::kKeyReturn);  // as the button
  ASSERT_TRUE(WaitUntilClosed());
  // Waits for the local store first, then for the server. ListInbox lists the inbox alone, so the
  // store for Work holds just the moved mails, while the server also has "Old": await_moved(1)
  // wants 1 locally and 2 on the server.
  const auto await_moved = [&](size_t count) {
    return test::RunUntil([&] { return client_.ReadStoredMails(account_, "Work").size() == count; }) &&
           test::RunUntil([&] { return server_.ReadMails("anna", "Work").size() == count + 1; }, 30000);
  };
  // "Seats" was listed before the rule existed, so this shows that the rule also works on stored
  // mail.
  EXPECT_TRUE(await_moved(1));
  server_.Deliver("anna", "INBOX", Message("xu@b.example", "Tables"));
  ListInbox();
  EXPECT_TRUE(await_moved(2));
  // "Poster" is what remains, as its sender does not match the rule.
  EXPECT_EQ(client_.ReadStoredMails(account_, "INBOX").size(), 1u);
}

TEST_F(FolderWindowsTest, TheEditorGivesBackWhatARuleSays) {
  using shared::filter::Rule;
  Rule rule;
  rule.conditions = {{1, 0, "a@b.example"}, {1, 1, "c@d.example"}, {3, 0, "Seats"}};
  rule.operations = {{qx::kRuleForward, "e@f.example"}, {qx::kRuleMove, "Work"}, {qx::kRuleStar, ""}};
  // Both flags are set to show that saving from the editor clears them, which is why they are
  // reset in the expected rule below.
  rule.disable = rule.invalid = true;
  std::vector<Rule> saved;
  // The callback runs after edit has returned. It refers to saved, which belongs to the test and
  // outlives the window. The index is handed back unchanged, so the caller knows which rule to
  // replace.
  const auto edit = [&](const Rule& edited) {
    ui::LetterClassificationWindow::Show(account_, 3, edited, [&](int index, const Rule& result) {
      EXPECT_EQ(index, 3);
      saved.push_back(result);
    });
    test::act::Settle();
  };
  edit(rule);
  ASSERT_TRUE(Window());
  test::SavePicture(Window()->GetHandle(), "rule_window");
  EXPECT_EQ(test::TextOf(Window(), "moveto_combo"), "Work");
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  ASSERT_EQ(saved.size(), 1u);
  EXPECT_FALSE(saved[0].disable || saved[0].invalid);
  // Keeps the time of saving out of the comparison, which is about conditions and operations.
  saved[0].timestamp = 0;
  rule.disable = rule.invalid = false;
  EXPECT_EQ(JsonWrite(saved[0].ToJson()), JsonWrite(rule.ToJson()));

  edit(rule);
  auto* const senders = Window()->FindControl<ui::VBox>("box_sender");
  test::Click(static_cast<ui::Box*>(senders->GetItemAt(0))->FindSubControl("item_bt_add"));
  test::act::Settle();
  ASSERT_EQ(senders->GetCount(), 3);
  test::act::Type("new@b.example");
  test::Click(static_cast<ui::Box*>(senders->GetItemAt(2))->FindSubControl("item_bt_remove"));
  test::Click(Window(), "delete_checkbox");
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  ASSERT_EQ(saved.size(), 2u);
  ASSERT_EQ(saved[1].conditions.size(), 3u);
  EXPECT_EQ(saved[1].conditions[0].value + " " + saved[1].conditions[1].value, "new@b.example a@b.example");
  // Choosing deletion drops both the move and the star, so three operations become two.
  ASSERT_EQ(saved[1].operations.size(), 2u) << "what the window does not show stays";
  EXPECT_EQ(saved[1].operations[0].type, qx::kRuleForward);
  EXPECT_EQ(saved[1].operations[1].type, qx::kRuleDelete);

  edit({});
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  // Without conditions the window still closes on OK but does not call back, so the count stays at
  // 2.
  EXPECT_EQ(saved.size(), 2u) << "a rule for no mail";

  edit({});
  // No field is clicked first: the window has to open with the focus in a condition field. The
  // address also gives the rule a condition, without which it would not be saved.
  test::act::Type("c@b.example");
  test::Click(Window(), "markflag_checkbox");
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  ASSERT_EQ(saved.size(), 3u);
  ASSERT_EQ(saved[2].operations.size(), 1u) << "nobody has asked for a move";
  EXPECT_EQ(saved[2].operations[0].type, qx::kRuleStar);
}

TEST_F(FolderWindowsTest, AnotherFolderTakesTheDeletedMail) {
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    info->config.SMTPServerConfig = std::make_shared<entity::SMTPServerConfig>();
  });
  ListServerFolders();  // makes the one for drafts
  // Both ids are kept from before any change, as the roles are swapped between these folders
  // below.
  const std::string drafts = cache::GetMailboxByType(account_, entity::kDrafts).Id;
  const std::string deleted = cache::GetMailboxByType(account_, entity::kDeletedItems).Id;
  ui::ShowMailboxSettingWindow(account_);
  ASSERT_TRUE(Window());
  test::Click(Window(), "combo_deleted");
  test::act::Settle();
  test::SaveScreen("mailbox_setting_window");
  Choose(1);
  EXPECT_EQ(test::TextOf(Window(), "combo_deleted"), "Work");
  test::Click(Window(), "combo_sent");
  test::act::Settle();
  Choose(2);
  // Swaps the two roles while the window is open. On OK, the choice the user made wins, so deleted
  // mail goes to Work, while the untouched drafts role keeps the folder it has just been given.
  EXPECT_TRUE(storage::MailboxUtil::SetDraftAndDeleteMailbox(account_, deleted, drafts));  // as another computer has it
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_EQ(cache::GetMailboxByType(account_, entity::kDeletedItems).Id, "Work");
  EXPECT_EQ(cache::GetMailboxByType(account_, entity::kDrafts).Id, deleted);
  EXPECT_EQ(cache::GetAccountConfig(account_)->SentAutoSaveType, 1);

  ui::ShowMailboxSettingWindow(account_);
  // The window opened while Work held the deleted mail, and then the role changed. Since the user
  // touches nothing, OK must not write the old value back.
  EXPECT_TRUE(storage::MailboxUtil::SetDraftAndDeleteMailbox(account_, drafts, deleted));
  test::Click(Window(), "btn_ok");
  ASSERT_TRUE(WaitUntilClosed());
  EXPECT_EQ(cache::GetMailboxByType(account_, entity::kDeletedItems).Id, deleted);
}

TEST_F(FolderWindowsTest, AggregationRulesAreOrderedAndDeletedOnceSaved) {
  const auto values = [&] {
    std::vector<std::string> texts;
    for (const qx::MailManageRule& rule : cache::GetMailManageRulesCache(account_)->GetRules()) {
      texts.push_back(rule.Value);
    }
    return texts;
  };
  // The times fall from 100 to 98, in step with the order a, b, c. The rule added later has 10 and
  // is expected last.
  cache::MailManageRulesCache::Rules rules(3);
  for (int i = 0; i < 3; ++i) {
    rules[i].Type = i == 0 ? qx::MailManageRule::kSubject : qx::MailManageRule::kSender;
    rules[i].Value = std::string(1, static_cast<char>('a' + i));
    rules[i].ModifyTime = 100 - i;
  }
  cache::GetMailManageRulesCache(account_)->SetRules(rules);
  // Cancel comes first and must leave the rules as they were, because the second round starts from
  // the same a, b, c.
  for (const bool saves : {false, true}) {
    ui::ShowAggregationRulesWindow();
    ASSERT_TRUE(Window());
    auto* const rows = Window()->FindControl<ui::Box>("rule_list");
    // The row is a position, looked up again at each press, since an earlier press may have moved
    // or removed rows.
    const auto press = [&](int row, const char* button) {
      test::Click(static_cast<ui::Box*>(rows->GetItemAt(row))->FindSubControl(button));
      test::act::Settle();
    };
    // The first row cannot go higher, so this changes nothing. Moving it down then gives b, a, c,
    // and deleting row 2 leaves b, a.
    press(0, "btn_prior");
    press(0, "btn_next");
    press(2, "btn_del");
    EXPECT_EQ(rows->GetCount(), 2);
    test::SavePicture(Window()->GetHandle(), "aggregation_rules_window");
    if (saves) {  // another computer has made one meanwhile
      cache::MailManageRulesCache* const cache = cache::GetMailManageRulesCache(account_);
      shared::Json theirs = *cache->ToJsonValue().Find("data");
      theirs.Add(shared::Json::Object{{"Type", 2}, {"Value", "d"}, {"ModifyTime", 10}});
      EXPECT_TRUE(cache->LoadFromJson(shared::Json::Object{{"data", theirs}}));
    }
    test::Click(Window(), saves ? "btn_ok" : "btn_cancel");
    ASSERT_TRUE(WaitUntilClosed());
    // Saving merges instead of overwriting: c stays deleted although the reloaded data still had
    // it, and d survives although the window never showed it.
    EXPECT_EQ(values(), saves ? std::vector<std::string>({"b", "a", "d"}) : std::vector<std::string>({"a", "b", "c"}));
  }
}

}  // namespace
