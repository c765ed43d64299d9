/*
 * Follows a mail through the compose window: typing, saving as a draft, losing the page or the
 * storage, changing the sender, answering, forwarding and sending. The native window, the page in
 * its renderer and the database each work at their own pace, so the tests poll for a state rather
 * than assume it. Pages are lost by killing the renderers or reloading, a slow disk is played by
 * StandingDisk, and a broken one by closing the account's storage. Results are read from the page,
 * from the stored drafts, or from the mails the local server received.
 */
#include <gmock/gmock.h>

#include <future>

#include "engine/accounts/account_life_span.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/image.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/pages/compose_window_support.h"
#include "tests/support/becomes.h"
#include "ui/base/unsaved_mails.h"
#include "ui/framework/box.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/external_mail_holder.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"

namespace ui {
namespace {

// While it lives, nothing is read or stored.
class StandingDisk {
 public:
  // Occupies the database with a task that waits, so that whatever is posted later queues behind
  // it. A test must not call OnDb, or a helper built on it such as ReadLocalDrafts, while one
  // lives: that call waits for a result which cannot come.
  StandingDisk() {
    shared::PostTaskToDb([end = end_.get_future().share()] { end.wait(); });
  }

 private:
  // Destroying the promise unanswered makes its shared future ready, which ends the wait in the
  // task. The task holds its own copy of the future, so it does not touch this object after it is
  // gone.
  std::promise<void> end_;  // whoever waits for one that has gone goes on
};

TEST_F(ComposeWindowTest, AMailIsTypedAndSent) {
  StartServers();
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_sbj", "Seats");
  test::act::Press(platform::kKeyTab);  // leads on, and is no part of the subject
  TypeText("Dear Bert, the plan is attached");
  TypeInto("rch_edt_rcvr", "bert@example.com");  // which no chip was made of yet
  ASSERT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }));
  test::SavePicture(GetWindow()->GetHandle(), "compose_new");
  test::Click(GetWindow(), "btnbox_send");
  // A second click while the first is being worked on must not send twice; the single received
  // mail below shows it.
  test::Click(GetWindow(), "btnbox_send");
  // The text speaks of an attachment and there is none, so the window asks first.
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ArrowTipWindow>(); }, 20000));
  EXPECT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000)) << "saved while it asks";
  test::Click(test::FindOpen<ArrowTipWindow>(), "btn_yes");
  const std::vector<test::ReceivedMail> received = WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].recipients, std::vector<std::string>{"bert@example.com"});
  // The line end directly after the word shows that the tab key left nothing in the subject.
  EXPECT_TRUE(received[0].data.contains("Subject: Seats\r\n"));
  EXPECT_TRUE(test::RunUntil([&] { return !GetWindow(); }));
  EXPECT_TRUE(ReadLocalDrafts().empty());
}

TEST_F(ComposeWindowTest, APressBesideAFieldGoesIntoIt) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  for (const char* name : {"rch_edt_sbj", "rch_edt_rcvr"}) {
    const Control* const field = GetWindow()->FindControl(name);
    const Rect row = field->GetParent()->GetPos(), place = field->GetPos();
    // Three points that are in the field's row but outside the field: at the row's left edge,
    // where its name is, 3 pixels before the field, and 3 pixels below the top of the row.
    const Point on_name = {row.left + 5, place.top + 5}, before = {place.left - 3, place.top + 5},
                above = {place.left + 50, row.top + 3};
    for (const Point point : {on_name, before, above}) {
      // Without this the focus won by the point before would let the next one pass.
      GetWindow()->KillFocus();
      test::act::Click(GetWindow()->GetHandle(), point);
      EXPECT_EQ(GetWindow()->GetFocusControl(), field) << name << " " << point.x << "," << point.y;
    }
  }
}

TEST_F(ComposeWindowTest, APictureIsPastedByItsKeyAndTheNextOneIsALetter) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_sbj", "Seats");
  test::act::Press(platform::kKeyTab);
  // The tab key takes the focus from the native field into another process. Keys pressed before it
  // has arrived would go elsewhere.
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.hasFocus()"); }, "true"));
  const platform::ImagePtr picture = platform::Image::Make(20, 10);
  // Both usual paste keys are tried, each with a fresh picture on the clipboard.
  for (const auto& [key, modifiers] : std::vector<std::pair<int, platform::Modifiers>>{
           {'V', {.ctrl = true}}, {platform::kKeyInsert, {.shift = true}}}) {
    platform::SetClipboard({.image = picture});
    // The count is taken before each paste, so the wait below sees this picture and not the one of
    // the round before.
    const std::string before = Eval("'' + document.querySelectorAll('#text img').length");
    test::act::Press(key, modifiers);
    EXPECT_TRUE(test::RunUntil([&] { return Eval("'' + document.querySelectorAll('#text img').length") != before; }));
    // The clipboard now holds a text. If the letter set off another paste, "secret" would show up,
    // while the test expects exactly "aa" and two pictures.
    platform::SetClipboard({.text = "secret"});
    test::act::Type("a");
  }
  EXPECT_TRUE(test::Becomes([&] { return Eval("document.querySelector('#text').innerText.trim()"); }, "aa"));
  EXPECT_EQ(Eval("'' + document.querySelectorAll('#text img').length"), "2");

  const MailWriteWindow* const first = GetWindow();
  // The key is pressed while the page has the focus, so it has to find its way from there to the
  // client.
  test::act::Press('N', {.ctrl = true});
  EXPECT_TRUE(test::RunUntil([&] { return GetWindow() != first; })) << "a new mail";
}

