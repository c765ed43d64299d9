/*
 * Builds and clears the client that the window tests run in, and acts on its windows as a user
 * would. WindowTest starts the loop, the skin and the resources, and on its way out resets the
 * global state that would otherwise reach the next test in the same process. The free functions
 * find a control by name, let the loop settle and send pointer input to its middle, or read its
 * text. Failures print the visible windows, and pictures are composed from what the windows have
 * painted.
 */
#include "tests/ui/support/window_test.h"

#include <iostream>

#include "engine/pages/scheme_handler.h"
#include "model/cache/accounts.h"
#include "platform/web/web_engine.h"
#include "platform/window/canvas.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/offered_data.h"
#include "ui/application/connect_windows.h"
#include "ui/base/account_setting.h"
#include "ui/base/sys_setting.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/fields/calendar_settings.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_page/folder_tree_state.h"
#include "ui/remind/new_features_window.h"
#include "ui/skin/ui_resources.h"

namespace test {
namespace {

std::shared_ptr<void> MakeLoop() {
  platform::web::RegisterScheme("quorvane");
  // The shared_ptr<void> hides the type from the client but still destroys the DesktopLoop
  // correctly.
  return std::make_shared<platform::DesktopLoop>();
}

platform::Point CenterOf(const ui::Control* control) {
  // Pending work may still move the control, so the loop settles before its place is read.
  act::Settle();
  const ui::Rect rect = control->GetPosWithScrollOffset();
  return {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
}

std::optional<std::string> FindText(ui::Control* control) {
  // A null control fails all these casts and so ends as nullopt. The two label templates are
  // separate types and each needs its own cast.
  if (auto* edit = dynamic_cast<ui::RichEdit*>(control)) return edit->GetText();
  if (auto* label = dynamic_cast<ui::LabelTemplate<ui::Control>*>(control)) return label->GetText();
  if (auto* label = dynamic_cast<ui::LabelTemplate<ui::Box>*>(control)) return label->GetText();
  return std::nullopt;
}

std::string JoinTexts(ui::Control* control) {
  // Depth first, leaving out an invisible control with all its children. A box with the labels A
  // and B gives " | A | B".
  if (!control || !control->IsVisible()) return {};
  std::string texts = FindText(control).value_or("");
  if (!texts.empty()) texts = " | " + texts;
  auto* const box = dynamic_cast<ui::Box*>(control);
  for (int i = 0; box && i < box->GetCount(); ++i) texts += JoinTexts(box->GetItemAt(i));
  return texts;
}

// With each failure, the windows that are there: often another one has come than the test awaited.
class WindowsAtFailure final : public testing::EmptyTestEventListener {
 public:
  static WindowsAtFailure* Get() {
    static WindowsAtFailure one;
    return &one;
  }
  void OnTestPartResult(const testing::TestPartResult& result) override {
    constexpr size_t kMost = 500;
    // Checks can fail on other threads too, but the windows may be walked on their own thread
    // alone.
    if (!result.failed() || std::this_thread::get_id() != ui_thread_) return;
    for (ui::WindowEx* const window : ui::WindowsManager::GetInstance()->GetWindows()) {
      if (!platform::IsVisible(window->GetHandle())) continue;
      std::cout << "  Open: " << window->GetWindowClassName() << JoinTexts(window->GetRoot()).substr(0, kMost) << "\n";
    }
  }

 private:
  // Taken when Get is first called, which is in the constructor of the first WindowTest.
  const std::thread::id ui_thread_ = std::this_thread::get_id();
};

void SaveWindows(const std::vector<platform::WindowId>& windows, const std::string& name) {
  constexpr int kMargin = 16;
  constexpr uint32_t kDesk = 0xFFD9DFDF;
  act::Settle();
  ui::Rect all;
  for (const platform::WindowId window : windows) all = platform::Unite(all, platform::GetRect(window));
  ASSERT_FALSE(all.empty()) << name;
  // The picture's origin is the corner of this enlarged rectangle. A single window at 100,100 to
  // 700,500 gives 84,84 to 716,516, thus a picture of 632 x 432 with the window at 16,16.
  all = ui::Inflate(all, {kMargin, kMargin, kMargin, kMargin});
  const auto picture = platform::Image::Make(all.width(), all.height());
  {
    platform::Canvas canvas(picture);
    canvas.FillRect({0, 0, all.width(), all.height()}, kDesk);
    // Later windows cover earlier ones, so the order of the list is the stacking order in the
    // picture.
    for (const platform::WindowId window : windows) {
      const platform::ImagePtr one = act::Grab(window);
      if (!one) continue;  // some go by themselves, and on a busy machine meanwhile
      canvas.DrawImage(one, {0, 0, one->width(), one->height()},
                       platform::Offset(platform::GetRect(window), -all.left, -all.top));
    }
  }
  if (const char* folder = getenv("PICTURES")) {
    WriteText(std::string(folder) + "/" + name + ".png", platform::EncodeImage(*picture, platform::ImageType::kPng));
  }
}

}  // namespace

// Members are built in the order of their declaration, so the profile folder exists before the
// client uses it and is removed after the client has gone.
WindowTest::WindowTest() : client_(profile_.path(), MakeLoop) {
  ui::ConnectWindows();
  qx::SelectSkin("");
  qx::InitUIResources();
  // Seen already, or it would take the focus in the middle of a test.
  ui::SetSysSetting(&config::SysSettingConfigValue::ShowFeaturesWindow, ui::NewFeaturesWindow::kFeaturesVersion);
  ui::WindowsManager::GetInstance();
  platform::SetClipboard({});  // of the test before, which may have had the same process
  // The list of listeners owns what is appended and would delete this static object, so the
  // destructor must release it.
  testing::UnitTest::GetInstance()->listeners().Append(WindowsAtFailure::Get());
}

void WindowTest::TearDown() {
  for (const platform::WindowId window : platform::GetWindows()) platform::DestroyWindow(window);
  // Lets the loop handle what the destruction has left behind.
  act::Settle();
}

WindowTest::~WindowTest() {
  testing::UnitTest::GetInstance()->listeners().Release(WindowsAtFailure::Get());
  // Named with its class, as a virtual call would no longer reach a derived fixture here. It takes
  // the windows that have appeared since the first run and does nothing if there are none.
  WindowTest::TearDown();
  ui::GetWindowHooks() = {};
  ui::GetCalendarSettings() = {};
  ui::GetMailWriteConfigs() = {};
  ui::PruneAccountSettings({});
  ui::SetAccountListStatus("");
  act::SetDpi(0);
  // Comes after the windows, so no web view is left when the engine stops.
  if (has_browser_) platform::web::StopEngine();
}

void WindowTest::StartBrowser() {
  has_browser_ =
      platform::web::StartEngine({.gpu = false, .cache_folder = profile_ / "web", .data_folder = profile_ / "web"});
  // Ends this function but not the calling test, which goes on unless it checks for the failure
  // itself.
  ASSERT_TRUE(has_browser_);
  qx::internal::SchemeHandlerFactory::Install();
}

int64_t WindowTest::AddAccount(const std::string& address) {
  auto server = std::make_shared<entity::IMAPServerConfig>();
  server->host = "127.0.0.1";
  server->port = 1;
  server->sslType = entity::ConnectionSecurity::Clear;
  server->user = address;
  server->pass = "secret";
  entity::AccountInfo account;
  // Type and address are kept in both meta and config and have to agree. The name starts as the
  // address.
  account.meta.type = account.config.Type = entity::kImap;
  account.meta.email = account.config.Email = account.meta.name = address;
  account.config.IMAPServerConfig = server;
  return client_.AddAccount(std::move(account));
}

void WindowTest::Lock() {
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  // Each step is taken if its condition is still missing, so a test may lock again after
  // unlocking.
  if (cache::GetAccountIds().empty()) AddAccount("locked@example.org");
  // The locker needs a way to ask for the code. This one shows nothing, so no unlock window gets
  // into the test.
  if (!locker->CanAskForCode()) locker->SetDesktop({.show_unlock_window = [] {}});
  if (!locker->IsEnabled()) locker->EnableLock(kLockCode);
  locker->Start();
  ASSERT_TRUE(locker->IsLocked());
  act::Settle();
}

void WindowTest::Unlock() {
  ASSERT_TRUE(qx::AppLocker::GetInstance()->Unlock(kLockCode, nullptr));
  act::Settle();
}

HostWindow* HostWindow::Open(const std::string& root, const std::string& id) {
  // Not deleted here: the caller gets a plain pointer, and TearDown destroys the window at the
  // latest.
  auto* const window = new HostWindow;
  if (!id.empty()) window->SetWindowId(id);
  window->SetShadowAttached(false);
  window->Create({.rect = {100, 100, 700, 500}});
  window->AttachDialog(ui::WindowBuilder().Create("<Window>" + root + "</Window>", {}, window));
  window->ShowWindow();
  // The layout is done when the caller gets the window, so its controls have their places.
  act::Settle();
  return window;
}

void Click(ui::Window* window, const std::string& name, platform::Button button) {
  // Returns on failure, so the control passed on below is not null.
  ASSERT_TRUE(IsShown(window, name)) << name;
  Click(window->FindControl(name), button);
}

void Click(ui::Control* control, platform::Button button) {
  ASSERT_TRUE(control);
  act::Click(control->GetWindow()->GetHandle(), CenterOf(control), button);
}

void Hover(ui::Window* window, const std::string& name) {
  ASSERT_TRUE(IsShown(window, name)) << name;
  Hover(window->FindControl(name));
}

void Hover(ui::Control* control) {
  ASSERT_TRUE(control);
  act::Move(control->GetWindow()->GetHandle(), CenterOf(control));
}

bool IsShown(ui::Window* window, const std::string& name) {
  const ui::Control* const control = window ? window->FindControl(name) : nullptr;
  return control && control->IsVisible();
}

std::string TextOf(ui::Window* window, const std::string& name) {
  ui::Control* const control = window ? window->FindControl(name) : nullptr;
  const std::optional<std::string> text = FindText(control);
  // A missing control or one without text fails the test but does not stop it; the caller gets an
  // empty string.
  EXPECT_TRUE(text) << "No text in " << name;
  return text.value_or("");
}

std::vector<platform::WindowId> GetVisibleWindows() {
  std::vector<platform::WindowId> windows = platform::GetWindows();
  std::erase_if(windows, [](platform::WindowId window) { return !platform::IsVisible(window); });
  return windows;
}

void SavePicture(platform::WindowId window, const std::string& name) {
  SaveWindows({window}, name);
}

void SaveScreen(const std::string& name) {
  // Settles before the windows are listed, so that those just opening or closing are counted
  // rightly.
  act::Settle();
  SaveWindows(GetVisibleWindows(), name);
}

}  // namespace test
