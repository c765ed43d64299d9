#include "engine/pages/web_ui_data_loader.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/image.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/ui/support/window_test.h"
#include "ui/application/html_loader.h"
#include "ui/framework/box.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"

namespace ui {
namespace {

constexpr char kUser[] = "anna@example.org";

// The whole way of a mail: typed into the page, stored, sent by real servers.
class ComposeWindowTest : public test::WindowTest {
 protected:
  void SetUp() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    HtmlLoader::GetInstance()->Reload();
  }
  void StartServers() {
    server_.emplace();
    server_->AddUser(kUser, "secret");
    postfix_.emplace(*server_);
    account_ = client_.AddIMAPAccount(*server_, kUser, "secret", &*postfix_);
  }

  MailWriteWindow* GetWindow() { return test::FindOpen<MailWriteWindow>(); }
  std::string Eval(const std::string& script) {
    std::optional<std::string> result;
    auto* const view = dynamic_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0));
    view->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  bool WaitForPage() {
    return test::RunUntil([&] { return GetWindow() && Eval("String(!!document.querySelector('.writing'))") == "true"; },
                          30000);
  }
  void TypeText(const std::string& text) {
    Eval("document.querySelector('#text').focus(); document.execCommand('insertText', false, '" + text + "'); ''");
  }
  void TypeInto(const std::string& name, const std::string& text) {
    GetWindow()->FindControl<RichEdit>(name)->SetFocus();
    GetWindow()->FindControl<RichEdit>(name)->ReplaceSel(text, true);
  }
  std::vector<test::ReceivedMail> WaitForMails(size_t count) {
    test::RunUntil([&] { return postfix_->sink().mails().size() >= count; }, 30000);
    return postfix_->sink().mails();
  }
  entity::MailMetas ReadLocalDrafts() {
    return client_.ReadStoredMails(account_, storage::GetLocalDraftMailboxId({account_, entity::kImap}));
  }
  std::string ReadBody(int64_t mail) {
    const auto stored = client_.OnDb([&] { return storage::LoadFullMail(account_, mail); });
    return stored && !stored->contents.empty() ? *stored->contents[0]->OrigBody : "";
  }

  std::optional<test::Dovecot> server_;
  std::optional<test::Postfix> postfix_;
  int64_t account_ = 0;
};

TEST_F(ComposeWindowTest, AMailIsTypedAndSent) {
  if (!test::Postfix::IsAvailable()) GTEST_SKIP() << "Postfix starts as root only";
  StartServers();
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_sbj", "Seats");
  TypeText("Dear Bert");
  TypeInto("rch_edt_rcvr", "bert@example.com");  // which no chip was made of yet
  ASSERT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }));
  test::SavePicture(GetWindow()->GetHandle(), "compose_new");
  test::Click(GetWindow(), "btnbox_send");
  const std::vector<test::ReceivedMail> received = WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].recipients, std::vector<std::string>{"bert@example.com"});
  EXPECT_TRUE(received[0].data.contains("Subject: Seats"));
  EXPECT_TRUE(test::RunUntil([&] { return !GetWindow(); }));
  EXPECT_TRUE(ReadLocalDrafts().empty());
}

}  // namespace
}  // namespace ui