TEST_F(ComposeWindowTest, TheKeysStayWhereSomebodyWrites) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  RichEdit* const subject = GetWindow()->FindControl<RichEdit>("rch_edt_sbj");
  // Compares the whole trimmed text, so a lost or doubled letter shows as well as one that went to
  // a control.
  const auto holds = [&](const std::string& text) {
    return test::Becomes([&] { return Eval("document.querySelector('#text').innerText.trim()"); }, text);
  };
  TypeInto("rch_edt_rcvr", "bert@example.com");
  TypeInto("rch_edt_sbj", "Seats");
  test::act::Press(platform::kKeyTab);
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.hasFocus()"); }, "true"));
  test::act::Type("one");
  // A click on a tool must leave the focus in the page; otherwise the words typed next would not
  // get there.
  test::Click(GetWindow(), "checkbox_read_receipt");
  test::act::Type(" two");
  test::Click(GetWindow(), "checkbox_mail_template");
  test::act::Type(" three");
  EXPECT_TRUE(holds("one two three")) << Eval("document.querySelector('#text').innerText");
  EXPECT_TRUE(GetWindow()->FindControl<CheckBox>("checkbox_read_receipt")->IsSelected());

  test::act::Press(platform::kKeyTab, {.shift = true});
  // The focus must have left the browser for the native window before the subject can receive
  // keys.
  ASSERT_TRUE(test::RunUntil([&] { return platform::GetFocusedWindow() == GetWindow()->GetHandle(); }));
  EXPECT_TRUE(subject->IsFocused());
  test::act::Type("Chairs");  // it was selected
  test::act::Press(platform::kKeyTab);
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.hasFocus()"); }, "true"));
  // The page has kept its caret while the subject was edited, so the text goes on at its end and
  // not at its beginning.
  test::act::Type(", four");
  EXPECT_TRUE(holds("one two three, four")) << Eval("document.querySelector('#text').innerText");
  EXPECT_EQ(subject->GetText(), "Chairs");
}

TEST_F(ComposeWindowTest, WhatIsTypedOutlivesItsPageAndTheClient) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  test::WriteText(profile_ / "plan.txt", "the plan");
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  TypeText("Dear Bert");
  // RunUntil alone would allow 10 seconds; the time is measured to demand a draft within 5.
  const int64_t typed = platform::NowMs();
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  EXPECT_LT(platform::NowMs() - typed, 5000);
  const int64_t draft = ReadLocalDrafts()[0]->LocalId;
  EXPECT_TRUE(ReadBody(draft).contains("Dear Bert"));

  // A count of zero would mean that no page was lost, and the rest of the test would prove
  // nothing.
  ASSERT_GT(test::KillRenderers(), 0);
  // The element may be missing while the new page loads, so the script gives an empty text then
  // instead of failing. The new page has its caret at the beginning, which is why the next words
  // end up before "Dear Bert".
  ASSERT_TRUE(test::RunUntil(
      [&] { return Eval("document.querySelector('#text')?.innerText.trim() ?? ''") == "Dear Bert"; }, 30000));
  // Somebody loads it again, right after a word.
  TypeText("Yours: ");
  static_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0))->GetBrowser()->Reload();
  EXPECT_TRUE(test::RunUntil(
      [&] { return Eval("document.querySelector('#text')?.innerText.trim() ?? ''") == "Yours: Dear Bert"; }, 30000));
  // The draft is still found by the id it had before the page was lost: the new page goes on with
  // it and does not start a second one.
  ASSERT_TRUE(test::Becomes([&] { return ReadBody(draft); }, testing::HasSubstr("Yours"), 10000));
  EXPECT_EQ(ReadLocalDrafts().size(), 1u);
  TypeInto("rch_edt_rcvr", "carl@exam");  // somebody still types
  // An address that is not finished yet is saved too, rather than held back until it is valid.
  EXPECT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts()[0]->Tos.empty(); }, 10000));

  EXPECT_EQ(BuildMailWriteWindow(account_, draft, MailWriteType::Edit), GetWindow()) << "it is open already";
  // Destroying asks nothing, unlike the closing further down, so what is opened next is just what
  // had been saved by itself.
  GetWindow()->Destroy();  // as the end of the session does
  ASSERT_TRUE(EditMail({account_, draft}));
  ASSERT_TRUE(WaitForPage());
  EXPECT_TRUE(Eval("document.querySelector('#text').innerText").contains("Dear Bert"));
  EXPECT_TRUE(Eval("document.querySelector('#files').textContent").contains("plan.txt"));
  EXPECT_EQ(FindMailWriteWindow({account_, draft}), GetWindow()) << "nobody else may send it meanwhile";
  test::act::Close(GetWindow()->GetHandle());
  ASSERT_TRUE(test::FindOpen<MsgBox>()) << "it was never saved by the user";
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  EXPECT_TRUE(test::RunUntil([&] { return !GetWindow(); }));
  const entity::MailMetas stored = ReadLocalDrafts();  // until the server answers, and has a folder for it
  ASSERT_EQ(stored.size(), 1u);
  // The draft is read by the id found now, as saving on closing may have stored it anew.
  const auto saved = client_.OnDb([&] { return storage::LoadFullMail(account_, stored[0]->LocalId); });
  ASSERT_EQ(saved->attachments.size(), 1u);
  EXPECT_EQ(test::ReadText(saved->attachments[0]->LocalPath), "the plan");
}

