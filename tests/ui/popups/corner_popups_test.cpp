#include "platform/base/time.h"
#include "tests/ui/popups/desktop_opener.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/window_util.h"
#include "ui/framework/list_box.h"
#include "ui/popups/attachment_notification_window.h"
#include "ui/popups/attachment_saved_item.h"
#include "ui/toast/message_notification_window.h"

namespace ui {
namespace {

class CornerPopupsTest : public test::WindowTest {
 protected:
  AttachmentNotificationWindow* Save(const std::string& name, const std::string& content = "text") {
    test::WriteText(files_ / name, content);
    AttachmentNotificationWindow* const window = ShowAttachmentNotificationWindow();
    window->AddSavedItem(files_ / name);
    test::act::Settle();
    return window;
  }
  // The newest row is number 0. The row must exist, as the result of the lookup is used unchecked.
  static Control* InRow(Window* window, int row, const char* name) {
    return static_cast<Box*>(window->FindControl<ListBox>("box_item_list")->GetItemAt(row))->FindSubControl(name);
  }
  // Both edges keep a distance of 18 from the work area.
  static bool IsInCorner(Window* window) {
    const Rect area = GetMonitorWorkArea(0), place = window->GetPos();
    return place.right == area.right - 18 && place.bottom == area.bottom - 18;
  }

