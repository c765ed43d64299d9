/*
 * Takes the update window and the box in the corner through a whole update against a local server.
 * Offer publishes a version, Open shows the window, and AwaitPage waits for a page and takes its
 * picture. The updater is shared by the process and keeps its state between windows, so closing or
 * answering one decides what the next one shows. The installer's command line decides whether an
 * installation succeeds.
 */
#include <gmock/gmock.h>

#include "engine/update/quorvane_updater.h"
#include "engine/update/updater_delegate.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/sockets/trust.h"
#include "protocol/config/service_request.h"
#include "shared/service_settings.h"
#include "tests/peers/certificates.h"
#include "tests/peers/update_server.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/popups/mail_notification_window.h"
#include "ui/update/update_msg_box.h"
#include "ui/update/update_window.h"

namespace test {
namespace {

using updater::QuorvaneUpdater;

// The text is pasted into JSON as it stands. The doubled backslash leaves \n for the JSON parser,
// which turns it into the line break.
constexpr char kNews[] =
    "- 邮件可以翻译，译文和原文并排\\n- 日历打开得更快\\n说明 https://example.org/news。\\n其他改进";

class UpdateWindowsTest : public WindowTest {
 protected:
  UpdateWindowsTest() {
    // The updater has to accept the test server: its certificate through the extra CA file, its
    // address through the endpoint, and its signatures through the public key.
    platform::SetExtraCaFile(CertificateAuthority::Get().file());
    protocol::SetServiceEndpoint(protocol::Service::kDownloads, server_.url());
    shared::SetServiceSettings(shared::Json::Object{{"update_key", server_.public_key()}});
  }
  // The words go into the JSON without escaping, so they must hold no quotes or backslashes. The
  // package is read up to 1 << 28 bytes, which is 268,435,456.
  void Offer(const std::string& words) {
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kProgram);
    const auto package = platform::ReadFile(platform::JoinPath(folder, "stand_in_installer"), 1 << 28);
    server_.Offer("9.0.0.1", package.value(),
                  std::string(R"(, "introduction": ")") + kNews + R"(", "cmd_line": ")" + words + "\"");
  }
  ui::UpdateWindow* Open() {
    ui::ShowUpdateWindow();
    return FindOpen<ui::UpdateWindow>();
  }
  bool AwaitPage(const std::string& page) {
    // Looks the window up again in each round. The picture is taken even if the page never came,
    // so a window has to be open.
    const bool shown = RunUntil([&] { return IsShown(FindOpen<ui::UpdateWindow>(), page); });
    SavePicture(FindOpen<ui::UpdateWindow>()->GetHandle(), page);
    return shown;
  }

  UpdateServer server_;
};

TEST_F(UpdateWindowsTest, LeadsFromTheQuestionToTheInstalledVersion) {
  Offer("--register=9.0.0.1");
  ui::UpdateWindow* window = Open();
  EXPECT_TRUE(AwaitPage("update_check"));
  EXPECT_TRUE(AwaitPage("update_introduce"));
  EXPECT_EQ(TextOf(window, "version_offered"), "版本 9.0.0.1，现在是 1.2.3.4");
  EXPECT_THAT(TextOf(window, "re_introduce"), testing::StartsWith("•  邮件可以翻译，译文和原文并排\n•  日历"));
  // Asking again while the window is open gives the same window, not a second one.
  EXPECT_EQ(Open(), window);

  // Nobody wants it: the updater is free again.
  act::Press(platform::kKeyEscape);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::UpdateWindow>(); }));
  // Closing at the question must release the updater; otherwise the next Open could not begin a
  // new check.
  EXPECT_EQ(QuorvaneUpdater::GetInstance()->GetState(), QuorvaneUpdater::kIdle);
  EXPECT_EQ(server_.downloads(), 0);

  window = Open();
  EXPECT_TRUE(AwaitPage("update_introduce"));
  Click(window, "btn_update");
  EXPECT_TRUE(AwaitPage("update_download"));
  // Another window is made active during the download, to prove that the success page does not
  // take the focus.
  HostWindow* const writing = HostWindow::Open();  // he goes on with something else
  writing->ActivateWindow();
  EXPECT_TRUE(AwaitPage("update_success"));
  act::Settle();
  EXPECT_EQ(platform::GetActiveWindow(), writing->GetHandle());
  writing->Destroy();
  window->Destroy();
  // The updater still holds the finished update, so a new window goes straight to the success
  // page.
  Open();  // asks nobody
  EXPECT_TRUE(AwaitPage("update_success"));
}

