/*
 * Tests what a compose window offers beside plain writing: templates, a separate mail for each
 * recipient, a meeting invitation, and sending again after a part of the recipients was refused.
 * The tests act on the window's controls and on the page within it, then look at the stored
 * drafts, the outbox or the mails a server received. The helpers for typing, waiting and reading
 * drafts come from ComposeWindowTest. The order of steps matters, since a template replaces text
 * without a question only while the user has written none.
 */
#include <gmock/gmock.h>

#include "engine/sending/mail_send_service.h"
#include "model/cache/accounts.h"
#include "storage/calendar/calendar_provider.h"
#include "tests/pages/compose_window_support.h"
#include "tests/support/becomes.h"
#include "ui/mail_template/mail_template_controller.h"
#include "ui/mail_template/mail_template_tree_view.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// What a mail can be begun or sent with, beside its text.
class ComposeOffersTest : public ComposeWindowTest {
 protected:
  // Finds a row by the name it shows and clicks it. Rows without a name label are skipped, and a
  // missing name fails the test instead of clicking something else.
  void Choose(const std::string& name) {
    auto* const list =
        static_cast<MailTemplateTreeview*>(GetWindow()->FindControl<Box>("box_template_list")->GetItemAt(0));
    for (int i = 0; i < list->GetCount(); ++i) {
      Box* const row = static_cast<Box*>(list->GetItemAt(i));
      auto* const label = static_cast<Label*>(row->FindSubControl("lab_template_name"));
      if (label && label->GetText() == name) return test::Click(row);
    }
    ADD_FAILURE() << "no template " << name;
  }
  // The page takes the text over some time after the click, so this polls for up to 20 seconds.
  testing::AssertionResult HasText(const std::string& text) {
    return test::Becomes([&] { return Eval("document.querySelector('#text').innerText"); }, testing::HasSubstr(text),
                         20000);
  }
};

TEST_F(ComposeOffersTest, ATemplateFillsTheMailAndGoesAgain) {
  account_ = AddAccount(kUser);
  cloud::MailTemplate minutes;
  minutes.name = "Minutes";
  minutes.subject = "Minutes of today";
  // The receiver macro in the content is filled from this list, so the "x" in the span becomes
  // "Bert" in the mail.
  minutes.tos = {{"Bert", "bert@example.com"}};
  minutes.content =
      R"(<div>Dear <span class="qx-macro" data-macro="receiver">x</span>, here they are</div>)"
      R"(<img src="data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==">)";
  MailTemplateController::CreateTemplateFrom(minutes);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  MailWriteWindow* const window = GetWindow();
  test::Click(window, "checkbox_mail_template");
  Choose("Minutes");
  EXPECT_TRUE(HasText("Dear Bert, here they are")) << Eval("document.querySelector('#text').innerHTML");
  EXPECT_EQ(window->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "Minutes of today");
  EXPECT_FALSE(window->HasUnsavedChanges()) << "the user has written nothing";
  test::SavePicture(window->GetHandle(), "compose_template");

  TypeText("Mine. ");
  ASSERT_TRUE(test::RunUntil([&] { return window->HasUnsavedChanges(); }));
  // The typed text alone leads to a draft; nobody asks for one to be saved.
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 20000));
  const int64_t id = ReadLocalDrafts()[0]->LocalId;
  const auto draft = client_.OnDb([&] { return storage::LoadFullMail(account_, id); });
  EXPECT_TRUE(draft->contents[0]->OrigBody->contains("cid:")) << "the picture within has become a file of the mail";
  ASSERT_EQ(draft->attachments.size(), 1u);

  Choose("不使用模板");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); })) << "own text would go";
  test::Click(test::FindOpen<MsgBox>(), "btn_no");
  EXPECT_TRUE(HasText("Mine."));
  // The refusal left everything as it was, so the template has to be chosen again to get the
  // question a second time.
  Choose("不使用模板");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }));
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  EXPECT_TRUE(test::RunUntil([&] { return !Eval("document.querySelector('#text').innerText").contains("Mine."); }));
  // The subject had come from the template and goes with it, as the user had not changed it.
  EXPECT_EQ(window->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "");

  // A subject of the user's own is kept: the template brings its text, but "Minutes of today" does
  // not replace "Mine".
  TypeInto("rch_edt_sbj", "Mine");
  Choose("Minutes");
  EXPECT_TRUE(HasText("here they are"));
  EXPECT_EQ(window->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "Mine");
}

