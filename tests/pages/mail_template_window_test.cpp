/*
 * Drives the mail template window with its real pages in a browser: templates are made, changed,
 * saved, recovered and kept when they are deleted elsewhere. SetUp loads the page package first
 * and opens the window last, because the window's view shows those pages. The tests act through
 * native controls and injected script, then poll until the page, the template cache or the draft
 * shows the result. Nothing here can be checked at once, since the page answers asynchronously.
 */
#include <gmock/gmock.h>

#include "ui/mail_template/mail_template_window.h"

#include "engine/cloud/cloud_data_services.h"
#include "engine/pages/web_ui_data_loader.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "tests/platform/web/renderers.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/html_loader.h"
#include "ui/framework/rich_edit.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

class MailTemplateWindowTest : public test::WindowTest {
 protected:
  void SetUp() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    // A failed load ends SetUp here. GoogleTest then skips the test body, so the null window_ and
    // view_ are not used.
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    HtmlLoader::GetInstance()->Reload();
    CreateBuiltinMailTemplates();
    window_ = ShowMailTemplateWindow();
    view_ = static_cast<MailTemplateView*>(window_->FindControl<Box>("cef_browser_box")->GetItemAt(0));
  }

  std::string Eval(const std::string& script) {
    // The optional tells "no answer yet" from an empty answer, which is a legal result: several
    // scripts here end in '' on purpose.
    std::optional<std::string> result;
    view_->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  testing::AssertionResult Shows(const std::string& text) {
    return test::Becomes([&] { return Eval("document.getElementById('text')?.innerText ?? ''"); },
                         testing::HasSubstr(text), 20000);
  }
  // "name: subject" of the user's own ones.
  static std::string List() {
    std::string text;
    // Each template ends in a semicolon, so a comparison with the whole string "Weekly: Minutes;"
    // also proves that there is no other one.
    for (const auto& one : cache::GetMailTemplateCache(0)->GetAllItems()) text += one->name + ": " + one->subject + ";";
    return text;
  }
  void Type(const char* field, const std::string& text) { window_->FindControl<RichEdit>(field)->SetText(text); }
  // Returns false when no box opens. It waits for the box to go away as well, so that a following
  // call cannot find the same box again.
  bool Answer(const char* button) {
    if (!test::RunUntil([] { return test::FindOpen<MsgBox>(); })) return false;
    test::Click(test::FindOpen<MsgBox>(), button);
    return test::RunUntil([] { return !test::FindOpen<MsgBox>(); });
  }

  MailTemplateWindow* window_ = nullptr;
  MailTemplateView* view_ = nullptr;
};

TEST_F(MailTemplateWindowTest, ATemplateIsMadeChangedAndKept) {
  EXPECT_TRUE(Shows("讨论了什么")) << "the example is there from the start";
  test::SavePicture(window_->GetHandle(), "template_example");
  test::Click(window_, "btn_create_template");
  EXPECT_TRUE(Shows("你好"));
  EXPECT_FALSE(window_->FindControl("btn_save_template")->IsEnabled());
  // A lone blank counts as no name: saving must bring up a box instead of storing the template.
  Type("rchedt_template_name", " ");
  Type("rch_edt_sbj", "Minutes");
  test::Click(window_, "btn_save_template");
  EXPECT_TRUE(Answer("btn_yes")) << "it needs a name";
  Type("rchedt_template_name", "Weekly");
  test::Click(window_, "btn_open_show_one_rcpt");
  test::Click(window_, "btn_save_template");
  EXPECT_TRUE(test::Becomes([] { return List(); }, testing::HasSubstr("Weekly: Minutes;")));
  test::SavePicture(window_->GetHandle(), "template_own");

  // A change after saving makes Close ask. "No" must drop it, so "Lost" may not turn up in the
  // list below.
  Type("rch_edt_sbj", "Lost");
  window_->Close();
  EXPECT_TRUE(Answer("btn_no"));
  EXPECT_TRUE(test::RunUntil([] { return !GetMailTemplateWindow(); }));

  // From the store, as after a start.
  for (const auto& one : cache::GetMailTemplateCache(0)->GetAllItems())
    cache::GetMailTemplateCache(0)->RemoveItems({one->uid});
  // The cache was emptied above, so what the list shows next can only come from the store.
  qx::MailTemplateService::Reload(0);
  EXPECT_TRUE(test::Becomes([] { return List(); }, "Weekly: Minutes;"));
}

TEST_F(MailTemplateWindowTest, WhatIsTypedOutlivesItsPageAndTheClient) {
  EXPECT_TRUE(Shows("讨论了什么"));
  Eval("document.getElementById('text').focus(); document.execCommand('insertText', false, 'My words'); ''");
  Type("rch_edt_sbj", "Minutes");
  const auto is_kept = [] {
    const MailTemplatePtr draft = MailTemplateController::GetDraft();
    return draft && draft->content.contains("My words") && draft->subject == "Minutes";
  };
  // The draft is what brings the words back, so the renderers may be killed only after it holds
  // both the text and the subject.
  ASSERT_TRUE(test::RunUntil(is_kept, 20000));
  // With no renderer killed, the next check would pass on the untouched page and prove nothing.
  ASSERT_GT(test::KillRenderers(), 0);
  EXPECT_TRUE(Shows("My words"));
  // In the page that was filled again the caret stands at the start, hence "NewestMy words". The
  // reload follows without waiting for the draft, so words typed just before it must survive too.
  Eval("document.getElementById('text').focus(); document.execCommand('insertText', false, 'Newest'); ''");
  view_->GetBrowser()->Reload();
  EXPECT_TRUE(Shows("NewestMy words")) << "somebody has loaded the page again";

  // Destroy asks no question, unlike Close. The window and its view are gone afterwards, so both
  // pointers are fetched anew.
  window_->Destroy();  // as the end of the session does
  RecoverMailTemplate();
  window_ = GetMailTemplateWindow();
  ASSERT_TRUE(window_);
  view_ = static_cast<MailTemplateView*>(window_->FindControl<Box>("cef_browser_box")->GetItemAt(0));
  EXPECT_TRUE(Shows("My words"));
  EXPECT_EQ(window_->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "Minutes");
  window_->Close();
  EXPECT_TRUE(Answer("btn_no"));
  // Declining to save removes the draft too, so there is nothing left to recover.
  EXPECT_FALSE(MailTemplateController::GetDraft());
}

// The last one: no other takes its place in the window.
TEST_F(MailTemplateWindowTest, ATemplateDeletedElsewhereWhileItIsEditedIsKept) {
  EXPECT_TRUE(Shows("讨论了什么"));
  Type("rch_edt_sbj", "Minutes");
  MailTemplateController::DeleteBuiltin();
  EXPECT_TRUE(Answer("btn_yes"));
  // "Yes" keeps the edited text as one of the user's own templates. Its name is not fixed here,
  // only its subject.
  EXPECT_TRUE(test::Becomes([] { return List(); }, testing::EndsWith(": Minutes;")));
  EXPECT_EQ(window_->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "Minutes");
  EXPECT_TRUE(test::IsShown(window_, "box_edit_template"));
}

}  // namespace
}  // namespace ui
