#include "ui/cloud_page/cloud_page.h"

#include <gmock/gmock.h>

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "tests/ui/support/window_test.h"
#include "ui/cloud_page/add_cloud_email_window.h"
#include "ui/framework/list_box.h"

namespace test {
namespace {

using testing::ElementsAre;

class CloudPageTest : public WindowTest {
 protected:
  CloudPageTest() {
    ui::GetWindowHooks().show_login_window_for_address = [this](auto, auto done, const std::string& address) {
      end_login_ = done;
      asked_.push_back(address);
    };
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
  std::vector<std::string> asked_;
  std::function<void(bool, const std::string&)> end_login_;
};

TEST_F(CloudPageTest, RowsFollowTheLoginsAndTheAccounts) {
  host_->SetPos({50, 20, 750, 580});
  ui::CloudPage* const page = ShowPage({"lin@a.example", "Shen@b.example", "LIN@a.example", "he@c.example"});
  EXPECT_FALSE(IsShown(host_, "btn_go_inbox"));
  Click(host_, "lin@a.example");
  end_login_(false, "lin@a.example");
  end_login_(true, "other@a.example");
  EXPECT_THAT(Rows(host_), ElementsAre("+lin@a.example", "+Shen@b.example", "+he@c.example"));
  end_login_(true, "lin@a.example");
  Click(host_, "lin@a.example");
  Click(host_, "btn_add_email");
  EXPECT_THAT(asked_, ElementsAre("lin@a.example", ""));
  AddAccount("new@d.example");
  end_login_(true, "new@d.example");
  AddAccount("shen@b.example");
  EXPECT_THAT(Rows(host_), ElementsAre("=lin@a.example", "=Shen@b.example", "+he@c.example", "=new@d.example"));
  SavePicture(host_->GetHandle(), "cloud_page");

  bool left = false;
  page->SetGoInboxCallback([&] { left = page->GetParent()->Remove(page); });
  Click(host_, "btn_go_inbox");
  EXPECT_TRUE(RunUntil([&] { return left; }));
  act::Settle();
  end_login_(true, "late@d.example");  // finds no page
}

TEST_F(CloudPageTest, IsClearedByTheLogoutOnly) {
  cache::GetAppCloudCache()->SetBinding(1, {.openid = "13800000000"});
  ShowPage({"lin@a.example"});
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
  for (int i = 0; i < 30; ++i) act::Press(platform::kKeyTab);
  act::Press(platform::kKeyReturn);
  EXPECT_THAT(asked_, ElementsAre("29@a.example"));
  const auto* const list = window->FindControl<ui::ListBox>("email_list");
  EXPECT_LE(window->GetFocusControl()->GetPosWithScrollOffset().bottom, list->GetPos().bottom);
}

TEST_F(CloudPageTest, OffersNothingWithoutALogin) {
  ui::GetWindowHooks().show_login_window_for_address = nullptr;
  ShowPage({"lin@a.example"});
  Click(host_, "lin@a.example");
  EXPECT_THAT(Rows(host_), ElementsAre("lin@a.example"));
  EXPECT_FALSE(IsShown(host_, "btn_add_email"));
}

TEST_F(CloudPageTest, TheWindowComesOnlyWhenSomethingIsLeftToAdd) {
  AddAccount("shen@b.example");
  ui::ShowAddCloudEmailWindow(host_->GetHandle(), {"SHEN@b.example"});
  EXPECT_THAT(GetVisibleWindows(), ElementsAre(host_->GetHandle()));
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::AddCloudEmailWindow>(); }));

  for (int i = 0; i < 2; ++i) ui::ShowAddCloudEmailWindow(host_->GetHandle(), {"lin@a.example", "shen@b.example"});
  ui::Window* const window = FindOpen<ui::AddCloudEmailWindow>();
  EXPECT_EQ(GetVisibleWindows().size(), 2u);
  EXPECT_FALSE(platform::IsEnabled(host_->GetHandle()));
  EXPECT_THAT(Rows(window), ElementsAre("=shen@b.example", "+lin@a.example"));
  SavePicture(window->GetHandle(), "add_cloud_email");
  Click(window, "btn_ok");
  EXPECT_TRUE(RunUntil([this] { return platform::IsEnabled(host_->GetHandle()); }));
}

}  // namespace
}  // namespace test