// The disk is slow, and what the first page has handed over is still being stored.
TEST_F(ComposeWindowTest, APageThatIsLostTwiceComesBackOnceWithAll) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_rcvr", "bert@example.com");
  TypeText("Dear Bert");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  const int64_t draft = ReadLocalDrafts()[0]->LocalId;
  test::WriteText(profile_ / "plan.txt", "the plan");
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  // Typed after the draft was seen and directly before the database is blocked, so these words and
  // the file may exist only in the window when the page goes.
  TypeText(" and Carl");
  auto disk = std::make_unique<StandingDisk>();
  static_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0))->GetBrowser()->Reload();
  // The send button is disabled while no page can give its text, which shows that the reload has
  // begun.
  ASSERT_TRUE(test::RunUntil([&] { return !GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  ASSERT_GT(test::KillRenderers(), 0);
  const auto is_back = [&] { return Eval("document.querySelector('#text')?.innerText ?? ''").contains("Dear Bert"); };
  // The next page has to wait until the text of the first is stored. Were it shown now, it could
  // lack that text, and the next saving would make the loss permanent.
  EXPECT_FALSE(test::RunUntil(is_back, 2000)) << "what is typed into this one goes with the next";
  disk.reset();
  ASSERT_TRUE(test::RunUntil(is_back, 30000));
  // An exact comparison, as text that was handed over twice would still contain both parts.
  EXPECT_EQ(Eval("document.querySelector('#text').innerText.trim()"), "Dear Bert and Carl");
  TypeText("Yours: ");
  EXPECT_TRUE(test::Becomes([&] { return ReadBody(draft); }, testing::HasSubstr("Yours: "), 10000));
  EXPECT_TRUE(Eval("document.querySelector('#files').textContent").contains("plan.txt"));
  const auto saved = client_.OnDb([&] { return storage::LoadFullMail(account_, draft); });
  // The file must have survived both losses without being added a second time.
  EXPECT_EQ(saved->attachments.size(), 1u);
}

// A layout that stops its page does so each time.
TEST_F(ComposeWindowTest, AMailThatLosesEveryPageGoesOnAsTextAndLeavesItsLayoutAmongTheDrafts) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_rcvr", "bert@example.com");
  test::WriteText(profile_ / "plan.txt", "the plan");
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  Eval("document.querySelector('#text').focus(); document.execCommand('insertHTML', false, '<b>Dear</b> Bert'); ''");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  const auto is_back = [&] {
    // The mark makes the old document answer with an empty text, so that only a page loaded after
    // the kill counts as back.
    return Eval("window.isOld ? '' : document.querySelector('#text')?.innerText.trim() ?? ''") == "Dear Bert";
  };
  const std::string has_layout = "String(!!document.querySelector('#text b'))";
  // The first two losses bring the layout back. With the third the window gives it up: the text
  // comes back without its bold part, and a box tells of it.
  for (const bool is_last : {false, false, true}) {
    EXPECT_EQ(Eval(has_layout), "true");
    Eval("window.isOld = true, ''");
    ASSERT_GT(test::KillRenderers(), 0);
    ASSERT_TRUE(test::RunUntil(is_back, 30000));
    ASSERT_EQ(test::FindOpen<MsgBox>() != nullptr, is_last);
  }
  EXPECT_EQ(Eval(has_layout), "false");
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  TypeText("Now: ");
  // Reads the text of each draft and checks on the way that each has the file and a recipient,
  // since the draft left behind must be as complete as the one written on.
  const auto read = [&] {
    std::vector<std::string> texts;
    for (const entity::MailMetaPtr& draft : ReadLocalDrafts()) {
      const auto mail = client_.OnDb([&] { return storage::LoadFullMail(account_, draft->LocalId); });
      const bool has_file =
          mail->attachments.size() == 1 && test::ReadText(mail->attachments[0]->LocalPath) == "the plan";
      EXPECT_TRUE(has_file && !mail->meta->Tos.empty()) << ReadBody(draft->LocalId);
      texts.push_back(ReadBody(draft->LocalId));
    }
    // False sorts before true, so the draft with the newly typed word comes last: index 0 is the
    // kept layout, index 1 the plain text.
    std::ranges::sort(texts, {}, [](const std::string& text) { return text.contains("Now: "); });
    return texts;
  };
  // The size is checked first, so that index 1 is read only when it exists.
  ASSERT_TRUE(test::RunUntil([&] { return read().size() == 2 && read()[1].contains("Now: "); }, 10000));
  EXPECT_TRUE(read()[0].contains("<b>Dear</b>")) << read()[0];

  // Whoever opens it again cannot overwrite it with its text either.
  entity::MailKey layout;
  for (const entity::MailMetaPtr& draft : ReadLocalDrafts()) {
    if (ReadBody(draft->LocalId).contains("<b>Dear</b>")) layout = draft->key();
  }
  GetWindow()->Destroy();
  ASSERT_TRUE(EditMail(layout));
  // The mail is remembered as one that loses its pages: opened again, it comes as text with the
  // box at once, and no further page has to be lost for it.
  ASSERT_TRUE(test::RunUntil([&] { return test::FindOpen<MsgBox>() && is_back(); }, 30000));
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  TypeText("Later: ");
  // Typing makes a third draft beside the two. The count below shows that the layout is still
  // there once, neither overwritten nor copied.
  ASSERT_TRUE(test::Becomes([&] { return read().size(); }, 3, 10000));
  EXPECT_EQ(std::ranges::count_if(read(), [](const std::string& text) { return text.contains("<b>Dear</b>"); }), 1);
}

// It would show a mail without its text, which the next saving takes for the whole.
TEST_F(ComposeWindowTest, APageThatIsLostBeforeItsMailIsReadWaitsForIt) {
  account_ = AddAccount(kUser);
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Reply));
  auto disk = std::make_unique<StandingDisk>();  // what the window itself shows is read before
  // The page must have begun and be waiting for its mail when it is killed, as that is the moment
  // in question.
  ASSERT_TRUE(test::Becomes([&] { return Eval("location.href"); }, testing::HasSubstr("write/loading"), 20000));
  ASSERT_GT(test::KillRenderers(), 0);
  const std::string is_there = "String(!!document.querySelector('.writing'))";
  // The time is given for a page that would wrongly start with an empty mail; none may appear
  // while the database is blocked.
  EXPECT_FALSE(test::RunUntil([&] { return Eval(is_there) == "true"; }, 2000));
  disk.reset();
  ASSERT_TRUE(WaitForPage());
  // The text of the answered mail stands below the new one, so the page had waited for it.
  EXPECT_TRUE(Eval("document.querySelector('.writing').parentElement.innerText").contains("Hello"));
}

