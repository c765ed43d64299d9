/*
 * Gives compose tests a browser with the real page, helpers to write into the window, and local
 * servers to receive what is sent. Text for the body goes through scripts in the page, while
 * subject and recipients go into native fields. SetUp makes the page's files available before a
 * window opens; StartServers is called only by tests that send, the others add an account and set
 * account_ themselves, which the draft helpers read.
 */
#pragma once

#include "engine/pages/web_ui_data_loader.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "tests/platform/web/renderers.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/html_loader.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace ui {

inline constexpr char kUser[] = "anna@example.org";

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
    sending_.emplace(*server_);
    account_ = client_.AddIMAPAccount(*server_, kUser, "secret", &*sending_);
  }

  MailWriteWindow* GetWindow() { return test::FindOpen<MailWriteWindow>(); }
  // Runs the script in the page and waits for its answer. The window must exist. A script ends in
  // a string, often '', and failures come back as words such as "failed", so that a comparison
  // fails instead of crashing.
  std::string Eval(const std::string& script) {
    std::optional<std::string> result;
    auto* const view = dynamic_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0));
    if (!view) return "no page yet";
    view->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  bool WaitForPage() {
    return test::RunUntil([&] { return GetWindow() && Eval("String(!!document.querySelector('.writing'))") == "true"; },
                          30000);
  }
  // The text is placed between single quotes in a script, so it must contain no quote, backslash
  // or line break.
  void TypeText(const std::string& text) {
    Eval("document.querySelector('#text').focus(); document.execCommand('insertText', false, '" + text + "'); ''");
  }
  void TypeInto(const std::string& name, const std::string& text) {
    GetWindow()->FindControl<RichEdit>(name)->SetFocus();
    GetWindow()->FindControl<RichEdit>(name)->ReplaceSel(text, true);
  }
  // Returns what has arrived even when the time runs out, so callers check the size before they
  // index.
  std::vector<test::ReceivedMail> WaitForMails(size_t count) {
    test::RunUntil([&] { return sending_->mails().size() >= count; }, 30000);
    return sending_->mails();
  }
  entity::MailMetas ReadLocalDrafts() {
    return client_.ReadStoredMails(account_, storage::GetLocalDraftMailboxId({account_, entity::kImap}));
  }
  std::string ReadBody(int64_t mail) {
    const auto stored = client_.OnDb([&] { return storage::LoadFullMail(account_, mail); });
    return stored && !stored->contents.empty() ? *stored->contents[0]->OrigBody : "";
  }

  // The sending server is built on this one, so it is declared after it and destroyed before it.
  std::optional<test::Dovecot> server_;
  std::optional<test::SmtpServer> sending_;
  int64_t account_ = 0;
};

}  // namespace ui