TEST_F(ComposeOffersTest, EverybodyGetsHisOwnMailAndTheInvitation) {
  StartServers();
  ASSERT_TRUE(client_.OnDb([&] {
    ical::CalendarMeta calendar{.AccountId = account_, .Privileges = 0x0A};
    return storage::GetCalendarProvider()->AddCalendar(&calendar);
  }));
  ASSERT_TRUE(WriteMailTo(account_, {{"Bert", "bert@example.com"}, {"Carl", "carl@example.com"}}));
  ASSERT_TRUE(WaitForPage());
  MailWriteWindow* const window = GetWindow();
  test::Click(window, "btn_open_show_one_rcpt");
  EXPECT_TRUE(test::IsShown(window, "box_show_one_rcpt"));
  test::Click(window, "btn_meeting");
  EXPECT_TRUE(test::IsShown(window, "box_meeting_edit_page"));
  TypeInto("rch_edt_sbj", "Plans");
  TypeInto("rchedt_location", "Room 12");
  TypeText("Please come");
  test::SavePicture(window->GetHandle(), "compose_meeting");
  test::Click(window, "btnbox_send");
  const std::vector<test::ReceivedMail> mails = WaitForMails(2);
  ASSERT_EQ(mails.size(), 2u);
  // One click on send gives two mails with one recipient each, and the next check makes sure that
  // they are not both for the same person.
  EXPECT_EQ(mails[0].recipients.size(), 1u);
  EXPECT_EQ(mails[1].recipients.size(), 1u);
  EXPECT_NE(mails[0].recipients, mails[1].recipients);
  for (const test::ReceivedMail& mail : mails) {
    EXPECT_TRUE(mail.data.contains("text/calendar") && mail.data.contains("method=REQUEST")) << mail.data;
  }
}

// Although the text has been through the page once more.
TEST_F(ComposeOffersTest, AMailThatBrokeOffReachesOnlyTheOthersWhenItIsOpenedAndSentAgain) {
  StartServers();
  // The server's handler counts while the test reads, hence an atomic.
  std::atomic<int> mails = 0;
  // Plays just enough of SMTP: 354 after DATA, 250 after other commands, and the text is read up
  // to the line with a single dot. The first mail is taken and each later one refused, so of the
  // two separate mails one arrives and one fails. An empty line ends the conversation.
  test::Server strict([&](test::Peer& peer) {
    peer.Write("220 strict\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
      if (line != "DATA") continue;
      while (peer.ReadLine() != ".") continue;
      peer.Write(++mails == 1 ? "250 taken\r\n" : "550 5.7.1 enough for today\r\n");
    }
  });
  const auto set_port = [&](uint16_t port) {
    cache::ChangeAccount(account_, [port](entity::AccountInfo* info) {
      // The configuration is shared through a pointer, so a copy is changed and put in its place;
      // other holders keep seeing the old one.
      auto config = std::make_shared<entity::SMTPServerConfig>(*info->config.SMTPServerConfig);
      config->port = port;
      info->config.SMTPServerConfig = config;
    });
  };
  // Kept so that the second sending can go to the real server again.
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  set_port(strict.port());
  ASSERT_TRUE(WriteMailTo(account_, {{"Bert", "bert@example.com"}, {"Carl", "carl@example.com"}}));
  ASSERT_TRUE(WaitForPage());
  test::Click(GetWindow(), "btn_open_show_one_rcpt");
  test::WriteText(profile_ / "list.txt", "the list");
  GetWindow()->AddAttachments({profile_ / "list.txt"});
  TypeInto("rch_edt_sbj", "Prices");
  TypeText("Here  are ");
  // A link with an ampersand, a picture and the double space above are things a page may write
  // differently when it loads and saves them again. The mail must still count as the one that was
  // partly sent.
  Eval(
      "document.execCommand('insertHTML', false, '<a href=\"http://x.test/?a=1&amp;b=2\">they</a><img "
      "src=\"data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+"
      "M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==\">'); ''");
  test::Click(GetWindow(), "btnbox_send");
  const std::string outbox = storage::GetOutboxMailboxId({account_, entity::kImap});
  // Both attempts must be over, one taken and one refused, before the outbox is read.
  ASSERT_TRUE(test::RunUntil([&] { return mails == 2 && !GetWindow() && !qx::IsSendingMails(); }, 30000));
  ASSERT_EQ(client_.ReadStoredMails(account_, outbox).size(), 1u);

  set_port(port);
  ASSERT_TRUE(EditMail(client_.ReadStoredMails(account_, outbox)[0]->key()));
  ASSERT_TRUE(WaitForPage());
  ASSERT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  // A small edit makes the page hand over its text anew.
  TypeText(" ");
  test::Click(GetWindow(), "btnbox_send");
  ASSERT_TRUE(test::RunUntil([&] { return !GetWindow() && !qx::IsSendingMails(); }, 30000));
  // This server has not seen the first round, which went to the strict one, so a mail for Bert
  // here would be a second copy for him.
  const std::vector<test::ReceivedMail> received = WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].recipients, std::vector<std::string>{"carl@example.com"});
}

}  // namespace
}  // namespace ui