// What is read for sending lacks the marks with which the page goes on.
TEST_F(ComposeWindowTest, AMentionOutlivesARefusedSendingAndItsPage) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMailTo(account_, {{"Bert", "bert@example.com"}}));
  ASSERT_TRUE(WaitForPage());
  // The mention is made by the page's own function, since plain inserted text would not carry the
  // element that marks it.
  Eval(
      "document.querySelector('#text').focus(); webui('insertAtElement', {name: 'Bert', email: 'bert@example.com'}); "
      "''");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  // Each saving changes this date, so a different value later shows that the draft was stored
  // again.
  const int64_t saved = ReadLocalDrafts()[0]->OrigDate;
  test::Click(GetWindow(), "btnbox_send");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ArrowTipWindow>(); }, 20000)) << "it has no subject";
  // Closing the question without an answer refuses the sending, and the window goes on with the
  // same mail.
  test::FindOpen<ArrowTipWindow>()->Destroy();
  EXPECT_TRUE(test::RunUntil([&] { return ReadLocalDrafts()[0]->OrigDate != saved; }, 10000)) << "it is read again";
  Eval("window.isOld = true, ''");
  ASSERT_GT(test::KillRenderers(), 0);
  // It must still be the marked element with its address. Comparing the visible text would not
  // notice that it had become an ordinary word.
  EXPECT_TRUE(test::RunUntil(
      [&] {
        return Eval("window.isOld ? '' : document.querySelector('#text .qx-at')?.dataset.email ?? ''") ==
               "bert@example.com";
      },
      30000))
      << Eval("document.querySelector('#text').innerHTML");
}

// The question outlives the page, and whoever answers it takes the mail for sent.
TEST_F(ComposeWindowTest, ASendingThatFindsNoPageSaysSo) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMailTo(account_, {{"Bert", "bert@example.com"}}));
  ASSERT_TRUE(WaitForPage());
  test::Click(GetWindow(), "btnbox_send");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ArrowTipWindow>(); }, 20000)) << "it has no subject";
  const StandingDisk disk;  // on which the page has to leave its text before it comes back
  static_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0))->GetBrowser()->Reload();
  // The question is to be answered while there is no page, so the test waits until the window has
  // noticed the loss.
  ASSERT_TRUE(test::RunUntil([&] { return !GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  test::Click(test::FindOpen<ArrowTipWindow>(), "btn_yes");
  // The answer cannot lead to a sending now. A box says so, and the user does not go away
  // believing that the mail is gone.
  EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }));
}

