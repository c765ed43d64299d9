/*
 * Tests the folder column, its pin and the account header on a small hand-made layout instead of a
 * whole mail page. The layout carries just the control names the tests look up, and the object
 * under test works on its root. Setting the column fixed or loose changes both the controls and
 * the stored setting, while expanding and collapsing are for the loose state. The selection is a
 * member that a test may change between calls.
 */
#include "ui/mail_page/mail_page_columns.h"

#include "model/lookup/mailbox_cache_util.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/sys_setting.h"

namespace test {
namespace {

class MailPageColumnsTest : public WindowTest {
 protected:
  // The columns go with their page: their timer looks at its controls.
  void TearDown() override {
    columns_.reset();
    WindowTest::TearDown();
  }

  HostWindow* const host_ = HostWindow::Open(R"(<HBox>
      <VBox name="mail_left" width="230"><Box name="mailbox_bar" height="50"><CheckBox name="ckb_pin" /></Box></VBox>
      <Control name="split_mailbox" width="4" />
      <VBox><Box name="mail_list_top_view" height="50">
        <VBox name="top_view_account"><Label name="account_mailbox" /><Label name="account_email" /></VBox>
        <Box name="top_view_search" /></Box>
      <Box name="mail_list_bar" visible="false" /></VBox></HBox>)");
  ui::MailPageColumns::Selection selection_{.mailbox = cache::GetMailboxByType(AddAccount("lin@a.example"), 1)};
  // The callback reads selection_ at the time of the call, so a later change to is_search is seen
  // without making the columns anew. The optional lets TearDown destroy them early.
  std::optional<ui::MailPageColumns> columns_{std::in_place, static_cast<ui::Box*>(host_->GetRoot()),
                                              [this] { return selection_; }};
};

TEST_F(MailPageColumnsTest, TheHeaderSaysWhereTheUserIsWhileTheColumnIsAway) {
  columns_->SetFixedThreeColumn(true);
  columns_->ShowAccountHeader(selection_);
  EXPECT_EQ(TextOf(host_, "account_mailbox"), "");
  EXPECT_FALSE(IsShown(host_, "mail_list_top_view"));
  EXPECT_TRUE(IsShown(host_, "mail_list_bar"));
  EXPECT_EQ(host_->FindControl("ckb_pin")->GetToolTipText(), "自动收起文件夹栏");

  columns_->SetFixedThreeColumn(false);
  EXPECT_FALSE(ui::GetSysSettingConfig().FixedThreeColumn);
  EXPECT_FALSE(IsShown(host_, "mail_left") || IsShown(host_, "split_mailbox") || IsShown(host_, "top_view_search"));
  EXPECT_TRUE(IsShown(host_, "top_view_account"));
  EXPECT_EQ(TextOf(host_, "account_mailbox") + TextOf(host_, "account_email"), "收件箱lin@a.example");
  EXPECT_EQ(host_->FindControl("ckb_pin")->GetToolTipText(), "固定文件夹栏");

  // Account 999 is unknown here, so the folder name changes while the address from the account
  // before stays.
  columns_->ShowAccountHeader(
      {.mailbox = {.account_id = 999, .Id = "a", .DisplayName = "活动", .Type = entity::kUserFolder}});
  EXPECT_EQ(TextOf(host_, "account_mailbox") + TextOf(host_, "account_email"), "活动lin@a.example");

  selection_.is_search = true;
  columns_->ExpandFolderColumn();
  // Expanding a loose column is for the moment and must not store it as fixed.
  EXPECT_FALSE(ui::GetSysSettingConfig().FixedThreeColumn);
  columns_->CollapseFolderColumn();
  EXPECT_TRUE(IsShown(host_, "top_view_search"));
  EXPECT_FALSE(IsShown(host_, "top_view_account"));
}

TEST_F(MailPageColumnsTest, ThePinOfAPinnedColumnShowsOnlyUnderThePointer) {
  act::Move(host_->GetHandle(), {400, 300});
  columns_->SetFixedThreeColumn(true);
  EXPECT_TRUE(RunUntil([this] { return !IsShown(host_, "ckb_pin"); }));
  // This point lies within the bar, which is 230 wide and 50 high; {400, 300} lies outside it.
  EXPECT_TRUE(columns_->CheckPinHover({100, 20}));
  EXPECT_TRUE(IsShown(host_, "ckb_pin"));
  columns_->CheckPinHover({400, 300});

  columns_->SetFixedThreeColumn(false);
  columns_->ExpandFolderColumn();
  EXPECT_FALSE(columns_->CheckPinHover({400, 300}));
  EXPECT_TRUE(IsShown(host_, "ckb_pin"));
}

}  // namespace
}  // namespace test
