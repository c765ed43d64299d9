/*
 * Runs the file and folder dialogs for real, with a timer that plays the user. Each dialog call
 * blocks the test until it is answered, so the input has to be arranged before the call. A locked
 * or ending client gets an empty result.
 */
#include "ui/utils/file_dialogs.h"

#include "platform/base/timer.h"
#include "platform/files/files.h"
#include "platform/window/dialogs.h"
#include "tests/ui/support/window_test.h"

namespace shared::win {
namespace {

class FileDialogsTest : public test::WindowTest {
 protected:
  // In the dialog that opens next.
  void WillEnter(const std::string& text) {
    // Fires from the loop that runs inside the dialog. The text is copied, because WillEnter has
    // returned by then.
    user_.Start(0, [text] {
      test::act::Settle();
      test::act::Type(text);
      test::act::Press(platform::kKeyReturn);
    });
  }

  const test::TemporaryFolder folder_;
  const platform::WindowId owner_ = test::HostWindow::Open()->GetHandle();
  platform::Timer user_;
};

TEST_F(FileDialogsTest, TheCallerGetsWholePaths) {
  WillEnter("renamed");
  // The name is typed without an ending; .eml comes from the filter.
  EXPECT_EQ(ShowSaveFileDialog(owner_, "Save", {{"Mail", "*.eml"}}, folder_ / "mail.eml"), folder_ / "renamed.eml");
  test::WriteText(folder_ / "a.txt", "a");
  WillEnter(folder_ / "a.txt");
  EXPECT_EQ(ShowOpenFileDialog(owner_, "Open", {}, true), std::vector{folder_ / "a.txt"});
}

TEST_F(FileDialogsTest, ALockedClientAsksForNoFolder) {
  Lock();
  WillEnter(folder_.path());
  EXPECT_EQ(BrowseForFolder("Folder", folder_.path(), 0), "");
}

TEST_F(FileDialogsTest, TheFolderIsRememberedUnlessOneIsGiven) {
  platform::CreateFolder(folder_ / "first");
  WillEnter(folder_ / "first");
  EXPECT_EQ(BrowseForFolder("Folder", std::nullopt, owner_), folder_ / "first");
  // Types nothing and only presses Return, which accepts the folder the dialog starts in.
  WillEnter("");
  EXPECT_EQ(BrowseForFolder("Folder", folder_.path(), owner_), folder_.path());
  user_.Start(0, [this] { platform::CloseDialogs(owner_); });
  EXPECT_EQ(BrowseForFolder("Folder", std::nullopt, owner_), "");
  WillEnter("");
  // Neither the folder given by the caller nor the closed dialog has replaced the remembered one.
  EXPECT_EQ(BrowseForFolder("Folder", std::nullopt, owner_), folder_ / "first");
}

TEST_F(FileDialogsTest, ALockedClientOpensNone) {
  Lock();
  bool waited = false;
  // A way out if a dialog opens after all: it is closed after 5000 ms and the test fails instead
  // of hanging.
  user_.Start(5000, [&] {
    waited = true;
    platform::CloseDialogs(0);
  });
  EXPECT_EQ(ShowSaveFileDialog(0, "Save", {}, folder_ / "mail.eml"), "");
  EXPECT_FALSE(waited);
}

TEST_F(FileDialogsTest, TheEndOfTheClientEndsTheWait) {
  user_.Start(0, [] { platform::RunLoop::QuitAll(0); });
  EXPECT_TRUE(ShowOpenFileDialog(owner_, "Open", {}).empty());
}

}  // namespace
}  // namespace shared::win