  const test::TemporaryFolder files_;
};

TEST_F(CornerPopupsTest, DocumentsAreOpenedAndWhatWouldRunIsShownInItsFolder) {
  const test::DesktopOpener opener;
  // A true at the end means that the file itself is opened, a false that its folder is. The last
  // ending of the name counts, in capitals as well, as in "invoice.pdf.SH", and so does the
  // content: a script named "notes.txt" or a program named "photo.jpg" is only shown in its
  // folder, while "README" with plain text is opened.
  const std::tuple<std::string, std::string, const char*, bool> cases[] = {
      {"report.pdf", "%PDF-1.4", "btn_open_file", true},
      {"report.pdf", "%PDF-1.4", "btn_open_filepath", false},
      {"setup.exe", "MZ", "btn_open_file", false},
      {"invoice.pdf.SH", "echo", "btn_open_file", false},
      {"invoice.desktop", "[Desktop Entry]\nExec=true\n", "btn_open_file", false},
      {"invoice", "[Desktop Entry]\nExec=true\n", "btn_open_file", false},
      {"invoice.CMD", "calc", "btn_open_file", false},
      {"invoice.com", "\xB4\x09", "btn_open_file", false},
      {"invoice.ps1", "calc", "btn_open_file", false},
      {"invoice.jnlp", "<jnlp/>", "btn_open_file", false},
      {"README", "Hello", "btn_open_file", true},
      {"letter.docx", "PK\3\4", "btn_open_file", true},
      {"notes.txt", "#!/bin/sh\n", "btn_open_file", false},
      {"photo.jpg", "\177ELF", "btn_open_file", false}};
  for (const auto& [name, content, button, opens] : cases) {
    test::Click(Save(name, content), button);
    EXPECT_EQ(opener.Take(), opens ? files_ / name : files_.path()) << name;
    EXPECT_FALSE(test::FindOpen<AttachmentNotificationWindow>()) << "its only row was used";
  }
}

TEST_F(CornerPopupsTest, SavedFilesStackUpToThreeRowsHigh) {
  const test::DesktopOpener opener;
  // One byte more than 1 MiB, which is where the text changes from KB to MB.
  AttachmentNotificationWindow* const window = Save("六月书单海报二校稿.pdf", std::string(1048577, 'x'));
  const int one_row = window->GetPos().height();
  EXPECT_EQ(test::TextOf(window, "lab_size"), "1.0MB");
  // A failed file goes on top as well, but has no button to open it, as there is nothing to open.
  window->AddFailedItem(1, 2, 3, files_ / "座位表.xlsx");
  EXPECT_FALSE(InRow(window, 0, "btn_open_file")->IsVisible());
  window->AddFailedItem(1, 2, 4, files_ / "作者来访的行程，以及一个很长很长很长的文件名.docx");
  EXPECT_TRUE(InRow(window, 0, "btn_open_mail")->IsVisible());
  test::SavePicture(window->GetHandle(), "attachment_popup");

  // Markup, a format pattern and an entity in one name: it must be shown letter by letter, and its
  // %n must not become a line break in the tooltip.
  const std::string hostile = "a<n>b %s%n &amp;.txt";
  EXPECT_EQ(Save(hostile), window);
  EXPECT_EQ(static_cast<Label*>(InRow(window, 0, "lab_name"))->GetText(), hostile);
  EXPECT_FALSE(InRow(window, 0, "lab_name")->GetToolTipText().contains('\n'));
  // There are four rows by now, one saved, two failed and this one, but the window grows to three
  // rows of 60 at most.
  EXPECT_EQ(window->GetPos().height(), one_row + 2 * 60);
  test::Click(InRow(window, 0, "btn_open_filepath"));
  EXPECT_EQ(opener.Take(), files_.path());
  test::Click(InRow(window, 0, "btn_open_mail"));
  // Using a button removes its row. The first click brings four rows to three, which does not
  // change the height, and the second brings them to two.
  EXPECT_EQ(window->GetPos().height(), one_row + 60);
  EXPECT_TRUE(IsInCorner(window));
}

// A file name could tell something to a passer-by, so its popup is made while locked but stays
// hidden. The message about the network is shown at once.
TEST_F(CornerPopupsTest, FileNamesWaitForTheUnlockingAndMessagesDoNot) {
  Lock();
  const WindowId files = Save("secret.pdf")->GetHandle();
  EXPECT_FALSE(platform::IsVisible(files));
  EXPECT_TRUE(platform::IsVisible(ShowMessageNotificationWindow("id", "TOOLTIP_MAIN_NET_BROKEN")->GetHandle()));
  Unlock();
  EXPECT_TRUE(platform::IsVisible(files));
}

TEST_F(CornerPopupsTest, SavedFilesHaveTheirWholeTimeAfterTheUnlocking) {
  Lock();
  const WeakReference window(Save("secret.pdf"));
  // The reference turns empty when the window is destroyed. The time spent locked must not count,
  // so at least ten seconds have to pass after the unlocking.
  EXPECT_FALSE(test::RunUntil([&] { return !window; }, 1500));
  const int64_t unlocked = platform::TicksMs();
  Unlock();
  EXPECT_TRUE(test::RunUntil([&] { return !window; }, 60000));
  EXPECT_GE(platform::TicksMs() - unlocked, 10000);
}

TEST_F(CornerPopupsTest, AMessageStaysUnderThePointerAndThenGoes) {
  test::HostWindow* const elsewhere = test::HostWindow::Open();
  const WeakReference window(ShowMessageNotificationWindow("id", "TOOLTIP_MAIN_PROXY_DISCONNECTED"));
  // A second message with the same id gets the window that is open, and the first text stays in
  // it, as the check below shows.
  EXPECT_EQ(ShowMessageNotificationWindow("id", "TOOLTIP_MAIN_NET_BROKEN"), window.get());
  test::Hover(window->GetRoot());
  EXPECT_EQ(test::TextOf(window.get(), "re_error"), "代理服务器连接失败，请检查代理设置");
  EXPECT_TRUE(IsInCorner(window.get()));
  // The popup must not take the focus from the window in use.
  EXPECT_EQ(platform::GetActiveWindow(), elsewhere->GetHandle());
  test::SavePicture(window->GetHandle(), "message_popup");
  // Longer than the three seconds a message has, so it would be gone but for the pointer. After
  // the pointer leaves, the full time runs again.
  EXPECT_FALSE(test::RunUntil([&] { return !window; }, 4200));
  const int64_t left = platform::TicksMs();
  test::act::Move(elsewhere->GetHandle(), {5, 5});
  EXPECT_TRUE(test::RunUntil([&] { return !window; }, 30000));
  EXPECT_GE(platform::TicksMs() - left, 3000);
}

// Exactly 1 MiB is still given in KB, and ten bytes count as 1 KB. The icon follows the ending
// regardless of case; a dot in the name of a folder is no ending, and "p" is not enough for "ps"
// or "pdf".
TEST(SavedAttachmentTest, HasASizeAndAnIcon) {
  EXPECT_EQ(FormatAttachmentSize(0), "0.0KB");
  EXPECT_EQ(FormatAttachmentSize(10), "1 KB");
  EXPECT_EQ(FormatAttachmentSize(1048576), "1024.0KB");
  EXPECT_EQ(FormatAttachmentSize(3LL << 30), "3.0GB");
  EXPECT_EQ(GetAttachmentIcon("/a/b.ps"), "icon_ps.svg");
  EXPECT_EQ(GetAttachmentIcon("/a/b.pyc"), "icon_exe.svg");
  EXPECT_EQ(GetAttachmentIcon("/a/REPORT.PDF"), "icon_pdf.svg");
  for (const char* path : {"/a/b.p", "/a.pdf/b"}) EXPECT_EQ(GetAttachmentIcon(path), "icon_unknown.svg");
}

}  // namespace
}  // namespace ui