TEST_F(ComposeWindowTest, ToolsWorkOnTheTextAndAddPeopleAndTimes) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  MailWriteWindow* const window = GetWindow();
  // A fixed size keeps the tools at their places and the drop further down within the window.
  window->SetPos({0, 0, 1100, 720});
  TypeText("Dear Bert");
  dynamic_cast<CefWebView*>(window->FindControl<Box>("cef_browser_box")->GetItemAt(0))->SetFocusToBrowser();
  ASSERT_TRUE(test::Becomes([&] { return Eval("String(document.hasFocus())"); }, "true"));
  Eval("document.getSelection().selectAllChildren(document.querySelector('#text')); ''");
  // The selection is made by a script, and the tools act on what the window knows of it, so it
  // gets time to arrive.
  test::act::Settle();
  test::Click(window, "btn_box_bold");
  EXPECT_TRUE(test::Becomes([&] { return Eval("document.querySelector('#text b')?.innerText ?? ''"); }, "Dear Bert"))
      << Eval("document.querySelector('#text').innerHTML");
  // Cells of 24 with 4 between them, in the ring of the shadow.
  constexpr int kRing = 13;
  test::Click(window, "btn_box_fontcolor");
  test::SaveScreen("compose_colors");
  // The palette is the window opened last. The point is the middle of the fifth cell in the first
  // row: 13 + 10 + 4 * 28 + 12 = 147 across and 13 + 10 + 12 = 35 down.
  test::act::Click(test::GetVisibleWindows().back(), {kRing + 10 + 4 * 28 + 12, kRing + 10 + 12});
  EXPECT_TRUE(
      test::Becomes([&] { return Eval("document.querySelector('#text').innerHTML"); }, testing::HasSubstr("#c0322b")));

  // Switched off at the end of a line, it stays so on the next.
  Eval("document.getSelection().collapse(document.querySelector('#text b span').firstChild, 9); ''");
  test::act::Settle();
  test::Click(window, "btn_box_bold");
  // Switching bold off without a selection leaves a zero-width space as a place to write outside
  // the bold element. It must be there before the new line is begun.
  ASSERT_TRUE(
      test::Becomes([&] { return Eval("document.querySelector('#text').innerText"); }, testing::HasSubstr("\u200B")));
  // The page handles this event itself when Enter is pressed, so the event is sent directly, and
  // as cancelable, since the page may replace the browser's own line break.
  Eval(
      "document.querySelector('#text').dispatchEvent(new InputEvent('beforeinput', "
      "{inputType: 'insertParagraph', bubbles: true, cancelable: true})); ''");
  Eval("document.execCommand('insertText', false, 'Plain'); ''");
  // Had the new line taken over the bold, there would be a second element or a longer text in this
  // list.
  EXPECT_EQ(Eval("[...document.querySelectorAll('#text b')].map(one => one.innerText.trim()).join()"), "Dear Bert")
      << Eval("document.querySelector('#text').innerHTML");

  test::WriteText(profile_ / "plan.txt", "the plan");
  test::act::Drop(window->GetHandle(), {200, 60}, {.files = {profile_ / "plan.txt"}});
  EXPECT_TRUE(test::Becomes([&] { return Eval("document.querySelector('#files').textContent"); },
                            testing::HasSubstr("plan.txt")));

  test::Click(window, "checkbox_add_contact");
  test::Click(window, "checkbox_timed_mail");
  EXPECT_TRUE(test::IsShown(window, "box_right_side") && test::IsShown(window, "box_timed_mail"));
  test::SavePicture(window->GetHandle(), "compose_panels");
}

TEST_F(ComposeWindowTest, AMailThatCannotBeStoredStaysInItsWindow) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_sbj", "Seats");
  TypeText("Dear Bert");
  // Subject and recipient are both given, so no question comes between the click and the attempt
  // to store the mail.
  TypeInto("rch_edt_rcvr", "bert@example.com");
  // With its storage closed, whatever is stored for the account fails from here on, while the
  // client itself goes on.
  client_.OnDb([&] {
    storage::MainStorage::GetInstance()->CloseAccountStorage(account_);
    return true;
  });
  test::Click(GetWindow(), "btnbox_send");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
  // The window may not hide before the mail is stored; otherwise the only copy of the text would
  // be out of reach.
  EXPECT_TRUE(platform::IsVisible(GetWindow()->GetHandle()));
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");

  // Empty until the answer comes, which keeps "not answered yet" apart from an answer of false.
  std::optional<bool> all_saved;  // as the end of the client asks
  SaveAllDrafts([&](bool all) { all_saved = all; });
  EXPECT_TRUE(test::RunUntil([&] { return all_saved.has_value(); }, 20000));
  // The end of the client learns that something is unsaved and can stop; the window and its text
  // are still there afterwards.
  EXPECT_EQ(all_saved, false);
  ASSERT_TRUE(GetWindow());
  EXPECT_TRUE(Eval("document.querySelector('#text').innerText").contains("Dear Bert"));
}

