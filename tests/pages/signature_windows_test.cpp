/*
 * Walks through the windows in which signatures are listed and edited, and follows a signature
 * into the mails that use it. The list and the editor each show a web page of their own, which the
 * tests reach through List and Editor, while the inherited Eval speaks to the page of the compose
 * window. Results are checked in the signature cache, in the account's configuration and in the
 * mail itself. A window has to be open before its page is asked for, since the helpers look it up
 * anew at each call.
 */
#include <gmock/gmock.h>

#include "engine/cloud/cloud_data_services.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/settings/config_service_manager.h"
#include "platform/window/image.h"
#include "tests/pages/compose_window_support.h"
#include "tests/support/becomes.h"
#include "ui/msgbox/msg_box.h"
#include "ui/signature/signature_edit_window.h"
#include "ui/signature/signature_manage_window.h"

namespace ui {
namespace {

class SignatureWindowsTest : public ComposeWindowTest {
 protected:
  void SetUp() override {
    ComposeWindowTest::SetUp();
    account_ = AddAccount(kUser);
    // A small picture of one colour, whose width of 32 later tells that it has loaded in the
    // editor.
    const auto moon = platform::Image::Make(32, 32);
    std::fill_n(moon->pixels(), 32 * 32, 0xFF3366CC);
    test::WriteText(profile_ / "moon.png", platform::EncodeImage(*moon, platform::ImageType::kPng));
  }

  // The web view is the first item of the named box. The cast is not checked, so the box must hold
  // nothing else in that place.
  static CefWebView* PageOf(Window* window, const char* box) {
    return static_cast<CefWebView*>(window->FindControl<Box>(box)->GetItemAt(0));
  }
  static CefWebView* List() { return PageOf(test::FindOpen<SignatureManageWindow>(), "cef_browser_box"); }
  static CefWebView* Editor() { return PageOf(test::FindOpen<SignatureEditWindow>(), "signature_vebview_box"); }
  static std::string Eval(CefWebView* page, const std::string& script) {
    std::optional<std::string> result;
    page->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  // The double negation turns whatever the condition gives into true or false: an element that was
  // found counts as true, and the undefined of a broken ?. chain as false.
  static testing::AssertionResult WaitFor(CefWebView* page, const std::string& condition) {
    return test::Becomes([&] { return Eval(page, "String(!!(" + condition + "))"); }, "true", 20000);
  }
  // The list has one entry more than there are signatures, because the first one means that none
  // is used.
  static bool WaitForItems(int count) {
    return WaitFor(List(), "document.querySelectorAll('.item').length === " + std::to_string(count));
  }
  static void Choose(int item) {
    Eval(List(), "document.querySelectorAll('.item')[" + std::to_string(item) + "].click(); ''");
  }
  // Returns once the editor has closed, so that what was saved can be looked up afterwards.
  static void Save() {
    test::Click(test::FindOpen<SignatureEditWindow>(), "btn_ok");
    EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<SignatureEditWindow>(); }, 20000));
  }
  static std::string Stored() {
    std::string all;
    for (const auto& one : cache::GetSignatureCache()->GetAllItems()) all += one->content + ";";
    return all;
  }
  // The condition is tried in the compose window's page, and on failure the content of the mail is
  // printed to show what stood there instead.
  void ExpectInMail(const std::string& condition) {
    EXPECT_TRUE(test::Becomes([&] { return ComposeWindowTest::Eval("String(!!(" + condition + "))"); }, "true", 10000))
        << ComposeWindowTest::Eval("document.querySelector('#text').innerHTML");
  }
};

// Follows one signature from an empty editor into the waiting mail, then into a new mail after the
// cache was refilled from the store.
TEST_F(SignatureWindowsTest, ASignatureIsMadeChosenAndStandsInMails) {
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  test::Click(GetWindow(), "btn_box_change_signature");
  ASSERT_TRUE(test::FindOpen<SignatureManageWindow>());
  ASSERT_TRUE(WaitForItems(1)) << "to use none";
  test::Click(test::FindOpen<SignatureManageWindow>(), "btn_add_new");
  ASSERT_TRUE(WaitFor(Editor(), "document.querySelector('#text')?.isContentEditable"));
  test::Click(test::FindOpen<SignatureEditWindow>(), "btn_ok");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000)) << "an empty one is not kept";
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  ASSERT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));

  test::act::Type("Anna Berg, ");
  // The blank after the comma is left out of the check, since an editor may keep a blank at the
  // end as a non-breaking one. The pattern for the mail uses \\s, which accepts both.
  ASSERT_TRUE(WaitFor(Editor(), "document.querySelector('#text').innerText.includes('Berg,')"));
  test::Click(test::FindOpen<SignatureEditWindow>(), "btn_box_date");
  // Hands the file straight to the handler of the page, so no file dialog has to be operated.
  Editor()->GetParams().on_files({profile_ / "moon.png"});
  ASSERT_TRUE(WaitFor(Editor(), "document.querySelector('#text img')?.naturalWidth === 32"));
  test::SavePicture(test::FindOpen<SignatureEditWindow>()->GetHandle(), "signature_editor");
  Save();
  ASSERT_TRUE(WaitForItems(2));
  EXPECT_TRUE(WaitFor(List(), "document.querySelectorAll('.item')[1].classList.contains('on')"))
      << "a new one is chosen";
  EXPECT_TRUE(WaitFor(List(), "document.querySelector('.item iframe')?.contentDocument.querySelector('img')"));
  test::SavePicture(test::FindOpen<SignatureManageWindow>()->GetHandle(), "signature_list");
  test::Click(test::FindOpen<SignatureManageWindow>(), "btn_ok");

  // It stands in the mail that waits, and in the next one, with the day of today.
  const std::string signature =
      "(s => s?.textContent.match(/^Anna Berg,\\s\\d+-\\d+-\\d+$/) && s.querySelector('img'))"
      "(document.querySelector('.qx-signature'))";
  // The pattern accepts three groups of digits joined by hyphens, so it does not depend on the day
  // on which the test runs.
  ExpectInMail(signature);
  test::SavePicture(GetWindow()->GetHandle(), "signature_mail");
  GetWindow()->CloseWithoutSaving();
  ASSERT_TRUE(test::RunUntil([this] { return !GetWindow(); }));

  // From the store, as after a start.
  const std::string id = cache::GetAccountConfig(account_)->SignatureInfo;
  // The choice is kept both in the cached account and in the settings of the account, and the two
  // have to agree.
  EXPECT_EQ(config::GetAccountConfigService(account_)->GetString("SignatureInfo"), id);
  // Taken out of the cache, the signature can come back only through the reload. The picture must
  // be part of its content as a data link, not a path to the file in the profile.
  cache::GetSignatureCache()->RemoveItems({id});
  qx::SignatureService::Reload();
  ASSERT_TRUE(test::Becomes([] { return Stored(); }, testing::HasSubstr("data:image/png")));
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  ExpectInMail(signature);
}

