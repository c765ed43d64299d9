/*
 * Types words into the search box of a real main window and checks which mails the list then
 * shows, with a local IMAP server behind it. The fixture fills the server, adds the account and
 * waits for the inbox, so a test starts from a list of three mails. From there a query can be
 * answered by the local index or by the server, and the tests watch the list count and named
 * controls to tell which state the page is in. Tests that lean on the index wait for IsIndexed
 * before they call Search.
 */
#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/search/search_service.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page.h"
#include "ui/mail_page/search_classify.h"
#include "ui/mail_page/search_result_window.h"
#include "ui/main_window/main_window.h"

namespace {

class MailSearchTest : public test::WindowTest {
 protected:
  // The hook is set before the window is made, since it is what fills page_, and Count reads
  // page_. The mails are on the server before the account is added. The wait is for 3 and not 4,
  // because the Kepler mail lies in Work and the list shows the inbox.
  MailSearchTest() {
    ui::GetWindowHooks().make_mail_page = [this] { return page_ = new ui::MailPage; };
    server_.AddUser("anna", "secret");
    Deliver("INBOX", "许南乔 <xu@b.example>", "周六读书会的座位表");
    Deliver("INBOX", "周牧 <zhou@c.example>", "作者来访的行程和两个小问题");
    Deliver("INBOX", "陈予安 <chen@d.example>", "五月上半月对账单");
    Deliver("Work", "Kepler <kepler@e.example>", "Orbits of the planets");
    account_ = client_.AddIMAPAccount(server_, "anna", "secret");
    window_ = ui::GetOrCreateMainWindow();
    window_->ShowMainWindow();
    window_->SetPos({0, 0, 1350, 790});
    test::act::Settle();
    EXPECT_TRUE(test::Becomes([&] { return Count(); }, 3, 30000));
  }
  // The Message-ID is made of the first six bytes of the subject, which for Chinese text in UTF-8
  // are two characters: "座位牌" gives "座位@x". Subjects within one test must therefore differ in
  // their first six bytes if their mails are to have different IDs. A shorter subject is used
  // whole.
  void Deliver(const std::string& folder, const std::string& from, const std::string& subject) {
    server_.Deliver("anna", folder,
                    "From: " + from + "\r\nTo: anna@example.org\r\nSubject: " + subject +
                        "\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\nMessage-ID: <" +
                        subject.substr(0, 6) + "@x>" + "\r\nDate: Mon, 1 Jun 2026 10:00:00 +0800\r\n\r\nHello\r\n");
  }
  int Count() const { return page_->GetListState().count; }
  void Search(const std::string& text) {
    page_->FocusSearch();
    auto* const edit = window_->FindControl<ui::RichEdit>("re_search_mail");
    // With the old text selected the new one replaces it, so a test can search several times in a
    // row without the words running together.
    edit->SetSelAll();
    edit->ReplaceSel(text, true);  // at once: who types slowly finds something for the first letters, too
  }
  // What was listed a moment ago comes into the index soon.
  bool IsIndexed(const std::string& word) {
    // Asks the search service directly, past the page, so that waiting for the index leaves the
    // search box and the list alone. A null answer and an empty one both mean not yet, which lets
    // RunUntil simply call this again.
    cache::SearchMailCondition condition{.keywords = {word}};
    ui::SetSearchFields(&condition, 0);
    const auto found = client_.Expect<std::function<void(const qx::SearchService::MailIds&)>>();
    qx::SearchService().SearchMailIds(condition, found);
    const qx::SearchService::MailIds& ids = std::get<0>(found.Wait());
    return ids && !ids->empty();
  }
  bool Shows(const char* name) const { return test::IsShown(window_, name); }