// Who moves a picture cuts it out, looks for its new place, and the draft is saved meanwhile.
TEST_F(ComposeWindowTest, APictureThatWasCutOutComesBack) {
  account_ = AddAccount(kUser);
  const std::string picture = platform::EncodeImage(*platform::Image::Make(4, 3), platform::ImageType::kPng);
  test::WriteText(profile_ / "moon.png", picture);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  GetWindow()->InsertPictures({profile_ / "moon.png"});
  // Gives -1 while there is no draft, so that 0 means a draft which was saved without the picture.
  // Files are compared by their content, as the stored ones may have other names.
  const auto count_pictures = [&] {
    const entity::MailMetas drafts = ReadLocalDrafts();
    if (drafts.empty()) return -1;
    const auto saved = client_.OnDb([&] { return storage::LoadFullMail(account_, drafts[0]->LocalId); });
    return static_cast<int>(std::ranges::count_if(
        saved->attachments, [&](const auto& file) { return test::ReadText(file->LocalPath) == picture; }));
  };
  ASSERT_TRUE(test::Becomes([&] { return count_pictures(); }, 1, 10000));
  // The picture must from now on come from the stored copy and not from the file it was taken
  // from.
  platform::DeletePath(profile_ / "moon.png", false);
  GetWindow()->Destroy();  // as the end of the session does
  ASSERT_TRUE(EditMail({account_, ReadLocalDrafts()[0]->LocalId}));
  ASSERT_TRUE(WaitForPage());
  // A natural width of 4 shows that the picture has really been loaded; an element with a broken
  // source would have 0.
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.querySelector('#text img')?.naturalWidth"); }, "4"));
  // The element is kept in a variable, as the clipboard would keep it, and still points to the
  // same stored picture.
  Eval("window.moon = document.querySelector('#text img'); moon.remove(); ''");
  // The test waits for a saving without the picture, since that is when its file could be dropped.
  // Putting it back earlier would not try this case.
  ASSERT_TRUE(test::Becomes([&] { return count_pictures(); }, 0, 10000));
  Eval("document.querySelector('#text div').append(moon); ''");
  EXPECT_TRUE(test::Becomes([&] { return count_pictures(); }, 1, 10000));
}

TEST_F(ComposeWindowTest, WhatCannotBeStoredOutlivesItsPage) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  TypeText("Dear Bert");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  client_.OnDb([&] {  // as a full disk does
    storage::MainStorage::GetInstance()->CloseAccountStorage(account_);
    return true;
  });
  test::WriteText(profile_ / "plan.txt", "the plan");
  test::WriteText(profile_ / "moon.png",
                  platform::EncodeImage(*platform::Image::Make(4, 3), platform::ImageType::kPng));
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  GetWindow()->InsertPictures({profile_ / "moon.png"});
  // Shown at its real width, although its account cannot store it.
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.querySelector('#text img')?.naturalWidth"); }, "4"));
  TypeText("the moon is up");
  // The window shows that saving fails. From here the first draft is out of date, and the newer
  // text and both files exist only in the window.
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(GetWindow(), "lab_save_error"); }, 20000));

  const auto is_back = [&](const std::string& text) {
    // Joins the width of the picture and the text: "4" and then the words if the picture is
    // loaded, "0" in front if it is broken. While there is no picture element the script fails,
    // and the answer "failed" does not begin with "4" either.
    const std::string comes_back =
        "window.isOld ? '' : document.querySelector('#text img').naturalWidth + "
        "document.querySelector('#text').innerText";
    return test::RunUntil(
        [&] {
          const std::string shown = Eval(comes_back);
          return shown.starts_with("4") && shown.contains(text);
        },
        30000);
  };
  // The page is lost in two ways, first with its process and then by a reload, and the newest
  // words must come back from both.
  Eval("window.isOld = true, ''");
  ASSERT_GT(test::KillRenderers(), 0);
  EXPECT_TRUE(is_back("the moon is up")) << Eval("document.body.innerHTML");
  EXPECT_TRUE(Eval("document.querySelector('#files').textContent").contains("plan.txt"));
  TypeText("Yours");
  Eval("window.isOld = true, ''");
  static_cast<CefWebView*>(GetWindow()->FindControl<Box>("cef_browser_box")->GetItemAt(0))->GetBrowser()->Reload();
  EXPECT_TRUE(is_back("Yours")) << Eval("document.body.innerHTML");
}

// Who removes his only account may well add it again.
TEST_F(ComposeWindowTest, AMailOutlivesItsAccountAndGoesOnWithTheNext) {
  account_ = AddAccount(kUser);
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  test::WriteText(profile_ / "plan.txt", "the plan");
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  TypeText("Dear Bert");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  // The original is deleted, so the file can reach the new account only from a copy kept by the
  // client.
  ASSERT_TRUE(platform::DeletePath(profile_ / "plan.txt", false));
  const auto removed = client_.Expect<std::function<void(bool)>>();
  qx::AccountLifeSpan::DoRemove(account_, true, removed);
  // The removal must have finished before the account is added again.
  EXPECT_TRUE(std::get<0>(removed.Wait()));
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); })) << "it is told";
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  // The same address gets a new account here, and the draft helpers read from account_, so they
  // look into the new one from now on.
  account_ = AddAccount(kUser);
  // Nothing is typed in between: the open window moves its mail to the new account by itself.
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 20000));
  const int64_t draft = ReadLocalDrafts()[0]->LocalId;
  const auto saved = client_.OnDb([&] { return storage::LoadFullMail(account_, draft); });
  EXPECT_TRUE(saved->contents[0]->OrigBody->contains("Dear Bert"));
  ASSERT_EQ(saved->attachments.size(), 1u);
  EXPECT_EQ(test::ReadText(saved->attachments[0]->LocalPath), "the plan");
}

