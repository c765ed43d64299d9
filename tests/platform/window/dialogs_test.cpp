/*
 * Shows file dialogs, answers them with keys as a user would, and counts how often each tells its
 * result: once, however it ends. Open starts one for owner_ and the callback fills answers_ and
 * paths_, with no paths standing for a refusal. The clipboard test puts several formats in at once
 * and reads them back.
 */
#include "platform/window/dialogs.h"

#include "platform/window/offered_data.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

using namespace platform;
using Paths = std::vector<std::string>;

class DialogTest : public WindowTest {
 protected:
  DialogId Open(FileDialogOptions::Kind kind, const std::string& name) {
    const DialogId id = ShowFileDialog(owner_, {.kind = kind, .title = "T", .folder = folder_.path(), .name = name},
                                       [this](Paths paths) {
                                         ++answers_;
                                         paths_ = std::move(paths);
                                       });
    // Lets the dialog come up, so that the keys that follow reach it.
    act::Settle();
    return id;
  }

  TemporaryFolder folder_;
  Recorder client_;
  const WindowId owner_ = CreateWindow(&client_, {.rect = {100, 100, 300, 200}});
  int answers_ = 0;
  Paths paths_;
};

TEST_F(DialogTest, SavesWithExtensionAndAsksBeforeItReplaces) {
  ShowWindow(owner_, Show::kNormal);
  WriteText(folder_ / "old.eml", "old");
  const struct {
    const char* typed;
    std::vector<int> answer;  // keys that answer the question; none: it is not asked
    // The first name is free and gets its extension. The second meets old.eml: Tab and Space reach
    // the button that replaces it. In the third, Space alone refuses, the dialog stays, and
    // closing it yields no paths.
    Paths paths;
  } cases[] = {{"older", {}, {folder_ / "older.eml"}},
               {"old", {kKeyTab, kKeySpace}, {folder_ / "old.eml"}},
               {"old", {kKeySpace}, {}}};
  for (const auto& [typed, answer, paths] : cases) {
    answers_ = 0;
    const DialogId id = Open(FileDialogOptions::kSave, "new.eml");
    act::Type(typed);
    act::Press(kKeyReturn);
    EXPECT_EQ(answers_, answer.empty() ? 1 : 0);
    for (const int key : answer) act::Press(key);
    EXPECT_EQ(answers_, paths.empty() ? 0 : 1);
    // Ends the dialog that is still open after a refusal. For one that has answered it must add
    // nothing, so the count is 1 in each case.
    CloseDialog(id);
    act::Settle();
    EXPECT_EQ(answers_, 1);
    EXPECT_EQ(paths_, paths);
  }
}

TEST_F(DialogTest, AnswersOnceWhenSomebodyElseEndsIt) {
  ShowWindow(owner_, Show::kNormal);
  CloseDialog(Open(FileDialogOptions::kOpen, ""));
  EXPECT_EQ(answers_, 0) << "inside the call that closes it";
  act::Settle();
  EXPECT_EQ(answers_, 1);
  Open(FileDialogOptions::kFolder, "");
  // 0 names no owner, and the dialog of owner_ ends as well.
  CloseDialogs(0);
  act::Settle();
  EXPECT_EQ(answers_, 2);
  Open(FileDialogOptions::kOpenSeveral, "");
  // A dialog also answers when the window it belongs to goes.
  DestroyWindow(owner_);
  act::Settle();
  EXPECT_EQ(answers_, 3);
  EXPECT_EQ(paths_, Paths());
}

TEST_F(WindowTest, ClipboardKeepsEveryFormat) {
  TemporaryFolder folder;
  // Not UTF-8, and with characters that mean something in an address.
  const std::string file = folder / "a b%41#\xE4.txt";
  WriteText(file, "x");
  const auto image = Image::Make(3, 2);
  image->pixels()[4] = 0xFF102030;
  // The second file does not exist and must be missing when the files are read back.
  SetClipboard({.text = "文本", .html = "<b>文本</b>", .files = {file, folder / "gone"}, .image = image});
  const OfferedData data = GetClipboard();
  EXPECT_EQ(data.GetText(), "文本");
  EXPECT_EQ(data.GetHtml(), "<b>文本</b>");
  EXPECT_EQ(data.GetFiles(), Paths{file});
  ASSERT_TRUE(data.GetImage());
  // Pixel 4 of a picture 3 wide is the second in the second row.
  EXPECT_EQ(data.GetImage()->pixels()[4], 0xFF102030);

  // Files alone are no text.
  SetClipboard({.files = {file}});
  EXPECT_FALSE(GetClipboard().Has(DataFormat::kText));
  EXPECT_EQ(GetClipboard().GetText(), "");
  EXPECT_EQ(data.GetText(), "") << "what was offered before is gone";
}

}  // namespace
}  // namespace test