  test::Dovecot server_;
  int64_t account_ = 0;
  ui::MainWindow* window_ = nullptr;
  ui::MailPage* page_ = nullptr;
};

TEST_F(MailSearchTest, FindsWhileTypingAndGoesBackToTheFolder) {
  // Without this wait the search could run before the mail is in the index.
  ASSERT_TRUE(test::RunUntil([&] { return IsIndexed("座位"); }));
  Search("座位");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  EXPECT_TRUE(Shows("scope_box"));
  EXPECT_FALSE(page_->GetFolderTreeView()->IsVisible());
  // The window may be missing or may exist hidden; both count as no proposals.
  const auto proposals = [] {
    auto* const window = test::FindOpen<ui::SearchResultWindow>();
    return window && platform::IsVisible(window->GetHandle());
  };
  ASSERT_TRUE(test::RunUntil(proposals));
  test::act::Settle();
  test::SaveScreen("mail_search");
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyReturn);  // "the sender has": nobody
  // "座位" stands in a subject and in no sender, so this choice must empty the list. Asking for the
  // empty box as well makes sure that the page has settled on having no result.
  EXPECT_TRUE(test::RunUntil([&] { return Count() == 0 && Shows("box_empty"); }, 30000));
  EXPECT_FALSE(proposals());
  // The typed word stays while the field changes from sender to subject, so the one mail comes
  // back without a new Search.
  test::Click(window_, "op_subject");
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 1));
  page_->FocusSearch();
  // One Escape is enough to leave the search here, since the proposals were already closed above.
  test::act::Press(platform::kKeyEscape);
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 3));
  EXPECT_TRUE(page_->GetFolderTreeView()->IsVisible());
}

TEST_F(MailSearchTest, WhatIsDeletedThereComesBackInItsPlaceAndNewMailsWaitInTheirFolder) {
  const std::shared_ptr<ui::MailController> controller = page_->GetMailController();
  ui::MailList* const list = page_->GetMailList();
  // Mode and count are checked together, because a count alone could also fit a list of the other
  // mode.
  const auto shows = [&](ui::MailListKey::Mode mode, int count) {
    return test::RunUntil([&] { return controller->GetListKey().mode == mode && Count() == count; }, 30000);
  };
  Deliver("INBOX", "许南乔 <xu@b.example>", "座位牌");
  // Four are the three mails of the fixture and this one. Two of them have "座位" in the subject,
  // which is the 2 expected of the search below.
  ASSERT_TRUE(test::RunUntil([&] { return Count() == 4 && IsIndexed("座位牌"); }, 30000));
  Search("座位");
  ASSERT_TRUE(shows(ui::MailListKey::kSearch, 2)) << Count();
  const cache::MailId first = controller->GetModel()->GetKey(0);
  list->SetSelectedRows({controller->GetModel()->GetRow(0)});
  controller->DeleteMails(list->GetSelectedMetas());
  // Checked without waiting: the row has to leave the list at once, while the deletion can still
  // be undone.
  EXPECT_EQ(Count(), 1);
  Deliver("INBOX", "Neu <neu@f.example>", "Another one");
  test::act::Settle();
  test::SavePicture(window_->GetHandle(), "mail_search_deleted");
  ui::MailOperationScheduler::GetInstance()->Undo();
  ASSERT_TRUE(shows(ui::MailListKey::kSearch, 2)) << Count();
  // The same key at row 0 shows that the mail returned to its old place and was not appended; it
  // must be selected again, too.
  EXPECT_EQ(controller->GetModel()->GetKey(0), first);
  EXPECT_EQ(list->GetSelectedMailIds(), std::vector{first});
  test::act::Settle();
  test::SavePicture(window_->GetHandle(), "mail_search_undone");
  page_->FocusSearch();
  for (int i = 0; i < 2; ++i) test::act::Press(platform::kKeyEscape);  // the proposals go first
  // Five are the three from the start, "座位牌" and "Another one"; the undone deletion takes nothing
  // away.
  EXPECT_TRUE(shows(ui::MailListKey::kMailbox, 5)) << Count();
}

