/*
 * Checks how rows of mail addresses follow the accounts that exist, in a page inside a host window
 * and in a separate window that offers the same kind of list. Clicks on a row or button open a
 * login window; TakeLogin reads the address it was given and destroys it, so that the next click
 * starts afresh. Rows turns the list into short strings that the tests compare whole, so order,
 * spelling and marks are checked together.
 */
#include "ui/cloud_page/cloud_page.h"

#include <gmock/gmock.h>

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "tests/ui/support/window_test.h"
#include "ui/cloud_page/add_cloud_email_window.h"
#include "ui/framework/list_box.h"
#include "ui/login_window/login_window.h"

namespace test {
namespace {

using testing::ElementsAre;

class CloudPageTest : public WindowTest {
 protected:
  // For which address the login window asks; it is closed.
  static std::string TakeLogin() {
    auto* const login = FindOpen<ui::LoginWindow>();
    // A text instead of an assertion: it differs from "", which means a login window with an empty
    // address field.
    if (!login) return "no login";
    const std::string address = TextOf(login, "account_edit");
    login->Destroy();
    act::Settle();
    return address;
  }

  ui::CloudPage* ShowPage(const std::vector<std::string>& addresses) {
    auto* const page = new ui::CloudPage;
    static_cast<ui::Box*>(host_->GetRoot())->Add(page);
    page->SetEmails(addresses);
    return page;
  }
  // "=": it has its account; "+": it is offered.
  static std::vector<std::string> Rows(ui::Window* window) {
    std::vector<std::string> rows;
    const auto* const list = window->FindControl<ui::ListBox>("email_list");
    for (int i = 0; i < list->GetCount(); ++i) {
      const auto* const row = static_cast<ui::Box*>(list->GetItemAt(i));
      rows.push_back(std::string(row->FindSubControl("icon_verified")->IsVisible() ? "=" : "") +
                     (row->FindSubControl("btn_add")->IsVisible() ? "+" : "") + row->GetName());
    }
    return rows;
  }

  HostWindow* const host_ = HostWindow::Open();
};

TEST_F(CloudPageTest, RowsFollowTheLoginsAndTheAccounts) {
  host_->SetPos({50, 20, 750, 580});
  // Four addresses make three rows: the last spelling of lin's differs only in case, and the first
  // one stays.
  ui::CloudPage* const page = ShowPage({"lin@a.example", "Shen@b.example", "LIN@a.example", "he@c.example"});
  EXPECT_FALSE(IsShown(host_, "btn_go_inbox"));
  Click(host_, "lin@a.example");
  EXPECT_EQ(TakeLogin(), "lin@a.example");
  EXPECT_THAT(Rows(host_), ElementsAre("+lin@a.example", "+Shen@b.example", "+he@c.example"));
  Click(host_, "btn_add_email");
  EXPECT_EQ(TakeLogin(), "");
  AddAccount("new@d.example");
  Click(host_, "lin@a.example");
  auto* const login = FindOpen<ui::LoginWindow>();
  ASSERT_TRUE(login);
  // The login began at lin's row but ends with another account, so lin must still be offered and
  // the other address gets a row of its own at the end.
  login->SetAddress("new@d.example");  // another one, which is there already
  act::Type("secret");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>(); }));
  EXPECT_THAT(Rows(host_), ElementsAre("+lin@a.example", "+Shen@b.example", "+he@c.example", "=new@d.example"));
  AddAccount("lin@a.example");
  AddAccount("shen@b.example");
  EXPECT_THAT(Rows(host_), ElementsAre("=lin@a.example", "=Shen@b.example", "+he@c.example", "=new@d.example"));
  SavePicture(host_->GetHandle(), "cloud_page");

  bool left = false;
  // The callback takes the page out of its parent, so the page cannot count on having one after
  // calling it.
  page->SetGoInboxCallback([&] { left = page->GetParent()->Remove(page); });
  Click(host_, "btn_go_inbox");
  EXPECT_TRUE(RunUntil([&] { return left; }));
}

TEST_F(CloudPageTest, IsClearedByTheLogoutOnly) {
  cache::GetAppCloudCache()->SetBinding(1, {.openid = "13800000000"});
  ShowPage({"lin@a.example"});
  // The same notification is sent with and without a binding; only the cache differs. Rows are
  // compared at once, so the page has to react within the call.
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotificationObserver::OnCloudDataChanged);
  EXPECT_THAT(Rows(host_), ElementsAre("+lin@a.example"));
  cache::GetAppCloudCache()->ClearBinding(1);
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotificationObserver::OnCloudDataChanged);
  EXPECT_THAT(Rows(host_), ElementsAre());
}

TEST_F(CloudPageTest, ManyAddressesScrollAndAreReachedByKeys) {
  std::vector<std::string> addresses;
  for (int i = 0; i < 30; ++i) addresses.push_back(std::to_string(i) + "@a.example");
  ui::ShowAddCloudEmailWindow(host_->GetHandle(), addresses);
  act::Settle();
  ui::Window* const window = FindOpen<ui::AddCloudEmailWindow>();
  EXPECT_LT(window->GetPos().height(), 450);
  // The first Tab reaches row 0, so the thirtieth reaches row 29, which must have been scrolled
  // into view.
  for (int i = 0; i < 30; ++i) act::Press(platform::kKeyTab);
  const auto* const list = window->FindControl<ui::ListBox>("email_list");
  EXPECT_LE(window->GetFocusControl()->GetPosWithScrollOffset().bottom, list->GetPos().bottom);
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(TakeLogin(), "29@a.example");
}

TEST_F(CloudPageTest, TheWindowComesOnlyWhenSomethingIsLeftToAdd) {
  AddAccount("shen@b.example");
  ui::ShowAddCloudEmailWindow(host_->GetHandle(), {"SHEN@b.example"});
  EXPECT_THAT(GetVisibleWindows(), ElementsAre(host_->GetHandle()));
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::AddCloudEmailWindow>(); }));

  // The second call must not open a second window: host and one window make two.
  for (int i = 0; i < 2; ++i) ui::ShowAddCloudEmailWindow(host_->GetHandle(), {"lin@a.example", "shen@b.example"});
  ui::Window* const window = FindOpen<ui::AddCloudEmailWindow>();
  EXPECT_EQ(GetVisibleWindows().size(), 2u);
  EXPECT_FALSE(platform::IsEnabled(host_->GetHandle()));
  // Unlike the page, this window puts the address that has its account first.
  EXPECT_THAT(Rows(window), ElementsAre("=shen@b.example", "+lin@a.example"));
  SavePicture(window->GetHandle(), "add_cloud_email");
  Click(window, "btn_ok");
  EXPECT_TRUE(RunUntil([this] { return platform::IsEnabled(host_->GetHandle()); }));
}

}  // namespace
}  // namespace test
