/*
 * Drives the windows of setup and uninstall as a user would: it opens them, clicks and types into
 * them, and reads what the controls show. The fixture gives them a home folder of their own and a
 * Chinese locale, and loads the skin before a window is created. Jobs run on the setup thread,
 * which just the test of a failed installation starts; it holds that thread back to look at the
 * window while work is pending.
 */
#include <gtest/gtest.h>

#include <map>
#include <semaphore>
#include <sstream>

#include "install/install_service.h"
#include "install/result.h"
#include "platform/base/exit_manager.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/testing.h"
#include "setup/msg_box.h"
#include "setup/setup_thread_manager.h"
#include "setup/setup_ui.h"
#include "setup/setup_window.h"
#include "setup/uninstall_window.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"
#include "ui/framework/framework.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/progress.h"

namespace {

namespace act = platform::testing;
using ui::InstallerWindowRegistry;

// Setup's windows for a user who has nothing yet.
class SetupWindowsTest : public testing::Test {
 protected:
  SetupWindowsTest() { EXPECT_TRUE(installer::LoadSkinPackage()); }
  ~SetupWindowsTest() override {
    // Stopped before the framework goes, so that no job outlives the windows it reports to. Tests
    // that started no thread pass here as well.
    installer::SetupThreadManager::GetInstance()->Stop();
    ui::ShutdownUiFramework();
  }

  // The window is not owned here: a test ends it with Destroy or lets it close itself. Settling
  // before the return gives Click the positions of a window that is shown.
  template <class T>
  T* Open() {
    T* const window = new T;
    EXPECT_TRUE(window->Create({}));
    platform::ShowWindow(window->GetHandle(), platform::Show::kNormal);
    act::Settle();
    return window;
  }
  static void Click(ui::Window* window, const std::string& name) {
    const ui::Control* const control = window->FindControl(name);
    ASSERT_TRUE(control && control->IsVisible()) << name;
    const ui::Rect place = control->GetPos();
    act::Click(window->GetHandle(), {(place.left + place.right) / 2, (place.top + place.bottom) / 2});
  }
  static std::string TextOf(ui::Window* window, const std::string& name) {
    return window->FindControl<ui::Label>(name)->GetText();
  }