TEST_F(UpdateWindowsTest, SaysPlainlyWhatWentWrong) {
  const struct {
    std::function<void()> prepare;
    const char *page, *label, *text;
    bool retry;
  } cases[] = {
      {[&] { server_.SetDocument({.code = 404}); }, "update_check_fail", "check_fail_reason", "请检查网络", true},
      {[&] { server_.SetDocument({.body = server_.document() + " "}); }, "update_check_fail", "check_fail_reason",
       "更新文件不可信，没有安装", false},
      {[&] { server_.Offer("1.2.3.4", ""); }, "update_newest", "version_newest", "版本 1.2.3.4", false},
      {[&] { server_.SetDocument({.body = server_.Sign(R"({"sign": ""})")}); }, "update_newest", "version_newest",
       "版本 1.2.3.4", false},
  };
  for (const auto& [prepare, page, label, text, retry] : cases) {
    SCOPED_TRACE(text);
    Offer("");
    prepare();
    ui::UpdateWindow* const window = Open();
    EXPECT_TRUE(AwaitPage(page));
    EXPECT_EQ(TextOf(window, label), text);
    // The button is looked up inside its page, because update_fail has a btn_retry of its own.
    EXPECT_EQ(window->FindSubControlByName(window->FindControl("update_check_fail"), "btn_retry")->IsVisible(), retry);
    window->Destroy();
  }

  // What he has agreed to once is not asked again.
  Offer("--exit=7");
  ui::UpdateWindow* const window = Open();
  EXPECT_TRUE(AwaitPage("update_introduce"));
  Click(window, "btn_update");
  EXPECT_TRUE(AwaitPage("update_fail"));
  EXPECT_EQ(TextOf(window, "fail_reason"), "现在的版本没有受到影响，可以继续使用");
  // Replaces the failing command line before the retry, which then leads to success without the
  // question page.
  Offer("--register=9.0.0.1");
  Click(window->FindSubControlByName(window->FindControl("update_fail"), "btn_retry"));
  EXPECT_TRUE(AwaitPage("update_success"));
  EXPECT_EQ(server_.downloads(), 1);
}

TEST_F(UpdateWindowsTest, TheBoxInTheCornerStaysAboveNewMailUntilItIsAnswered) {
  Offer("");
  ASSERT_TRUE(QuorvaneUpdater::GetInstance()->CheckForUpdate(false));
  // The box is an answer to the updater's question, so the updater has to be waiting before the
  // box is shown.
  ASSERT_TRUE(Becomes([] { return QuorvaneUpdater::GetInstance()->GetState(); }, QuorvaneUpdater::kWaitingForUser));
  ui::ShowUpdateMsgBox(ui::kUpdateInstalledAsWished, "");
  SavePicture(FindOpen<ui::UpdateMsgBox>()->GetHandle(), "box_installed");
  EXPECT_FALSE(IsShown(FindOpen<ui::UpdateMsgBox>(), "re_introduce"));
  ui::ShowUpdateMsgBox(ui::kUpdateOffered, "邮件可以翻译，译文和原文并排\n云附件快满时，可以直接清理空间");
  // Looked up again after the second call, not kept from the first.
  auto* const box = FindOpen<ui::UpdateMsgBox>();
  SavePicture(box->GetHandle(), "box_offer");
  // Kept to prove that the box returns to this place when the mail window has gone.
  const ui::Rect alone = box->GetPos();

  auto* const mail = new ui::MailNotificationWindow(AddAccount("anna@example.org"), {}, false);
  ASSERT_TRUE(mail->CreatePopup());
  mail->ShowAtCorner();
  // Screen coordinates grow downwards, so a bottom at or before the other top means above, without
  // overlap.
  EXPECT_LE(box->GetPos().bottom, mail->GetPos().top);
  SaveScreen("box_above_mail");
  mail->Destroy();
  EXPECT_EQ(box->GetPos(), alone);

  Click(box, "btn_next_time");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::UpdateMsgBox>(); }));
  EXPECT_EQ(QuorvaneUpdater::GetInstance()->GetState(), QuorvaneUpdater::kIdle);
  // Putting it off also stops reminders for this version.
  EXPECT_FALSE(updater::UpdaterDelegate::GetInstance()->ShouldRemind("9.0.0.1"));
}

}  // namespace
}  // namespace test