TEST_F(ComposeWindowTest, AnotherSenderTakesTheMailAlong) {
  account_ = AddAccount(kUser);
  const int64_t other = AddAccount("someone@example.net");
  ASSERT_TRUE(WriteMail(account_));
  ASSERT_TRUE(WaitForPage());
  test::WriteText(profile_ / "plan.txt", "the plan");
  GetWindow()->AddAttachments({profile_ / "plan.txt"});
  TypeText("Dear Bert");
  ASSERT_TRUE(test::RunUntil([&] { return !ReadLocalDrafts().empty(); }, 10000));
  test::Click(GetWindow(), "btnbox_sender");
  test::SaveScreen("compose_senders");
  constexpr int kRing = 13, kPadding = 4, kRow = 34;
  // The list is the window opened last, and the point is in its second row, the other account: 13
  // + 4 + 34 + 17 = 68 down.
  test::act::Click(test::GetVisibleWindows().back(), {kRing + 60, kRing + kPadding + kRow + kRow / 2});
  ASSERT_TRUE(test::Becomes([&] { return GetWindow()->GetAccount().id; }, other, 10000));
  EXPECT_TRUE(test::TextOf(GetWindow(), "lab_sender_address").contains("someone@example.net"));
  // The draft moves rather than being copied, so none may be left with the first account.
  EXPECT_TRUE(test::Becomes([&] { return ReadLocalDrafts(); }, testing::IsEmpty()));

  TypeText("Yours: ");
  // ReadLocalDrafts and ReadBody use this account, so it has to change before the moved draft is
  // read.
  account_ = other;
  ASSERT_EQ(ReadLocalDrafts().size(), 1u);
  const int64_t draft = ReadLocalDrafts()[0]->LocalId;
  // What is typed after the change goes into the moved draft, under the id it got there.
  EXPECT_TRUE(test::Becomes([&] { return ReadBody(draft); }, testing::HasSubstr("Yours"), 10000));
  const auto saved = client_.OnDb([&] { return storage::LoadFullMail(other, draft); });
  ASSERT_EQ(saved->attachments.size(), 1u);
  EXPECT_EQ(test::ReadText(saved->attachments[0]->LocalPath), "the plan");
}

// Its stored copy goes with the last window that needs it.
TEST_F(ComposeWindowTest, AMailFromAFileStaysWhileItIsAnswered) {
  account_ = AddAccount(kUser);
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveExternalMail(account_, mail) != nullptr; }));
  const std::string place = storage::GetLocalTempMailboxId({account_, entity::kImap});
  // Plays a window that shows the mail: while somebody holds it, the stored copy is kept.
  auto read_window = ExternalMailRegistry::GetInstance()->Hold(mail->meta->key());
  // The answer is opened before the first holder lets go. The other way round there would be a
  // moment without a holder, and the copy could be deleted before the answer reads it.
  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Reply));
  read_window.reset();
  ASSERT_TRUE(WaitForPage());
  EXPECT_TRUE(Eval("document.querySelector('.writing').parentElement.innerText").contains("Hello"));
  EXPECT_EQ(client_.ReadStoredMails(account_, place).size(), 1u);
  GetWindow()->CloseWithoutSaving();
  // The answer was the last to need the copy. It is deleted some time after the window closes,
  // hence the polling.
  EXPECT_TRUE(test::Becomes([&] { return client_.ReadStoredMails(account_, place).size(); }, 0));
}