  const platform::ExitManager exit_manager_;
  const test::TemporaryFolder home_;
  const test::Environment environment_{{{"HOME", home_.path()},
                                        {"XDG_CONFIG_HOME", {}},
                                        {"XDG_DATA_HOME", {}},
                                        {"XDG_RUNTIME_DIR", home_.path()},
                                        {"LANGUAGE", {}},
                                        {"LANG", "zh_CN.UTF-8"}}};
  platform::DesktopLoop loop_;
};

TEST_F(SetupWindowsTest, AWrongFolderIsExplainedAndNothingIsInstalled) {
  // A plain file here makes file/below a path that no folder can have.
  test::WriteText(home_ / "file", "");
  auto* const window = Open<ui::SetupWindow>();
  auto* const address = window->FindControl<ui::RichEdit>("address");
  EXPECT_EQ(address->GetText(), home_ / ".local/opt/Brellin");
  // Typed text and what the field keeps: blanks around it go, and double slashes become one. All
  // three are refused with the same message.
  for (const auto& [typed, kept] : std::map<std::string, std::string>{
           {"", ""}, {" Brellin ", "Brellin"}, {home_ / "/file//below ", home_ / "file/below"}}) {
    address->SetText(typed);
    Click(window, "btn_install");
    EXPECT_EQ(address->GetText(), kept);
    EXPECT_TRUE(window->FindControl("box_settings")->IsVisible());
    EXPECT_EQ(TextOf(window, "error"), "安装路径不合法，请重新选择");
    EXPECT_FALSE(window->FindControl("box_progress")->IsVisible());
  }
  act::Type("/");
  EXPECT_FALSE(window->FindControl("error")->IsVisible());  // the next key takes it away
  window->Destroy();
}

TEST_F(SetupWindowsTest, InstallsOnlyForWhoAgrees) {
  auto* const window = Open<ui::SetupWindow>();
  // The box starts ticked, so the first click takes consent back and the second gives it again.
  Click(window, "ckb_agree");
  EXPECT_FALSE(window->FindControl("btn_install")->IsEnabled());
  Click(window, "ckb_agree");
  EXPECT_TRUE(window->FindControl("btn_install")->IsEnabled());
  window->Destroy();
}

// The job finds no archive here.
TEST_F(SetupWindowsTest, AFailedInstallationCanBeTriedAgainOrGivenUp) {
  ASSERT_TRUE(installer::SetupThreadManager::GetInstance()->Start());
  auto* const window = Open<ui::SetupWindow>();
  const ui::WeakReference<ui::Window> open(window);
  const auto box = [] { return InstallerWindowRegistry::GetInstance()->FindWindow("MsgBox"); };
  std::binary_semaphore seen(0);  // until then the job does not begin
  // A task put on the setup thread ahead of the job: it waits for the semaphore, and the job
  // behind it waits too. After 30 seconds it gives up, so a failed test does not hang.
  const auto hold = [&seen] {
    installer::SetupThreadManager::GetInstance()->PostTask(
        installer::kSetupThread, [&seen] { EXPECT_TRUE(seen.try_acquire_for(std::chrono::seconds(30))); });
  };
  hold();
  Click(window, "btn_install");
  // The first round answers yes and leads back to the same state with a new job; the second
  // answers no, which closes the window.
  for (const char* answer : {"btn_yes", "btn_no"}) {
    EXPECT_FALSE(window->FindControl("closebtn")->IsVisible());
    act::Close(window->GetHandle());
    ASSERT_TRUE(open);  // not while it works
    seen.release();
    ASSERT_TRUE(test::RunUntil([&] { return box() != nullptr; }));
    act::Settle();
    EXPECT_EQ(TextOf(box(), "title"), "提示");
    EXPECT_EQ(installer::InstallService::GetInstance()->status(), installer::kNoArchive);
    const bool again = answer == std::string("btn_yes");
    // The thread must be held before the click, which starts the next job.
    if (again) hold();
    // Watches this very box, since the next round looks up its box by the same name and must not
    // find the old one.
    const ui::WeakReference<ui::Window> answered(box());
    Click(box(), answer);
    ASSERT_TRUE(test::RunUntil([&] { return !answered; }));
    if (again) continue;
    EXPECT_TRUE(test::RunUntil([&] { return !open; }));
  }
}

TEST_F(SetupWindowsTest, ABoxAnswersByButtonsAndKeys) {
  struct {
    int key;
    const char* button;
    int result;
  } const cases[] = {{platform::kKeyEscape, "", 0},
                     {platform::kKeyReturn, "", 1},
                     {0, "btn_close", 0},
                     {0, "", 0},  // by the window manager
                     {0, "btn_yes", 1},
                     {0, "btn_no", 2}};
  for (const auto& [key, button, result] : cases) {
    auto* const box = new ui::MsgBox;
    box->SetTitleById("STRID_TIPS");
    box->SetSubjectById("STRID_SETUP_IS_RUNNING");
    box->SetButtonTexts("STRID_RETRY", "STRID_CANCEL", "");
    std::optional<int> answer;
    box->ShowModal(0, [&](int said) { answer = said; });
    act::Settle();
    EXPECT_FALSE(box->FindControl("btn_cancel")->IsVisible());
    // Without a key the button counts, and without either the window is closed from outside. Yes
    // gives 1, no gives 2, and the ways of closing give 0.
    key ? act::Press(key) : *button ? Click(box, button) : act::Close(box->GetHandle());
    ASSERT_TRUE(test::RunUntil([&] { return answer.has_value(); }));
    EXPECT_EQ(*answer, result) << button << key;
  }
}

TEST_F(SetupWindowsTest, WhoDeletesHisMailIsWarned) {
  auto* const window = Open<ui::UninstallWindow>();
  EXPECT_FALSE(window->FindControl("warning")->IsVisible());
  Click(window, "ckb_local_data");
  EXPECT_TRUE(window->FindControl("warning")->IsVisible());
  EXPECT_EQ(window->GetFocusControl(), window->FindControl("btn_cancel"));
  window->Destroy();
}

TEST_F(SetupWindowsTest, ProgressCountsSmoothlyToWhatTheJobTells) {
  ui::ProgressStrategy progress;
  std::vector<int> shown;
  progress.Start([&](int percent) { shown.push_back(percent); });
  progress.SetTarget(20);
  progress.SetTarget(99);
  progress.SetTarget(40);  // a later one counts
  ASSERT_TRUE(test::Becomes([&] { return shown.size(); }, 40));
  // 1, 2, 3 and so on to 40, without a step left out or told twice.
  for (int i = 0; i < 40; ++i) EXPECT_EQ(shown[i], i + 1);
}

TEST_F(SetupWindowsTest, BothLanguagesHaveTheSameTexts) {
  const auto ids = [](const std::string& language) {
    std::string found, line;
    std::istringstream lines(
        test::ReadText(std::string(getenv("RESOURCES")) + "/setup/lang/" + language + "/gdstrings.ini"));
    while (std::getline(lines, line)) found += line.substr(0, line.find('=')) + "\n";
    return found;
  };
  // Two empty results would be equal as well.
  EXPECT_FALSE(ids("en").empty());
  EXPECT_EQ(ids("en"), ids("zh_CN"));
}

}  // namespace
