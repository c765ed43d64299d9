#include "ui/base/window_util.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/utils/mail_windows.h"

#include "tests/ui/support/window_test.h"

namespace test {
namespace {

using WindowUtilTest = WindowTest;

TEST_F(WindowUtilTest, AnchorsAndSizes) {
  HostWindow* const host = HostWindow::Open();
  host->SetPos({100, 100, 301, 201});
  EXPECT_EQ(ui::CalcPopupAnchor(host->GetHandle()), (ui::Rect{200, 150, 200, 150}));
  act::Move(host->GetHandle(), {7, 9});
  EXPECT_EQ(ui::CalcPopupAnchor(0), (ui::Rect{107, 109, 107, 109}));
  const int room = ui::GetMonitorWorkArea(0).width();
  EXPECT_EQ(ui::FitSizeToWorkArea(room, 300), (ui::Size{room * 9 / 10, 300}));
}

TEST_F(WindowUtilTest, TheFocusIsToldWhenItHasSettledAndOnlyToTheLiving) {
  HostWindow *const gone = HostWindow::Open(), *const popup = HostWindow::Open();
  HostWindow* const host = HostWindow::Open(R"(<Box><RichEdit name="field" class="simple normal" /></Box>)");
  std::vector<bool> heard;
  const auto note = [&heard](bool focused) { heard.push_back(focused); };
  ui::FocusDepend::DependOnWindow(host, gone, note);
  ui::FocusDepend::DependOnWindow(gone, popup, note);
  ui::FocusDepend::DependOnControl(host->FindControl("field"), popup, note);
  ui::FocusDepend::DependOnWindow(popup, host, note);
  gone->Destroy();
  host->FindControl("field")->SetFocus();
  EXPECT_TRUE(RunUntil([&] { return heard.size() >= 2; }));
  EXPECT_EQ(heard, (std::vector{true, false}));
}

TEST_F(WindowUtilTest, APastedPictureGoesToItsEditorAndTextToThePage) {
  struct Editor : HostWindow, ui::BitmapPasteTarget {
    void PasteBitmap() override { ++pasted; }
    int pasted = 0;
  };
  auto* const editor = new Editor;
  editor->Create({});
  platform::SetClipboard({.text = "words"});
  EXPECT_FALSE(ui::HandleBitmapPaste(editor->GetHandle()));
  platform::SetClipboard({.image = platform::Image::Make(2, 2)});
  EXPECT_TRUE(ui::HandleBitmapPaste(HostWindow::Open()->GetHandle()));
  EXPECT_TRUE(ui::HandleBitmapPaste(editor->GetHandle()));
  EXPECT_EQ(editor->pasted, 1);
}

TEST_F(WindowUtilTest, AMailHasOneReadWindow) {
  const auto mail = [](int64_t account, int64_t id) {
    return std::make_shared<entity::MailMeta>(entity::MailMeta{.LocalId = id, .account_id = account});
  };
  EXPECT_FALSE(ui::ShowMailTranslationWindow(nullptr, false));
  ui::WindowEx* const first = ui::ShowMailReadWindow(mail(1, 11), false, false);
  ASSERT_TRUE(first);
  EXPECT_NE(ui::ShowMailReadWindow(mail(11, 1), false, false), first);
  act::Settle();
  EXPECT_EQ(ui::ShowMailReadWindow(mail(1, 11), false, false), first);
  act::Settle();
  EXPECT_EQ(platform::GetActiveWindow(), first->GetHandle());
}

}  // namespace
}  // namespace test