TEST_F(SignatureWindowsTest, WhoeverQuitsIsAskedAboutTheSignatureThatHeWrites) {
  ASSERT_TRUE(ShowSignatureEditWindow(test::HostWindow::Open()->GetHandle(), account_, "", {}));
  // Typed keys go to whatever has the focus, so the editor must have it before the first letter.
  ASSERT_TRUE(WaitFor(Editor(), "document.hasFocus() && document.activeElement.isContentEditable"));
  test::act::Type("Anna Berg");
  ASSERT_TRUE(WaitFor(Editor(), "document.querySelector('#text').innerText.includes('Berg')"));
  bool quits = false;
  // The callback stands for going on with quitting. Cancel must not call it; yes calls it after
  // the text has been saved, which may take a while.
  const auto answer = [&](const char* button) {
    GetSignatureEditWindow()->SaveBeforeQuit([&] { quits = true; });
    ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }));
    test::Click(test::FindOpen<MsgBox>(), button);
    ASSERT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));
  };
  answer("btn_cancel");
  EXPECT_FALSE(quits);
  answer("btn_yes");
  EXPECT_TRUE(test::RunUntil([&] { return quits; }, 20000));
  EXPECT_TRUE(Stored().contains("Anna Berg"));
}

// Two signatures are edited with different outcomes: "a" keeps its id, while "webmail_1" gives way
// to a new one that the account then refers to.
TEST_F(SignatureWindowsTest, SignaturesAreChangedReplacedAndDeleted) {
  const auto add = [](const std::string& id, const std::string& html) {
    const auto signature = entity::MakeHtmlSignature(html);
    signature->id = id;
    // A fixed value, so that the test can tell whether an edit keeps the time of creation.
    signature->created = 7;
    cache::GetSignatureCache()->UpdateItems({signature});
  };
  add("a", "old");
  add("webmail_1", "foreign");
  SignatureController::SetAccountSignature(account_, "webmail_1");
  // With two signatures present the limit is reached, so a notice takes the place of the button
  // for adding.
  config::SetAppInt("SignatureMaxNum", 2);
  const auto chosen = [this] { return cache::GetAccountConfig(account_)->SignatureInfo; };
  test::HostWindow* const host = test::HostWindow::Open();
  ShowSignatureManageWindow(host->GetHandle(), account_);
  auto* const window = test::FindOpen<SignatureManageWindow>();
  ASSERT_TRUE(WaitForItems(3));
  EXPECT_TRUE(test::IsShown(window, "lab_out_limit") && !test::IsShown(window, "btn_add_new"));

  // The first button of an entry opens the editor. The old text has to be there before it is
  // replaced, or it could still arrive and overwrite the new one. The text goes into a quoted
  // script string and must not contain single quotes.
  const auto change = [this](int item, const std::string& text) {
    Eval(List(),
         "document.querySelectorAll('.item')[" + std::to_string(item) + "].querySelector('button').click(); ''");
    ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<SignatureEditWindow>(); }, 20000));
    ASSERT_TRUE(WaitFor(Editor(), "document.querySelector('#text')?.innerText.trim()"));
    Eval(Editor(), "signature.resetContent({signature: '" + text + "'}); ''");
    Save();
  };
  change(1, "changed");
  const auto changed = cache::GetSignatureCache()->GetItem("a");
  ASSERT_TRUE(changed);
  EXPECT_TRUE(changed->content.contains("changed") && changed->created == 7);
  change(2, "mine");
  EXPECT_FALSE(cache::GetSignatureCache()->GetItem("webmail_1")) << "it is replaced";
  ASSERT_TRUE(cache::GetSignatureCache()->GetItem(chosen())) << "with the account that uses it";
  EXPECT_TRUE(cache::GetSignatureCache()->GetItem(chosen())->content.contains("mine"));

  // The second button of an entry deletes it, after a question. One signature and the entry for
  // none remain, which is below the limit, so adding is possible again.
  Eval(List(), "document.querySelectorAll('.item')[1].querySelectorAll('button')[1].click(); ''");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  ASSERT_TRUE(WaitForItems(2));
  EXPECT_FALSE(cache::GetSignatureCache()->GetItem("a"));
  EXPECT_TRUE(test::IsShown(window, "btn_add_new"));

  const std::string before = chosen();
  // Entry 0 would switch the signature off, but a choice in the list takes effect only when the
  // window is confirmed.
  Choose(0);
  test::Click(window, "btn_cancel");
  EXPECT_EQ(chosen(), before);
}

}  // namespace
}  // namespace ui