// Pictures in the text, files and the thread go with an answer and with a forwarded mail.
TEST_F(ComposeWindowTest, AnswersKeepPicturesAndThreadForwardedMailsAlsoFiles) {
  StartServers();
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  mail->meta->MessageId = "first@x";
  mail->meta->Froms = {"Bert", "bert@example.com"};
  mail->meta->Tos = std::vector<entity::MailAddress>{{"Anna", kUser}, {"Carl", "carl@example.com"}};
  // The sender once more in another spelling; an answer to all has to see that both are the same
  // person.
  mail->meta->Ccs = std::vector<entity::MailAddress>{{"Bert", "BERT@example.com"}};
  *mail->contents[0]->OrigBody = "<p>Look <img src='cid:moon@x'></p><script>alert(1)</script>";
  const auto picture = platform::Image::Make(4, 3);
  test::WriteText(profile_ / "moon.png", platform::EncodeImage(*picture, platform::ImageType::kPng));
  test::WriteText(profile_ / "plan.txt", "the plan");
  // The picture has a content id, which the text refers to, and counts as part of the text. The
  // file has none and is an ordinary attachment.
  for (const auto& [name, type, id] : {std::tuple("moon.png", "image/png", "moon@x"), {"plan.txt", "text/plain", ""}}) {
    auto part = std::make_shared<entity::IMFMailAttachment>();
    part->Name = name;
    part->ContentType = type;
    part->ContentId = id;
    part->download_path = profile_ / name;
    mail->attachments.push_back(part);
  }
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));

  // Sends the open mail and returns it as the server got it. The number is the total of mails so
  // far, not only those of this call; if it does not match, an empty mail is returned and the
  // checks on it fail.
  const auto send = [&](size_t number) {
    EXPECT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
    test::SavePicture(GetWindow()->GetHandle(), "compose_answer_" + std::to_string(number));
    test::Click(GetWindow(), "btnbox_send");
    const std::vector<test::ReceivedMail> received = WaitForMails(number);
    EXPECT_TRUE(test::RunUntil([&] { return !GetWindow(); }));
    return received.size() == number ? received.back() : test::ReceivedMail();
  };
  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::ReplyAll));
  ASSERT_TRUE(WaitForPage());
  TypeText("Yes");
  const test::ReceivedMail reply = send(1);
  // The answer to all goes to the sender and the other recipient. The user's own address is left
  // out, although it stood among the recipients.
  EXPECT_EQ(reply.recipients, (std::vector<std::string>{"bert@example.com", "carl@example.com"}));
  // The first empty line ends the header. The other spelling may occur after it, in the quoted
  // text, or not at all: find then gives npos, which is greater as well.
  EXPECT_GT(reply.data.find("BERT@"), reply.data.find("\r\n\r\n")) << "he stands in the header once";
  EXPECT_TRUE(reply.data.contains("In-Reply-To: <first@x>") && reply.data.contains("References: <first@x>"));
  EXPECT_TRUE(reply.data.contains("Content-ID: <moon@x>"));
  // An answer leaves ordinary files behind, and addresses that only the client's own page
  // understands must not get into a sent mail.
  EXPECT_FALSE(reply.data.contains("plan.txt") || reply.data.contains("quorvane://"));

  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Forward));
  ASSERT_TRUE(WaitForPage());
  TypeInto("rch_edt_rcvr", "dora@example.com");
  const test::ReceivedMail forwarded = send(2);
  EXPECT_TRUE(forwarded.data.contains("Content-ID: <moon@x>") && forwarded.data.contains("dGhlIHBsYW4="));
  // A forwarded mail stays in the thread, but it is no answer, so it names the first one only here
  // and not in In-Reply-To.
  EXPECT_TRUE(forwarded.data.contains("References: <first@x>"));
  EXPECT_FALSE(forwarded.data.contains("In-Reply-To"));
}

TEST_F(ComposeWindowTest, AnAnswerThatGoesElsewhereDoesNotBearTheSendersName) {
  StartServers();
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  mail->meta->Froms = {"Bert", "bert@example.com"};
  // The answer is to go to another address than the sender's, under the sender's name.
  mail->meta->ReplyTos = std::vector<entity::MailAddress>{{"Bert", "thief@example.net"}};
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Reply));
  ASSERT_TRUE(WaitForPage());
  EXPECT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  test::Click(GetWindow(), "btnbox_send");
  const std::vector<test::ReceivedMail> received = WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  // The name shown is made from the address itself, the part before the @, so that "Bert" does not
  // hide where the answer goes.
  EXPECT_TRUE(received[0].data.contains("To: thief <thief@example.net>")) << received[0].data;
}

TEST_F(ComposeWindowTest, WhoGotAMailForHimselfIsNotNamedToTheOthersLater) {
  StartServers();
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  mail->meta->Tos = std::vector<entity::MailAddress>{{"Bert", "bert@example.com"}, {"Carl", "carl@example.com"}};
  // With this mark each recipient got a mail of his own and does not know of the others.
  mail->meta->ShowOneRcpt = true;
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Forward));
  ASSERT_TRUE(WaitForPage());
  const std::string text = Eval("document.querySelector('.writing').parentElement.innerText");
  // The header quoted in a forwarded mail names only the user; neither of the two recipients may
  // appear in it.
  EXPECT_TRUE(text.contains(kUser) && !text.contains("bert@") && !text.contains("carl@")) << text;
  GetWindow()->CloseWithoutSaving();
  // The first window must be gone, or GetWindow could find it in place of the answer.
  ASSERT_TRUE(test::RunUntil([&] { return !GetWindow(); }));

  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Reply));
  ASSERT_TRUE(WaitForPage());
  EXPECT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  test::Click(GetWindow(), "btnbox_send");
  // The answer takes over the separate sending, so one click gives two mails.
  const std::vector<test::ReceivedMail> received = WaitForMails(2);
  ASSERT_EQ(received.size(), 2u);
  for (const test::ReceivedMail& one : received) {
    // The two conditions must differ, so each mail names exactly one of them: naming both fails,
    // and so does naming neither.
    EXPECT_NE(one.data.contains("bert@"), one.data.contains("carl@")) << one.data;
  }
}

}  // namespace
}  // namespace ui
