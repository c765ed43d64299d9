/*
 * Checks how the compose window handles files too large for the mail itself: they are uploaded to
 * the account's space and the mail carries links to them. The fixture runs a webmail account
 * against the peer services, and the tests steer that peer with orders that slow it down or limit
 * its space. Progress is read from two sides, the cards in the editor page and the links stored in
 * the local draft. One test sends while an upload is running; the other fills the space, deletes a
 * file and tries to send the stale link.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/webmail/request_context_getter.h"
#include "entity/part_kinds.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/mime/message_parser.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/pages/compose_window_support.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/netdisk_clean_item.h"
#include "ui/mail_write_window/netdisk_clean_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"

namespace ui {
namespace {

using testing::HasSubstr;

constexpr char kAnna[] = "anna@mail.example";

// Files that no mail takes, written with an account whose server keeps them.
class HugeFilesTest : public ComposeWindowTest {
 protected:
  void SetUp() override {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<qx::RequestContextGetter>());
    ComposeWindowTest::SetUp();
    account_ = client_.AddAccount(test::MakeWebmailAccount(kAnna, "anna"));
  }
  void TearDown() override {
    ComposeWindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }

  // The size is in units of 1 << 20 bytes, so 60 gives 62,914,560. The file starts with its own
  // name and is padded with zeros, which keeps equally large files distinct.
  std::string MakeFile(const char* name, int64_t megabytes) {
    const std::string path = profile_ / name;
    test::WriteText(path, name);
    std::filesystem::resize_file(path, megabytes << 20);
    return path;
  }
  // Here text is a string id, which also names the picture; just the first nine characters of the
  // looked-up string are compared with the box. Waiting for the box to close keeps a following
  // Answer from finding the same one. A failed ASSERT leaves this helper but not the calling test.
  void Answer(const char* text, const char* button) {
    ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 60000)) << text;
    test::SavePicture(test::FindOpen<MsgBox>()->GetHandle(), text);
    EXPECT_THAT(test::TextOf(test::FindOpen<MsgBox>(), "subject"), HasSubstr(GetStringById(text).substr(0, 9)));
    test::Click(test::FindOpen<MsgBox>(), button);
    ASSERT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));
  }
  std::string ReadCards() { return Eval("[...document.querySelectorAll('.file')].map(e => e.innerText).join('|')"); }
  // Names the large files in the first stored draft that already have a link. A file whose URL is
  // still empty is skipped, so the result shows which uploads the draft knows to be finished.
  // Without a draft the list is empty.
  std::vector<std::string> ReadLinksOfDraft() {
    const entity::MailMetas drafts =
        client_.ReadStoredMails(account_, storage::GetLocalDraftMailboxId({account_, entity::kWebmail}));
    if (drafts.empty()) return {};
    const auto draft = client_.OnDb([&] { return storage::LoadFullMail(account_, drafts[0]->LocalId); });
    std::vector<std::string> names;
    for (const entity::MailAttachmentPtr& file : draft->huge_attachments) {
      const auto* const link = dynamic_cast<const entity::HugeMailAttachment*>(file.get());
      if (link && !link->HudgeAttachUrl.empty()) names.push_back(file->Name);
    }
    return names;
  }

  test::ChannelServices services_;
};

TEST_F(HugeFilesTest, AMailWaitsForItsLargeFilesAndHasTheirLinks) {
  ASSERT_TRUE(WriteMailTo(account_, {{"Ben", "ben@mail.example"}}));
  ASSERT_TRUE(WaitForPage());
  MailWriteWindow* const window = GetWindow();
  TypeInto("rch_edt_sbj", "Films");
  // One question covers the whole batch, though just first.bin is too large; small.txt stays an
  // ordinary attachment, as the received mail shows at the end.
  window->AddAttachments({MakeFile("small.txt", 1), MakeFile("first.bin", 60)});
  Answer("STRID_MAIL_WRITE_ATTACH_OUT_LIMITE_RORAV", "btn_yes");
  ASSERT_TRUE(test::Becomes([&] { return ReadLinksOfDraft(); }, std::vector<std::string>{"first.bin"}, 60000))
      << ReadCards();
  // Slowing the peer now, after first.bin has its link, keeps second.bin unfinished while the send
  // button is pressed.
  services_.Order(R"({"do":"delay","seconds":0.2})");
  window->AddAttachments({MakeFile("second.bin", 55)});
  Answer("STRID_MAIL_WRITE_ATTACH_OUT_LIMITE_RORAV", "btn_yes");
  EXPECT_TRUE(window->NeedsHugeAttachmentsAgain());
  test::SavePicture(window->GetHandle(), "compose_huge");
  test::Click(window, "btnbox_send");
  Answer("STRID_HUGE_ATTACHMENT_UPLOADING", "btn_yes");
  EXPECT_TRUE(test::IsShown(window, "box_auto_send_tips"));
  EXPECT_EQ(ReadLinksOfDraft(), std::vector<std::string>{"first.bin"}) << "the second one is half there";
  // With the delay gone the upload can finish, and the waiting mail should then leave without
  // another click.
  services_.Order(R"({"do":"delay","seconds":0})");
  const std::string ask = R"({"do":"mails","user":"ben@mail.example"})";
  ASSERT_TRUE(test::Becomes([&] { return services_.Order(ask); }, testing::HasSubstr("\"subject\": \"Films\""), 60000));
  // The window is gone once the mail has left, so the saved pointer must not be used from here on.
  EXPECT_FALSE(GetWindow());
  const std::string store = services_.settings_file().substr(0, services_.settings_file().rfind('/')) + "/store";
  std::shared_ptr<entity::Mail> got;
  // Directory order is unspecified, so the mail is picked by its subject after parsing.
  for (const auto& file : std::filesystem::directory_iterator(store + "/ben@mail.example/inbox")) {
    const auto raw = std::make_shared<const std::string>(test::ReadText(file.path()));
    const auto mail = mime::MessageParser::Create(raw, {account_, entity::kWebmail}, profile_.path())->ParseNow();
    if (mail && mail->meta->Subject == "Films") got = mail;
  }
  ASSERT_TRUE(got);
  ASSERT_EQ(got->attachments.size(), 1u);
  EXPECT_EQ(got->attachments[0]->Name, "small.txt");
  const entity::MailContentPtr text = got->FindContent(entity::kHtmlBody);
  ASSERT_TRUE(text);
  // Both large files must appear in the HTML body as links, including the one that was unfinished
  // when sending was requested.
  for (const char* part : {"divBrellinBigAttach", "filename=\"first.bin\"", "filename=\"second.bin\""}) {
    EXPECT_THAT(*text->OrigBody, HasSubstr(part));
  }
}

TEST_F(HugeFilesTest, AFullSpaceIsClearedAndNoMailLeavesWithALinkToWhatWasDeleted) {
  ASSERT_TRUE(WriteMailTo(account_, {{"Ben", "ben@mail.example"}}));
  ASSERT_TRUE(WaitForPage());
  MailWriteWindow* const window = GetWindow();
  // Room for two files but not three: 2 × 62,914,560 = 125,829,120 fits into 150,000,000, while a
  // third makes 188,743,680. The third file therefore brings up two boxes, first the one about its
  // size and then the one about space.
  services_.Order(R"({"do":"huge_space","size":150000000})");
  for (const char* name : {"one.bin", "two.bin", "three.bin"}) {
    window->AddAttachments({MakeFile(name, 60)});
    Answer("STRID_MAIL_WRITE_ATTACH_OUT_LIMITE_RORAV", "btn_yes");
  }
  Answer("STRID_HUGE_ATTACHMENT_SPACE_NOT_ENOUGH", "btn_yes");
  const auto says_full = [&] { return Eval("String(!document.querySelector('.full').hidden)") == "true"; };
  EXPECT_TRUE(says_full());

  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<NetdiskCleanWindow>(); }));
  auto* const list = test::FindOpen<NetdiskCleanWindow>()->FindControl<ListBox>("box_item_list");
  // Just the two files that fitted are listed; the third never reached the space.
  ASSERT_TRUE(test::Becomes([&] { return list->GetCount(); }, 2));
  test::SavePicture(test::FindOpen<NetdiskCleanWindow>()->GetHandle(), "cloud_files");
  test::Click(static_cast<Box*>(list->GetItemAt(0))->FindSubControl("btn_delete"));
  ASSERT_TRUE(test::Becomes([&] { return list->GetCount(); }, 1));
  EXPECT_TRUE(test::RunUntil([&] { return !says_full(); }));
  // Deleting one file leaves 62,914,560 bytes in use, so the refused file fits when retried.
  Eval("document.querySelector('.file.bad [title=重试]').click(); ''");
  // Three links, although one of them now leads to the deleted file: the draft does not drop it by
  // itself. That stale link is what sending has to catch.
  ASSERT_TRUE(test::Becomes([&] { return ReadLinksOfDraft().size(); }, 3, 60000)) << ReadCards();

  test::Click(window, "btnbox_send");
  // Instead of leaving, the mail brings up a tip, and a card reports that its file was deleted
  // from the space.
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ArrowTipWindow>(); }, 20000));
  EXPECT_THAT(ReadCards(), HasSubstr("已从空间删除"));
  const std::string sent = services_.Order(R"({"do":"mails","user":"ben@mail.example"})");
  EXPECT_FALSE(sent.contains("\"subject\": \"one\"")) << sent;
}

}  // namespace
}  // namespace ui
