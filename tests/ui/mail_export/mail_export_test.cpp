/*
 * Exports mails from a local IMAP server to files and into a new mail, and checks what the windows
 * show when the server answers, is slow or is gone. The fixture delivers two mails to each of two
 * users, adds the first as an account and lists its mails, so a test can start with the export.
 * The export manager reports the start of a run through started_, which opens the progress window.
 * Tests that need failures stop the server after the listing, since the listing itself needs it.
 */
#include "engine/care/mail_export_manager.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/timer.h"
#include "platform/files/files.h"
#include "tests/peers/imap_relay.h"
#include "tests/ui/support/window_test.h"
#include "tests/ui/support/written_mail.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_export/mail_attach_export_window.h"
#include "ui/mail_export/mail_export_window.h"
#include "ui/mail_export/save_mails_as.h"
#include "ui/toast/toast_window.h"

namespace test {
namespace {

constexpr const char *kUser = "anna@example.org", *kSlowUser = "ben@example.org";

class MailExportTest : public WindowTest {
 protected:
  MailExportTest() {
    for (const char* user : {kUser, kSlowUser}) {
      server_.AddUser(user, "secret");
      for (const char* subject : {"one", "two"}) {
        server_.Deliver(user, "INBOX", std::string("Subject: ") + subject + "\r\n\r\nText\r\n");
      }
    }
    qx::NewMailNotifier::GetInstance()->SetPrefetch({});  // what is here could be exported without the server
    account_ = client_.AddIMAPAccount(server_, kUser, "secret");
    mails_ = ListMails(account_);
    platform::CreateFolder(folder_);
    started_.OnMailExportStarted = ui::ShowMailExportWindow;  // as the main window does
  }
  // Waits for the server's answer, so the server has to be running.
  entity::MailMetas ListMails(int64_t account) {
    const auto listed = client_.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, qx::kAllMails, 2, listed);
    return std::get<1>(listed.Wait());
  }
  // Must be called before the dialog is opened, as the typing happens from a timer while the
  // dialog is up. If more texts follow, the timer for the next is set before Return is pressed,
  // because that key may open the next dialog at once.
  void WillEnter(const std::vector<std::string>& texts) {  // in the dialogs that open one after the other
    user_.Start(0, [this, texts] {
      act::Settle();
      act::Type(texts.front());
      if (texts.size() > 1) WillEnter({texts.begin() + 1, texts.end()});
      act::Press(platform::kKeyReturn);
    });
  }
  bool Exists(const std::string& name) const { return platform::PathExists(folder_ + "/" + name); }

  Dovecot server_;
  const std::string folder_ = profile_ / "out";
  int64_t account_ = 0;
  entity::MailMetas mails_;
  platform::Timer user_;
  notify::MailExportNotificationDelegate started_;
};

TEST_F(MailExportTest, TheUserChoosesWhere) {
  const auto* const host = HostWindow::Open();
  // For one mail the user names the file and ".eml" is added; for several he names a folder, and
  // the subjects become the file names.
  WillEnter({folder_ + "/mine"});
  ui::SaveMailsAs({mails_[0]}, host->GetHandle());
  EXPECT_TRUE(RunUntil([&] { return Exists("mine.eml"); }));
  WillEnter({folder_});
  ui::SaveMailsAs(mails_, host->GetHandle());
  EXPECT_TRUE(RunUntil([&] { return Exists("one.eml") && Exists("two.eml"); }));
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::ToastWindow>(); }));
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MailExportWindow>(); }));
}

TEST_F(MailExportTest, FailuresAreShownAndANewRunKeepsTheWindow) {
  server_.Kill();
  qx::MailExportManager::GetInstance()->ExportMails(folder_, mails_);
  ASSERT_TRUE(RunUntil([] {
    auto* const window = FindOpen<ui::MailExportWindow>();
    return window && IsShown(window, "btn_yes");
  }));
  // The pointer is used again after the second export, which shows that the new run took over this
  // window and did not open another.
  auto* const window = FindOpen<ui::MailExportWindow>();
  EXPECT_EQ(TextOf(window, "label_tips"), "已导出0封邮件，2封失败");
  SavePicture(window->GetHandle(), "mail_export_failed");
  server_.Start();
  IMAPRelay slow_server(server_.imap_port());
  const entity::MailMetas slow = ListMails(client_.AddIMAPAccount(slow_server.port(), kSlowUser, "secret"));
  // Armed only after the listing, so that the FETCH held up is the one of the export.
  slow_server.Arm({.command = "FETCH", .late = true});
  qx::MailExportManager::GetInstance()->ExportMails(folder_, slow);
  // Waiting for the strike makes sure the export is under way when it is cancelled.
  EXPECT_TRUE(RunUntil([&] { return slow_server.has_struck(); }));
  EXPECT_TRUE(IsShown(window, "btn_cancel"));
  SavePicture(window->GetHandle(), "mail_export");
  Click(window, "btn_cancel");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MailExportWindow>(); }));
}

TEST_F(MailExportTest, WhatIsNotTheServersOwnIsSaidToBeSo) {
  bool fetched = false;
  // The mail is fetched while the server still runs, so the export below can use what is stored
  // locally. The lambda writes to a local variable, which is why the test waits for it.
  qx::FetchMail(account_, mails_[0]->LocalId, false, 1,
                {.fetch_done = [&](const entity::MailPtr&, const shared::ErrorPtr&) { fetched = true; }});
  ASSERT_TRUE(RunUntil([&] { return fetched; }));
  server_.Kill();
  qx::MailExportManager::GetInstance()->ExportMails(folder_, {mails_[0]});
  ASSERT_TRUE(RunUntil([] {
    auto* const window = FindOpen<ui::MailExportWindow>();
    return window && IsShown(window, "label_rebuilt");
  }));
  // The export counts as done, with a note for the one mail that was rebuilt.
  EXPECT_TRUE(TextOf(FindOpen<ui::MailExportWindow>(), "label_rebuilt").starts_with("1封"));
  EXPECT_EQ(TextOf(FindOpen<ui::MailExportWindow>(), "label_tips"), "邮件已导出");
  EXPECT_TRUE(Exists(mails_[0]->Subject + ".eml"));
  SavePicture(FindOpen<ui::MailExportWindow>()->GetHandle(), "mail_export_rebuilt");
}

TEST_F(MailExportTest, MailsBecomeAttachmentsOfANewOne) {
  ui::ExportMailsAsAttachment(account_, mails_);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MailWriteWindow>(); }));
  // The list is taken while the write window is open; the files are read after TakeWrittenMail and
  // have to exist until then.
  const std::vector<std::string> files =
      FindOpen<ui::MailWriteWindow>()->GetWaitingFiles(ui::MailWriteWindow::kListedFile);
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(TakeWrittenMail(), "0");
  // The delivered text begins with this header, and so must the file.
  EXPECT_TRUE(ReadText(files[0]).starts_with("Subject: "));
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MailAttachExportWindow>(); }));

  server_.Kill();
  ui::ExportMailsAsAttachment(account_, {mails_[0]});
  ASSERT_TRUE(RunUntil([] {
    auto* const window = FindOpen<ui::MailAttachExportWindow>();
    return window && IsShown(window, "btn_ok");
  }));
  // With the server gone no mail is written, and the export window stays open with its button.
  EXPECT_EQ(TakeWrittenMail(), "");
  SavePicture(FindOpen<ui::MailAttachExportWindow>()->GetHandle(), "mail_attach_export_failed");
}

}  // namespace
}  // namespace test
