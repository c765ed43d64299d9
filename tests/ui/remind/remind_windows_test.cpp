/*
 * Checks the windows that remind or inform the user: folder reminders, new features, the privacy
 * notice and the feedback address. Each fixture prepares the stored state or a local service, a
 * test then opens the window, clicks through it and compares what is visible with what the cache,
 * the settings or the service have recorded. Many of these windows are opened by a free function
 * and found again by type with FindOpen, so a test lets one dialog vanish before it looks for the
 * next. Settings set by a test are shared state and are emptied again at its end.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "engine/folders/mailbox_util.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/window/offered_data.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/rich_edit.h"
#include "ui/main_window/main_window.h"
#include "ui/remind/feedback_remind_window.h"
#include "ui/remind/gdpr_notify_window.h"
#include "ui/remind/mailbox_remind_window.h"
#include "ui/remind/new_features_window.h"
#include "ui/skin/skin_window.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Waits until no window of the dialog type is left and gives false if one remains when the waiting
// ends.
bool AwaitNoDialog() {
  return RunUntil([] { return !FindOpen<ui::DialogWindow>(); });
}

// Reminders for folders.

class MailboxRemindTest : public WindowTest {
 protected:
  MailboxRemindTest() {
    // Builds one folder of the account, which as a member is already there when this body runs. A
    // folder refers to its parent by id, with an empty string at the top, and type 0 makes one
    // that cannot be selected.
    const auto folder = [this](const char* id, const char* parent, const char* name, int type) {
      return entity::Mailbox{.account_id = lin_,
                             .account_kind = entity::kImap,
                             .Id = id,
                             .Parent = parent,
                             .DisplayName = name,
                             .Type = entity::MailboxType{type},
                             .SyncState = entity::kOnServer,
                             .Selectable = type != 0};
    };
    cache::UpdateMailboxes(lin_, {folder("INBOX", "", "INBOX", 1), folder("Sent", "", "Sent", 3),
                                  folder("a", "", "活动", 20), folder("a/b", "a", "读书会", 20),
                                  folder("[Gmail]", "", "[Gmail]", 0), folder("[Gmail]/c", "[Gmail]", "重要", 20)});
    // Counts how often the settings are sent to the cloud, so that a test can tell one sync from
    // none or several.
    test::FakeServices::Install().cloud->sync_settings = [this] { ++syncs_; };
  }

  void Open() {
    ui::ShowMailboxRemindWindow(host_->GetHandle());
    window_ = FindOpen<ui::MailboxRemindWindow>();
  }
  // Collects the tick boxes in list order. The casts are unchecked and rely on each row being a
  // box whose first child is the tick box. The tests call this anew for each click instead of
  // keeping the pointers.
  std::vector<ui::CheckBox*> Boxes() const {
    std::vector<ui::CheckBox*> boxes;
    const auto* const list = window_->FindControl<ui::ListBox>("mailbox_list");
    for (int i = 0; i < list->GetCount(); ++i) {
      boxes.push_back(static_cast<ui::CheckBox*>(static_cast<ui::Box*>(list->GetItemAt(i))->GetItemAt(0)));
    }
    return boxes;
  }
  // A blank for each level; then "x" ticked, "o" not, "-" disabled.
  std::vector<std::string> Rows() const {
    std::vector<std::string> rows;
    for (const ui::CheckBox* box : Boxes()) {
      // Ticked is asked first, so a box that is both ticked and disabled shows as "x". The left
      // margin is divided by 20 without remainder: 20 to 39 give one blank, less than 20 none.
      const char* const mark = box->IsSelected() ? "x" : box->IsEnabled() ? "o" : "-";
      rows.push_back(std::string(box->GetMargin().left / 20, ' ') + mark + box->GetText());
    }
    return rows;
  }
  void ChooseAccount(int row) { Click(window_->FindControl<ui::ListBox>("account_list")->GetItemAt(row)); }
  // Reads the cache, not the window, and so shows what has really been stored.
  static std::vector<std::string> Reminding(int64_t account) {
    std::vector<std::string> ids;
    for (const entity::Mailbox& mailbox : cache::GetRemindMailboxes(account)) ids.push_back(mailbox.Id);
    return ids;
  }

  const int64_t lin_ = AddAccount("lin@a.example");
  HostWindow* const host_ = HostWindow::Open();
  ui::Window* window_ = nullptr;
  int syncs_ = 0;
};

TEST_F(MailboxRemindTest, ShowsTheFoldersOfTheOnlyAccountAndCancelStoresNothing) {
  Open();
  EXPECT_FALSE(IsShown(window_, "account_list") || IsShown(window_, "splitline"));
  // Names of known folders are translated. Sent and [Gmail] cannot be ticked. The child of "a" is
  // indented, but the child of [Gmail] is not.
  EXPECT_THAT(Rows(), ElementsAre("x收件箱", "-已发送", "o活动", " o读书会", "-[Gmail]", "o重要"));
  Click(Boxes()[2]);
  Click(window_, "open_remind");
  SavePicture(window_->GetHandle(), "mailbox_remind_off");
  Click(window_, "btn_cancel");
  EXPECT_TRUE(AwaitNoDialog());
  // Both the ticked folder and the switch for the whole account were changed in the window, and
  // neither may reach the cache.
  EXPECT_THAT(Reminding(lin_), ElementsAre("INBOX"));
  EXPECT_TRUE(cache::GetAccountConfig(lin_)->RemindNewMails);
  EXPECT_EQ(syncs_, 0);
}

TEST_F(MailboxRemindTest, KeepsTheChoicesOfEachAccountUntilOk) {
  const int64_t shen = AddAccount("shen@b.example");
  Open();
  // Takes the tick from the inbox and gives one to "a/b", the fourth row. Both must outlast the
  // visit to the other account.
  Click(Boxes()[0]);
  Click(Boxes()[3]);
  ChooseAccount(1);
  Click(window_, "open_remind");
  EXPECT_TRUE(IsShown(window_, "fade_mask"));
  // With reminders switched off the mask lies over the folders. Had this click counted, the inbox
  // of the second account would be gone from the list checked at the end.
  Click(Boxes()[0]);  // is not heard
  window_->FindControl("open_remind")->SetFocus();
  // The tab key must skip the covered folders too and reach the button at once.
  act::Press(platform::kKeyTab);
  EXPECT_EQ(window_->GetFocusControl()->GetName(), "btn_ok");
  ChooseAccount(0);
  EXPECT_FALSE(IsShown(window_, "fade_mask"));
  EXPECT_THAT(Rows(), ElementsAre("o收件箱", "-已发送", "o活动", " x读书会", "-[Gmail]", "o重要"));
  SavePicture(window_->GetHandle(), "mailbox_remind");
  EXPECT_THAT(Reminding(lin_), ElementsAre("INBOX"));

  // The window still shows "a" without a tick when this arrives from outside.
  storage::MailboxUtil::SetRemind(lin_, std::nullopt, {{"a", true}});  // as another computer has it by now
  Click(window_, "btn_ok");
  EXPECT_TRUE(AwaitNoDialog());
  // OK stores only what the user changed, not the whole list as shown: the inbox goes, "a/b"
  // comes, and "a" keeps the value it got in the meantime.
  EXPECT_THAT(Reminding(lin_), ElementsAre("a", "a/b"));
  EXPECT_THAT(Reminding(shen), ElementsAre("INBOX"));
  EXPECT_TRUE(cache::GetAccountConfig(lin_)->RemindNewMails);
  EXPECT_FALSE(cache::GetAccountConfig(shen)->RemindNewMails);
  // Two accounts were changed, yet the settings are sent once.
  EXPECT_EQ(syncs_, 1);
}

TEST_F(MailboxRemindTest, FollowsTheFolderTree) {
  const int64_t shen = AddAccount("shen@b.example");
  // Gives the window a list of its own. The unknown account 999 and the folder "gone" are to be
  // passed over without leaving an empty row.
  auto* const window = new ui::MailboxRemindWindow({{.account_id = 999, .Id = "INBOX"},
                                                    {.account_id = shen, .Id = "INBOX"},
                                                    {.account_id = lin_, .Id = "a"},
                                                    {.account_id = lin_, .Id = "gone"},
                                                    {.account_id = lin_, .Id = "INBOX"}},
                                                   lin_);
  ASSERT_TRUE(window->CreateOver(host_->GetHandle()));
  window_ = window;
  // Accounts stand in the order of the list: 999 is dropped, shen gets row 0 and lin row 1, which
  // is chosen because lin was passed as the account to start with.
  EXPECT_EQ(window->FindControl<ui::ListBox>("account_list")->GetCurSel(), 1);
  // Folders keep the order given as well, so "a" comes before the inbox, the reverse of their
  // order in the cache.
  EXPECT_THAT(Rows(), ElementsAre("o活动", "x收件箱"));
}

// What is new.

class NoticesTest : public WindowTest {
 protected:
  // With 7 stored the window for new features still opens. Showing it stores 8, after which it
  // stays away.
  NoticesTest() { ui::SetSysSetting(&config::SysSettingConfigValue::ShowFeaturesWindow, 7); }
};

TEST_F(NoticesTest, TheMainWindowLeadsFromTheCloudPageToTheReminders) {
  cache::GetAppCloudCache()->SetBinding(1, {.openid = "13800000000"});
  cache::GetAppCloudCache()->SetRelateEmails({"lin@a.example", "shen@b.example"});
  ui::MainWindow* const main = ui::GetOrCreateMainWindow();
  main->ShowCloudPage({"lin@a.example", "shen@b.example"});
  bool started = false;  // then the window looks at the cloud account by itself
  main->AfterFirstPaint([&started] { started = true; });
  ASSERT_TRUE(RunUntil([&started] { return started; }));
  EXPECT_TRUE(IsShown(main, "lin@a.example"));
  AddAccount("lin@a.example");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::NewFeaturesWindow>() != nullptr; }));
  Click(FindOpen<ui::NewFeaturesWindow>(), "closebtn");
  // Has to be gone before the next step, which looks for any dialog and would otherwise find this
  // one.
  EXPECT_TRUE(AwaitNoDialog());
  SavePicture(main->GetHandle(), "main_cloud_page");
  Click(main, "btn_go_inbox");
  EXPECT_TRUE(RunUntil([main] { return main->IsMailTabActive(); }));

  // Asking for the cloud page again, now that the mail tab is active, brings up a dialog at once,
  // so it is looked for without waiting.
  main->ShowCloudPage({"shen@b.example"});
  ASSERT_TRUE(FindOpen<ui::DialogWindow>());
  Click(FindOpen<ui::DialogWindow>(), "btn_ok");
  EXPECT_TRUE(AwaitNoDialog());

  main->ShowBottomTip(true);
  Click(main, "btn_remind_open");
  EXPECT_TRUE(FindOpen<ui::MailboxRemindWindow>());
}

TEST_F(NoticesTest, NewFeaturesAreShownOnce) {
  Lock();
  ui::ShowNewFeaturesWindow();
  EXPECT_THAT(GetVisibleWindows(), IsEmpty());
  // While locked the window exists but is not visible. Destroying it unseen must not count as
  // shown, or the calls after Unlock would open nothing.
  FindOpen<ui::NewFeaturesWindow>()->Destroy();  // unseen
  Unlock();

  ui::ShowNewFeaturesWindow();
  // The second call must not open a second window, as the count below shows.
  ui::ShowNewFeaturesWindow();
  ASSERT_EQ(GetVisibleWindows().size(), 1u);
  ui::Window* const window = FindOpen<ui::NewFeaturesWindow>();
  SavePicture(window->GetHandle(), "new_features");
  Click(window, "btn_mx");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::SkinWindow>() && !FindOpen<ui::NewFeaturesWindow>(); }));
  FindOpen<ui::SkinWindow>()->Destroy();
  EXPECT_EQ(ui::GetSysSettingConfig().ShowFeaturesWindow, 8);
  ui::ShowNewFeaturesWindow();
  EXPECT_THAT(GetVisibleWindows(), IsEmpty());
}

TEST_F(NoticesTest, PagesOfFeaturesGoRound) {
  act::SetDpi(144);
  ui::ShowNewFeaturesWindow();
  ui::Window* const window = FindOpen<ui::NewFeaturesWindow>();
  // 144 dpi is one and a half times the usual 96, hence the picture made for 150 percent.
  EXPECT_EQ(window->FindControl("page1")->GetBkImage(), "page1.150.png");
  // The button is made visible by hand so that it can be clicked.
  window->FindControl("btn_prior")->SetVisible(true);
  Click(window, "btn_prior");
  EXPECT_TRUE(IsShown(window, "page3"));
  EXPECT_FALSE(IsShown(window, "page1") || IsShown(window, "btn_mx"));
  // Nothing is clicked any more: the pages move on by themselves, and page3 is followed by page1,
  // just as going back from page1 led to page3.
  EXPECT_TRUE(RunUntil([window] { return IsShown(window, "page1"); }));
}

// Privacy.

class GDPRTest : public WindowTest {
 protected:
  GDPRTest() { protocol::SetServiceEndpoint(protocol::Service::kAppConfig, service_.Url("")); }
  // The answer is set before the window asks for it. If nothing appears the failure is recorded
  // and the result may be null.
  ui::Window* ShowInEu() {
    in_eu_ = true;
    ui::ShowGDPRNotifyWindow();
    EXPECT_TRUE(RunUntil([] { return !GetVisibleWindows().empty(); }, 60000));
    act::Settle();
    return FindOpen<ui::GDPRNotifyWindow>();
  }

  // Declared before the service because its handler uses both: they are ready before the first
  // request and still there while the service shuts down. Being atomic, they can be used from
  // another thread than that of the test.
  std::atomic<bool> in_eu_ = false;
  std::atomic<int> queries_ = 0;
  HttpServer service_{[this](const HttpRequest&) {
    ++queries_;
    // The value is read at each request and closes the JSON text, for example {"code": 200,
    // "data": {"isEu": false}}.
    return HttpAnswer{.body = std::string(R"({"code": 200, "data": {"isEu": )") + (in_eu_ ? "true}}" : "false}}")};
  }};
};

TEST_F(GDPRTest, IsNeverSeenOutsideTheUnion) {
  ui::ShowGDPRNotifyWindow();
  ui::ShowGDPRNotifyWindow();
  // The window exists unseen until the answer is in and then goes away. The check inside the
  // condition runs at every poll, so even a brief appearance would be noticed.
  EXPECT_TRUE(RunUntil(
      [] {
        EXPECT_THAT(GetVisibleWindows(), IsEmpty());
        return !FindOpen<ui::GDPRNotifyWindow>();
      },
      60000));
  // Two calls share one query, and the setting stays on, so the notice is not settled by an answer
  // from outside the Union.
  EXPECT_EQ(queries_, 1);
  EXPECT_TRUE(ui::GetSysSettingConfig().ShowGDPRProtocol);
}

TEST_F(GDPRTest, ComesBackUntilItsButtonIsClicked) {
  ui::Window* const window = ShowInEu();
  SavePicture(window->GetHandle(), "gdpr");
  // None of these keys may close the notice.
  for (const int key : {platform::kKeyTab, platform::kKeyReturn, platform::kKeyEscape}) act::Press(key);
  ASSERT_EQ(GetVisibleWindows().size(), 1u);
  Click(window, "closebtn");
  EXPECT_TRUE(AwaitNoDialog());
  // Closing by closebtn was no consent, so the notice comes again and asks the service a second
  // time. After btn_ok a further call opens nothing and sends no query, which leaves the count at
  // 2.
  Click(ShowInEu(), "btn_ok");
  EXPECT_TRUE(AwaitNoDialog());
  ui::ShowGDPRNotifyWindow();
  EXPECT_FALSE(FindOpen<ui::GDPRNotifyWindow>());
  EXPECT_EQ(queries_, 2);
}

TEST_F(GDPRTest, LinksOpenWebPagesOnly) {
  const std::string opener = profile_ / "xdg-open", opened = profile_ / "opened";
  WriteText(opener, "#!/bin/sh\necho \"$1\" >> " + opened + "\n");
  chmod(opener.c_str(), 0755);
  const Environment environment({{"PATH", profile_.path()}});
  const auto name_pages = [](const std::string& privacy) {
    const auto pages = shared::Json::Object{{"privacy", privacy}, {"legal", "https://b.example/legal"}};
    shared::SetServiceSettings(shared::Json::Object{{"pages", pages}});
  };
  name_pages("https://b.example/privacy");
  ui::Window* const window = ShowInEu();
  const auto click_character = [window](int position) {
    const ui::Point at = window->FindControl<ui::RichEdit>("rchedt_content")->PosFromChar(position);
    act::Click(window->GetHandle(), {at.x + 5, at.y + 8});
  };
  // The window is already open while the address changes, so it is looked up at the click. The web
  // address comes last: once it is in the file, the exact comparison at the end shows whether any
  // of the others was opened too.
  for (const char* address : {"mailto:a@b.example", "file:///etc/passwd", "/bin/sh", "https://b.example/privacy"}) {
    name_pages(address);
    click_character(11);
    click_character(2);  // no link
  }
  EXPECT_TRUE(Becomes([&] { return ReadText(opened); }, testing::EndsWith("privacy\n")));
  click_character(18);
  EXPECT_TRUE(Becomes([&] { return ReadText(opened); }, testing::EndsWith("legal\n")));
  EXPECT_EQ(ReadText(opened), "https://b.example/privacy\nhttps://b.example/legal\n");
  shared::SetServiceSettings({});
}

// Feedback.

TEST_F(NoticesTest, TheAddressForFeedbackIsCopied) {
  shared::Json settings = shared::Json::MakeObject();
  settings.Set("feedback_address", "team@post.example");
  shared::SetServiceSettings(settings);
  const ui::WindowId owner = HostWindow::Open()->GetHandle();
  ui::ShowFeedbackRemindWindow(owner);
  // A second call for the same owner must leave no second window, or the wait for no dialog
  // further down would fail.
  ui::ShowFeedbackRemindWindow(owner);
  ui::Window* const window = FindOpen<ui::FeedbackRemindWindow>();
  SavePicture(window->GetHandle(), "feedback");
  Click(window, "btn_copy");
  EXPECT_EQ(platform::GetClipboard().GetText(), "team@post.example");
  // After copying, the button gives way to btn_success_copy, which closes the window.
  EXPECT_FALSE(IsShown(window, "btn_copy"));
  SavePicture(window->GetHandle(), "feedback_copied");
  Click(window, "btn_success_copy");
  EXPECT_TRUE(AwaitNoDialog());
  ui::ShowFeedbackRemindWindow(owner);
  // Lets the window settle before the key is pressed, as a key goes to whichever window has the
  // focus.
  act::Settle();
  act::Press(platform::kKeyEscape);
  EXPECT_TRUE(AwaitNoDialog());
  shared::SetServiceSettings({});
}

}  // namespace
}  // namespace test
