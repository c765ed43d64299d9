/*
 * Shows a message box over a host window and notes what it tells its callers. Make() prepares a
 * box with three buttons, Show() opens it and turns its result into a number in the notes; link
 * and check box write into the same notes, so their order can be compared. While a box is open its
 * host is disabled, and it has to be enabled again by the time the result arrives. The last test
 * measures the layout.
 */
#include "ui/msgbox/msg_box.h"

#include "engine/accounts/account_life_span.h"
#include "tests/ui/support/window_test.h"

namespace test {
namespace {

using ui::MsgBox;
using Heard = std::vector<std::string>;

class MsgBoxTest : public WindowTest {
 protected:
  MsgBox* Make() {
    auto* const box = new MsgBox;
    box->SetTitleById("STRID_TIPS");
    box->SetSubject("彻底删除选中的邮件？删除后无法恢复。");
    box->SetButtonTexts("STRID_OK", "STRID_CLOUD_MSGBOX_BTN_DELETE", "STRID_CANCEL");
    return box;
  }
  // Clears the notes first, so what a box tells before it is shown would be lost.
  MsgBox* Show(MsgBox* box) {
    heard_.clear();
    box->ShowModal(host_, [this](int result) {
      EXPECT_TRUE(platform::IsEnabled(host_));
      heard_.push_back(std::to_string(result));
    });
    act::Settle();
    return box;
  }

  const platform::WindowId host_ = HostWindow::Open()->GetHandle();
  Heard heard_;
};

// The three buttons give 1, 2 and 3, and the cross gives 0, as Escape does in the next test.
TEST_F(MsgBoxTest, ReportsTheButton) {
  const std::pair<const char*, const char*> cases[] = {
      {"btn_close", "0"}, {"btn_yes", "1"}, {"btn_no", "2"}, {"btn_cancel", "3"}};
  for (const auto& [button, result] : cases) {
    MsgBox* const box = Show(Make());
    EXPECT_FALSE(platform::IsEnabled(host_));
    Click(box, button);
    EXPECT_EQ(heard_, Heard{result});
    EXPECT_FALSE(FindOpen<MsgBox>());
    EXPECT_EQ(platform::GetActiveWindow(), host_);
  }
}

TEST_F(MsgBoxTest, IsAnsweredWithTheKeys) {
  using namespace platform;
  // Return without a Tab answers with the first button. After Tabs it presses the button that has
  // the focus, which is the third one after three of them.
  const std::pair<std::vector<int>, const char*> cases[] = {{{kKeyReturn}, "1"},
                                                            {{kKeyEscape}, "0"},
                                                            {{kKeyTab, kKeyTab, kKeySpace}, "2"},
                                                            {{kKeyTab, kKeyTab, kKeyTab, kKeyReturn}, "3"}};
  for (const auto& [keys, result] : cases) {
    Show(Make());
    for (const int key : keys) act::Press(key);
    EXPECT_EQ(heard_, Heard{result});
  }
  MsgBox* const box = Show(Make());
  // A Return that is held down, perhaps since before the box appeared, must not answer. Nothing is
  // settled between these calls, so the last Return meets a box that Escape has answered already;
  // the result must come once.
  box->OnKey({.key = kKeyReturn, .repeated = true});
  box->OnKey({.key = kKeyEscape});
  box->OnKey({.key = kKeyReturn});
  act::Settle();
  EXPECT_EQ(heard_, Heard{"0"});
}

// The link is heard at its click and does not close the box. A check box left alone tells nothing,
// not even "off".
TEST_F(MsgBoxTest, TheTickComesBeforeTheResultAndTheLinkLeavesItOpen) {
  for (const bool tick : {false, true}) {
    MsgBox* const box = Make();
    box->SetTextLink("", "了解详情", [this] { heard_.push_back("link"); });
    Show(box)->SetCheckBox("", "不再提醒", [this](bool on) { heard_.push_back(on ? "on" : "off"); });
    Click(box, "btn_textlink");
    if (tick) Click(box, "checkbox_item");
    SavePicture(box->GetHandle(), "msgbox_full");
    // The check box was added after the showing, so the box has to make room for it without
    // pushing the link into the buttons.
    EXPECT_LE(box->FindControl("btn_textlink")->GetPos().bottom, box->FindControl("btn_yes")->GetPos().top);
    Click(box, "btn_no");
    EXPECT_EQ(heard_, (tick ? Heard{"link", "on", "2"} : Heard{"link", "2"}));
  }
}

// A box closed from outside was not answered, so no result may be made up for it. The host must be
// enabled again all the same.
TEST_F(MsgBoxTest, IsSilentWhenTheDesktopOrItsAccountClosesIt) {
  act::Close(Show(Make())->GetHandle());
  EXPECT_EQ(heard_, Heard());
  const int64_t account = AddAccount("anna@example.org");
  Show(Make())->CloseOnAccountRemoved();
  const auto removed = client_.Expect<std::function<void(bool)>>();
  qx::AccountLifeSpan::DoRemove(account, true, removed);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<MsgBox>(); }));
  EXPECT_EQ(heard_, Heard());
  EXPECT_TRUE(platform::IsEnabled(host_));
}

TEST_F(MsgBoxTest, FitsItsContent) {
  MsgBox* box = Make();
  // An empty text takes the middle button away.
  box->SetButtonTexts("STRID_CONTACT_MSGBOX_CONFIRM_DELETE", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetCheckBox("", "不再提醒", {});
  const ui::Rect small = Show(box)->GetPos();
  // The box is 380 wide and 172 high around the point 400, 300.
  EXPECT_EQ(small, (ui::Rect{210, 214, 590, 386}));  // in the middle of its owner
  EXPECT_FALSE(IsShown(box, "btn_no") || IsShown(box, "btn_textlink"));
  SavePicture(box->GetHandle(), "msgbox");
  box->Destroy();

  std::string endless;
  for (int i = 0; i < 200; ++i) endless += "服务器的回答很长。";
  box = Make();
  box->SetSubject(endless);
  box->SetIconType(MsgBox::kIconNone);
  EXPECT_LT(Show(box)->GetPos().height(), 520);
  // Without an icon the subject gets 324. With the icon it gets 280, which is the 420 below at 150
  // percent.
  EXPECT_EQ(box->FindControl("subject")->GetWidth(), 324);
  SavePicture(box->GetHandle(), "msgbox_long");
  box->Destroy();

  box = Show(Make());
  // 144 dpi is one and a half times 96, so the width of 380 becomes 570.
  act::SetDpi(144);
  EXPECT_EQ(box->FindControl("subject")->GetWidth(), 420);
  EXPECT_EQ(box->GetPos().width(), 570);
  SavePicture(box->GetHandle(), "msgbox_150");
}

}  // namespace
}  // namespace test