TEST_F(MailSearchTest, MailsThatComeJoinWhatWasFound) {
  ASSERT_TRUE(test::RunUntil([&] { return IsIndexed("座位"); }));
  Search("座位");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  Deliver("INBOX", "许南乔 <xu@b.example>", "座位牌");
  Deliver("INBOX", "Neu <neu@f.example>", "Another one");
  // Starts the fetch by hand, so that the new mails arrive while the search is still open.
  const auto fetch = [&] {
    qx::FlowManager::GetInstance()->Get<qx::MailNotificationFlowScheduler>()->StartFetch(account_, false);
  };
  fetch();
  // Of the two new mails one matches, so the count goes from 1 to 2 and not to 3.
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 2, 30000));
  Search("nothing like that");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 0));
  // The subject has a capital N and the query a small one, so this also shows that case does not
  // matter. It turns an empty result into one with a row.
  Deliver("INBOX", "Neu <neu@f.example>", "Nothing like that");
  fetch();
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 1, 30000));
}

TEST_F(MailSearchTest, WhatIsNotHereIsFoundOnTheServerAndADeadOneSaysSo) {
  Search("kepler");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1, 30000)) << "the folder was never opened";
  EXPECT_FALSE(Shows("search_failed"));
  test::act::Press(platform::kKeyReturn);  // the word is complete
  test::act::Press(platform::kKeyReturn);
  test::act::Press(platform::kKeyDown);
  EXPECT_EQ(page_->GetMailList()->GetSelectedRows().size(), 1u) << "from the box into the list";
  test::SavePicture(window_->GetHandle(), "mail_search_server");
  Search("galilei");
  ASSERT_TRUE(test::RunUntil([&] { return Count() == 0 && Shows("box_empty"); }, 30000));
  // A server that answers with nothing is no failure; the two outcomes have their own controls.
  EXPECT_FALSE(Shows("search_failed"));

  server_.Stop();
  Search("tycho");
  ASSERT_TRUE(test::RunUntil([&] { return Shows("search_failed"); }, 60000));
  EXPECT_FALSE(Shows("search_no_result"));
  EXPECT_TRUE(Shows("btn_search_server")) << "to try again";
  test::SavePicture(window_->GetHandle(), "mail_search_failed");
}

// Both accounts have a mail from Tycho, but the second server is stopped before the search, so the
// one row expected is "Parallax" from the first.
TEST_F(MailSearchTest, ADeadServerBesideAnotherIsAskedAgain) {
  test::Dovecot second;
  second.AddUser("berta", "secret");
  second.Deliver("berta", "Work", "From: Tycho <t@f.example>\r\nSubject: Comets\r\nMessage-ID: <c@x>\r\n\r\nHello\r\n");
  Deliver("Work", "Tycho <t@f.example>", "Parallax");
  client_.AddIMAPAccount(second, "berta", "secret");
  second.Stop();
  Search("tycho");
  ASSERT_TRUE(test::RunUntil([&] { return Shows("ob_range_all"); }));
  test::Click(window_, "ob_range_all");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1, 30000));
  // An ASSERT inside a lambda leaves just the lambda, which is why the callers wrap it in
  // ASSERT_NO_FATAL_FAILURE. Settling lets the click take effect before the caller looks at the
  // labels of the last round.
  const auto ask = [&] {
    ASSERT_TRUE(test::RunUntil([&] { return Shows("btn_search_server"); }, 60000));
    test::Click(window_, "btn_search_server");
    test::act::Settle();
  };
  // Asking twice shows that a failed retry can be repeated, and that the row already found is
  // neither lost nor listed a second time.
  for (int i = 0; i < 2; ++i) {
    ASSERT_NO_FATAL_FAILURE(ask());
    ASSERT_TRUE(test::RunUntil([&] { return Shows("search_failed"); }, 60000));
    EXPECT_EQ(Count(), 1);
  }
  second.Start();
  ASSERT_NO_FATAL_FAILURE(ask());
  EXPECT_TRUE(test::RunUntil([&] { return !Shows("search_server"); }, 60000)) << "all have answered";
}

}  // namespace
