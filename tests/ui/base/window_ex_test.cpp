#include "ui/base/window_ex.h"

#include "engine/accounts/account_life_span.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/timer.h"
#include "platform/window/dialogs.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/rich_edit.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"
#include "ui/toast/toast_window.h"

namespace test {
namespace {

using platform::Show;
using platform::WindowId;
using ui::Rect;
using Windows = std::vector<WindowId>;

constexpr char kRoot[] = R"(<Box bkcolor="bk_white" />)";

class WindowExTest : public WindowTest {
 protected:
  static HostWindow* Make(WindowId owner = 0) {
    auto* const window = new HostWindow;
    window->Create({.owner = owner, .rect = {100, 100, 500, 400}});
    return window;
  }
  static ui::MenuEx* OpenMenu(bool shown_when_locked = false) {
    auto* const menu = new ui::MenuEx;
    menu->SetShownWhenLocked(shown_when_locked);
    menu->Show({{.menu_name = "move", .text = "移动到", .sub_menu = {{.text = "私事"}}}}, {200, 200});
    menu->AdjustPosition();
    return menu;
  }
  ui::WindowsManager* const manager_ = ui::WindowsManager::GetInstance();
};

TEST_F(WindowExTest, OfTwoWithOneIdEachRemovesOnlyItself) {
  HostWindow* const first = HostWindow::Open(kRoot, "same");
  HostWindow::Open(kRoot, "same")->Destroy();
  EXPECT_EQ(manager_->FindWindow<HostWindow>("same"), first);
  HostWindow* const third = HostWindow::Open(kRoot, "same");
  first->Destroy();
  EXPECT_EQ(manager_->FindWindow<HostWindow>("same"), third);
  EXPECT_FALSE(manager_->FindWindow<ui::MsgBox>("same"));
  Make(third->GetHandle());
  EXPECT_EQ(manager_->GetWindowsByName("HostWindow").size(), 2u);
  manager_->DestroyAllWindows();
  EXPECT_TRUE(manager_->GetWindows().empty());
  EXPECT_TRUE(platform::GetWindows().empty());
}

TEST_F(WindowExTest, AnOwnerIsDisabledUntilItsLastDialogIsGone) {
  const WindowId owner = HostWindow::Open()->GetHandle();
  HostWindow *const first = Make(owner), *const second = Make(owner);
  first->ShowAsModal();
  second->ShowAsModal();
  act::Close(owner);
  ASSERT_TRUE(platform::IsWindow(owner));
  first->Destroy();
  EXPECT_FALSE(platform::IsEnabled(owner));
  act::Close(second->GetHandle());
  EXPECT_TRUE(platform::IsEnabled(owner));
  EXPECT_EQ(platform::GetActiveWindow(), owner);
}

TEST_F(WindowExTest, ADialogThatIsWaitedForHoldsItsOwnerAlsoAfterABox) {
  const WindowId owner = HostWindow::Open()->GetHandle();
  auto* const dialog = new HostWindow;
  platform::Timer user;
  user.Start(0, [&] {
    HostWindow* const box = Make(owner);
    box->ShowAsModal();
    box->Destroy();
    EXPECT_FALSE(platform::IsEnabled(owner));
    dialog->Close(7);
  });
  EXPECT_EQ(dialog->ShowModalCentered(owner), 7);
  EXPECT_TRUE(platform::IsEnabled(owner));
}

TEST_F(WindowExTest, AWindowMayRefuseToClose) {
  struct Stubborn : HostWindow {
    bool OnCloseRequest() override { return true; }
  };
  const WindowId owner = HostWindow::Open()->GetHandle();
  auto* const window = new Stubborn;
  const WindowId handle = window->Create({.owner = owner, .rect = {0, 0, 50, 50}});
  window->ShowAsModal();
  act::Close(handle);
  EXPECT_TRUE(platform::IsVisible(handle));
  EXPECT_FALSE(platform::IsEnabled(owner));
}

TEST_F(WindowExTest, GoesWithItsOwnAccountOnly) {
  const int64_t anna = AddAccount("anna@example.org"), ben = AddAccount("ben@example.org");
  const ui::WeakReference<HostWindow> annas(HostWindow::Open()), bens(HostWindow::Open());
  annas->CloseOnAccountEvent(anna);
  bens->CloseOnAccountEvent(anna);
  bens->CloseOnAccountEvent(ben);
  const auto removed = client_.Expect<std::function<void(bool)>>();
  qx::AccountLifeSpan::DoRemove(anna, true, removed);
  removed.Wait();
  EXPECT_TRUE(RunUntil([&] { return !annas; }));
  act::Settle();
  EXPECT_TRUE(bens);
}

TEST_F(WindowExTest, TheCaretComesBackWithTheFocus) {
  HostWindow* const window = HostWindow::Open(R"(<Box><RichEdit name="field" class="simple normal" /></Box>)");
  Click(window, "field");
  HostWindow* const other = HostWindow::Open();
  EXPECT_FALSE(window->GetFocusControl());
  other->Destroy();
  window->ActivateWindow();
  act::Settle();
  act::Type("on");
  EXPECT_EQ(TextOf(window, "field"), "on");
}

TEST_F(WindowExTest, SlidesToItsEndAndIgnoresASecondSlide) {
  HostWindow* const window = HostWindow::Open();
  window->SlideVertically(700, 300, 100);
  window->SlideVertically(0, 50, 100);
  EXPECT_TRUE(RunUntil([&] { return !window->IsSliding(); }));
  EXPECT_EQ(window->GetPos(true), (Rect{100, 300, 700, 700}));
}

TEST_F(WindowExTest, TheShadowLiesAroundTheActiveWindowUnlessItIsMaximised) {
  auto* const window = new HostWindow;
  window->EnableShadow();
  window->Create({.rect = {0, 0, 50, 50}});
  window->GetRoot()->SetBkColor("bk_white");
  window->ShowWindow();
  const auto comes = [](size_t windows) { return Becomes([=] { return GetVisibleWindows().size(); }, windows); };
  ASSERT_TRUE(comes(5));
  window->SetPos({100, 100, 500, 400});
  std::vector<Rect> places;
  for (const WindowId one : GetVisibleWindows()) places.push_back(platform::GetRect(one));
  EXPECT_EQ(
      places,
      (std::vector<Rect>{
          {100, 100, 500, 400}, {82, 100, 100, 400}, {82, 82, 518, 100}, {500, 100, 518, 400}, {82, 400, 518, 418}}));
  SaveScreen("window_shadow");
  window->ShowWindow(true, Show::kMaximized);
  EXPECT_TRUE(comes(1));
  window->ShowWindow(true, Show::kRestore);
  EXPECT_TRUE(comes(5));
  Lock();
  EXPECT_TRUE(GetVisibleWindows().empty());
  Unlock();
  EXPECT_TRUE(comes(5));
  OpenMenu();
  act::Settle();
  EXPECT_EQ(GetVisibleWindows().size(), 6u);
  HostWindow::Open();
  EXPECT_TRUE(comes(2));
}

// The lock.

TEST_F(WindowExTest, TheLockHidesEverythingAndBringsTheWindowsBackAsTheyWere) {
  HostWindow *const large = HostWindow::Open(kRoot, "same"), *const twin = HostWindow::Open(kRoot, "same");
  HostWindow* const closed_meanwhile = HostWindow::Open();
  Make();  // was never shown
  large->ShowWindow(true, Show::kMaximized);
  act::Settle();
  const ui::WeakReference<ui::MenuEx> menu(OpenMenu());
  Hover(menu.get(), "move");
  ASSERT_TRUE(menu->GetSubMenu());
  Lock();
  Lock();
  EXPECT_EQ(GetVisibleWindows(), Windows());
  EXPECT_FALSE(menu);
  closed_meanwhile->ShowWindow(false);
  Unlock();
  EXPECT_EQ(GetVisibleWindows(), (Windows{large->GetHandle(), twin->GetHandle()}));
  EXPECT_EQ(platform::GetState(large->GetHandle()), platform::WindowState::kMaximized);
  EXPECT_EQ(platform::GetState(twin->GetHandle()), platform::WindowState::kNormal);
  EXPECT_EQ(platform::GetActiveWindow(), large->GetHandle());
}

TEST_F(WindowExTest, NothingThatIsOpenedDuringTheLockShows) {
  HostWindow* const host = HostWindow::Open();
  Lock();
  auto* const unlock_window = new HostWindow;
  unlock_window->SetShownWhenLocked(true);
  unlock_window->Create({.rect = {0, 0, 50, 50}});
  unlock_window->ShowWindow();
  act::Settle();

  host->ActivateWindow();
  platform::ShowWindow(host->GetHandle(), Show::kNormal);
  const ui::WeakReference<ui::MenuEx> menu(OpenMenu());
  const ui::WeakReference<ui::ToastWindow> toast(ui::ShowModalToast(0, 0, "STRID_COPY_SUCCESS"));
  auto* const tip = new ui::ArrowTipWindow(ui::ArrowWindow::kLeft, ui::ArrowWindow::kCenter);
  tip->Create({.owner = host->GetHandle()});
  tip->ShowAt({200, 200, 200, 200});
  tip->CloseWindowAfter(0);
  auto* const box = new ui::MsgBox;
  box->ShowModal(host->GetHandle());
  bool cancelled = false;
  platform::ShowFileDialog(0, {}, [&](const std::vector<std::string>& paths) { cancelled = paths.empty(); });
  act::Settle();
  EXPECT_EQ(GetVisibleWindows(), Windows{unlock_window->GetHandle()});
  EXPECT_TRUE(cancelled);
  EXPECT_FALSE(menu);

  const WindowId tray_menu = OpenMenu(true)->GetHandle();
  EXPECT_TRUE(platform::IsVisible(tray_menu));
  toast->FadeOut();
  unlock_window->Destroy();
  platform::DestroyWindow(tray_menu);
  ASSERT_TRUE(RunUntil([&] { return !toast && !FindOpen<ui::ArrowWindow>(); }));
  Unlock();
  EXPECT_EQ(GetVisibleWindows(), (Windows{host->GetHandle(), box->GetHandle()}));
  EXPECT_EQ(platform::GetActiveWindow(), box->GetHandle());
}

TEST_F(WindowExTest, FileDialogsEndOneByOneOrWithTheLock) {
  int first = 0, second = 0;
  const platform::DialogId runner = platform::ShowFileDialog(0, {}, [&](const std::vector<std::string>&) { ++first; });
  platform::ShowFileDialog(0, {}, [&](const std::vector<std::string>&) { ++second; });
  platform::CloseDialog(runner);
  platform::CloseDialog(runner);
  act::Settle();
  EXPECT_EQ(std::pair(first, second), std::pair(1, 0));
  Lock();
  EXPECT_EQ(std::pair(first, second), std::pair(1, 1));
}

TEST_F(WindowExTest, OneFlagChangesAndTheOthersStay) {
  config::SetAppString("SysSetting", R"({"CustomDpi":144,"ShowMailPhoto":false,"ApplySession":"no"})");
  ui::SetSysSetting(&config::SysSettingConfigValue::SkinFuncDot, false);
  const shared::Json stored = shared::JsonRead(config::GetAppString("SysSetting"));
  EXPECT_EQ(stored.members().size(), 17u);
  EXPECT_EQ(stored.Get("CustomDpi", 0), 144);
  const config::SysSettingConfigValue flags = ui::GetSysSettingConfig();
  EXPECT_FALSE(flags.SkinFuncDot || flags.ShowMailPhoto);
  EXPECT_TRUE(flags.ApplySession && flags.EnableSpellCheck);
}

}  // namespace
}  // namespace test
