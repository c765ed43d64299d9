#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/window/testing.h"
#include "tests/engine_harness/client.h"
#include "tests/support/test_support.h"
#include "ui/base/window_ex.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"

namespace test {

namespace act = platform::testing;  // keys, typing, and the pointer at a point

// The whole client with its skins and texts, on a fresh profile and without a window. Windows that a test leaves open
// are destroyed at its end.
class WindowTest : public testing::Test {
 protected:
  WindowTest();
  ~WindowTest() override;
  void TearDown() override;  // the windows go while the members of a derived fixture are still there

  void StartBrowser();  // for windows with a web view; ends with the test. Only the build without sanitizers has one
  // An IMAP account with the default folders whose server does not answer. With a server: see `client_`.
  int64_t AddAccount(const std::string& address);
  static constexpr char kLockCode[] = "2468";
  void Lock();  // by the real lock, which needs an account: adds one when there is none
  void Unlock();

  const TemporaryFolder profile_;
  Client client_;

 private:
  bool has_browser_ = false;
};

// A shown, white window of 600 x 400: the owner of dialogs, the ground of pictures, the home of single controls.
class HostWindow : public ui::WindowEx {
 public:
  static HostWindow* Open(const std::string& root = R"(<Box bkcolor="bk_white" />)", const std::string& id = "");

  std::string GetWindowClassName() const override { return "HostWindow"; }
  std::string GetSkinFolder() const override { return "shadow"; }  // an empty skin, which `root` replaces
  std::string GetSkinFile() const override { return "shadow.xml"; }
};

// The pointer at the middle of a control. A name that is not there, or not visible, fails the test.
void Click(ui::Window* window, const std::string& name, platform::Button button = platform::Button::kLeft);
void Click(ui::Control* control, platform::Button button = platform::Button::kLeft);
void Hover(ui::Window* window, const std::string& name);
void Hover(ui::Control* control);

bool IsShown(ui::Window* window, const std::string& name);        // the control is there and visible
std::string TextOf(ui::Window* window, const std::string& name);  // of a label, button, check box or edit
std::vector<platform::WindowId> GetVisibleWindows();              // of every kind, also menus and tips

template <class T>
T* FindOpen() {  // the newest window of the class; null
  T* found = nullptr;
  for (ui::WindowEx* window : ui::WindowsManager::GetInstance()->GetWindows()) {
    if (T* one = dynamic_cast<T*>(window)) found = one;
  }
  return found;
}

// Writes <name>.png into the folder that the variable PICTURES names; without it, only paints.
void SavePicture(platform::WindowId window, const std::string& name);
void SaveScreen(const std::string& name);  // all visible windows, as they lie

}  // namespace test
