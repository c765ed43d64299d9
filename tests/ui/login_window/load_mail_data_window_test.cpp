/*
 * Drives the window that moves the client to an existing data folder, by setting a path and
 * clicking the load button. Each test offers folders or profile states that have to stop the move,
 * then mends them and loads again, and last reads the profile file to see which DataPath was
 * written. A folder that is refused leaves its words in lab_error, so the same window can take the
 * next try.
 */
#include "ui/login_window/load_mail_data_window.h"

#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"

namespace test {
namespace {

class LoadMailDataTest : public WindowTest {
 protected:
  static ui::LoadMailDataWindow* Open(ui::LoadMailDataWindow::Mode mode) {
    ui::ShowLoadMailDataWindow(0, mode, {});
    RunUntil([] { return IsShown(FindOpen<ui::LoadMailDataWindow>(), "lmd_select"); }, 30000);
    return FindOpen<ui::LoadMailDataWindow>();
  }
  static void Load(ui::Window* window, const std::string& folder) {
    window->FindControl<ui::RichEdit>("rch_path")->SetText(folder);
    Click(window, "btn_load");
  }
};

TEST_F(LoadMailDataTest, TheClientChangesToAFolderOnlyWhenItsProfileCanBeKept) {
  const std::string profile = shared::GetPath(shared::paths::FILE_PROFILE_INI), old = profile_ / "old";
  ui::Window* window = Open(ui::LoadMailDataWindow::kUseFolder);
  Load(window, old);
  // The folder has not been created yet.
  EXPECT_TRUE(IsShown(window, "lab_error"));
  platform::CreateFolder(old);
  for (const char* name : {"app.db", "calendar.db", "contacts.db"}) WriteText(platform::JoinPath(old, name), "");
  platform::DeletePath(profile, true);
  // A folder under the file's own name can be neither read nor written as a file, whatever rights
  // the user of the test has.
  platform::CreateFolder(profile);  // there, and unreadable
  SavePicture(window->GetHandle(), "load_select");
  Load(window, old);
  EXPECT_TRUE(IsShown(window, "lmd_failure"));
  window->Destroy();

  platform::DeletePath(profile, true);
  // The foreign line shows that the move adds DataPath to the profile and keeps what else is in
  // it.
  WriteText(profile, "Other=1\n");
  Load(window = Open(ui::LoadMailDataWindow::kUseFolder), old);
  EXPECT_TRUE(IsShown(window, "lmd_restart"));
  SavePicture(window->GetHandle(), "load_restart");
  EXPECT_TRUE(ReadText(profile).contains("Other=1") && ReadText(profile).contains("DataPath=" + old));
}

TEST_F(LoadMailDataTest, AFolderOnWhichTheClientWouldNotStartIsRefused) {
  const std::string old = profile_ / "old", data = profile_ / "old/data";
  platform::CreateFolder(data);
  for (const char* name : {"app.db", "calendar.db", "contacts.db"}) WriteText(platform::JoinPath(data, name), "");
  ui::Window* const window = Open(ui::LoadMailDataWindow::kUseFolder);
  // Gives the words of the refusal, or an empty string when lab_error is not shown, so both
  // outcomes can be compared in one way.
  const auto load = [&] {
    Load(window, old);
    return IsShown(window, "lab_error") ? TextOf(window, "lab_error") : "";
  };
  platform::FileLock other_client;
  ASSERT_EQ(other_client.Take(platform::JoinPath(data, "lock")), platform::FileLock::kTaken);
  EXPECT_EQ(load(), ui::GetStringById("STRID_LMD_LOAD_IN_USE"));
  other_client.Release();
  platform::SetReadOnly(platform::JoinPath(data, "calendar.db"), true);
  EXPECT_EQ(load(), ui::GetStringById("STRID_LMD_LOAD_NO_RIGHTS"));
  platform::SetReadOnly(platform::JoinPath(data, "calendar.db"), false);
  EXPECT_EQ(load(), "");
  // The user chose "old", but the path kept is "old/data", where the databases lie.
  EXPECT_TRUE(ReadText(shared::GetPath(shared::paths::FILE_PROFILE_INI)).contains("DataPath=" + data));
}

}  // namespace
}  // namespace test
