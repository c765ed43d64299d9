/*
 * Drives the mail list and its controller in a test window and compares rows, selection and stored
 * mails. A test calls UseAccount first, because Store and Show find their folders through
 * account_. Store writes mails straight into the database, Show asks for a list and waits for its
 * first row, and then mails are deleted, moved, marked, searched for or reported as new. Pages and
 * changes come in later, so results that take time are polled with RunUntil or Becomes, while
 * plain comparisons demand that something holds at once. WholeFolderTest and FoundMailsTest add
 * selections that reach beyond the listed rows.
 */
#include "ui/mail_page/mail_controller.h"

#include "engine/folders/folder_service.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/rules/aggregation_rules.h"
#include "engine/search/search_account.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/long_change.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/search_index_util.h"
#include "platform/base/time.h"
#include "platform/files/full_disk.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"
#include "storage/search/match_expression.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_list.h"
#include "ui/msgbox/msg_box.h"

namespace {

using ui::MailListKey;
using Subjects = std::vector<std::string>;

// In milliseconds, like the dates of the mails: 60 * 60 * 1000.
constexpr int64_t kHour = 3'600'000;

class MailControllerTest : public test::WindowTest {
 protected:
  // window_ has its initializer below and is therefore open before this body looks for its boxes.
  // The controller is connected to the list before callbacks are bound and Init runs.
  MailControllerTest() {
    auto* const box = window_->FindControl<ui::Box>("list_box");
    list_ = new ui::MailList;
    box->Add(list_);
    controller_ = std::make_shared<ui::MailController>(list_, std::make_shared<ui::MailModel>());
    controller_->SetTipsContainers(box, window_->FindControl<ui::Box>("empty_box"));
    list_->SetController(controller_);
    controller_->BindCallbacks();
    list_->Init();
    list_->BindNotifications();
    // Does what a page does around the list: reaching the end of the scroll range asks for the
    // next page. The controller is checked because TearDown drops it before the window goes, and
    // the list may still scroll then.
    list_->AttachEvent(ui::kEventScrollChange, [this](const ui::EventArgs&) {
      const bool at_end = list_->GetScrollPos().height >= list_->GetScrollRange().height;
      if (controller_ && at_end) controller_->LoadingMore(true);
      return true;
    });
    test::act::Settle();
  }

  void TearDown() override {
    controller_.reset();  // its last owner is the list, which goes with the window
    WindowTest::TearDown();
  }

  // Makes this the account of the test and gives it the folders that tests ask for by type. The
  // inbox is not among them, it has to come with the account.
  void UseAccount(int64_t account) {
    account_ = account;
    entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
    const std::pair<const char*, entity::MailboxType> kFolders[] = {{"Drafts", entity::kDrafts},
                                                                    {"Sent", entity::kSent},
                                                                    {"Spam", entity::kSpam},
                                                                    {"Trash", entity::kDeletedItems},
                                                                    {"Work", entity::kUserFolder}};
    for (const auto& [id, type] : kFolders) {
      // An account may have a folder of that type already, perhaps under another name. A second
      // one would leave it open which of them Folder finds, so tests should go by Folder(type).Id.
      if (!cache::GetMailboxByType(account_, type).Id.empty()) continue;
      mailboxes.push_back({.account_id = account_,
                           .account_kind = entity::kImap,
                           .Id = id,
                           .DisplayName = id,
                           .Type = type,
                           .SyncState = entity::kOnServer});
    }
    cache::UpdateMailboxes(account_, mailboxes);
  }
  // Looks into the cache at each call, so it also finds a folder whose id or state has changed
  // since.
  entity::Mailbox Folder(entity::MailboxType type) const { return cache::GetMailboxByType(account_, type); }

  // Named "inbox 0", "inbox 1": each an hour older than the one before it.
  entity::MailMetas Store(entity::MailboxType folder, const std::string& name, int count, int64_t newest = 0,
                          const std::string& topic = "") {
    std::vector<std::shared_ptr<entity::MailMeta>> mails;
    for (int i = 0; i < count; ++i) {
      auto mail = std::make_shared<entity::MailMeta>();
      mail->account_id = account_;
      mail->account_kind = entity::kImap;
      // The number runs on through all calls in a test, so no two stored mails share a RemoteId.
      mail->RemoteId = std::to_string(++uid_);
      mail->Mailbox = Folder(folder).Id;
      mail->Subject = name + " " + std::to_string(i);
      mail->Froms = {"Anna", "anna@b.example"};
      // With count 3 and newest 4 * kHour the mails are 4, 3 and 2 hours ahead of now_. A negative
      // value puts them behind those that are stored already.
      mail->OrigDate = mail->ReceivedDate = now_ + newest - i * kHour;
      // Without a topic a mail is a conversation of its own, named by its subject. With one, all
      // mails of the call and of others with the same topic share a row.
      mail->Topicid = topic.empty() ? mail->Subject : topic;
      mails.push_back(mail);
    }
    // The records handed back are the ones that were inserted, and tests use their LocalId
    // afterwards, so the insert has to be over before this returns.
    client_.OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas(mails); });
    return {mails.begin(), mails.end()};
  }
  bool Show(entity::MailboxType folder, const std::string& newest, MailListKey::Filter filter = MailListKey::kAll) {
    controller_->ShowList({.filter = filter, .mailbox = Folder(folder)});
    // The count is asked first because there is no key for row 0 while the list is empty. The
    // result is false when that mail does not come to the top in time.
    return test::RunUntil([&] { return Count() > 0 && SubjectOf(0) == newest; });
  }
  // As after scrolling to its end, with all rows selected.
  void ShowWhole(const entity::MailMetas& mails) {
    // Adds the records by hand instead of loading page after page. Then the selection holds each
    // of them, and not a range of which only a part is listed.
    ui::MailListCacheUtil::AddMails(mails);
    controller_->GetModel()->AddMails(mails);
    list_->Refresh();
    list_->SetSelectedRows(controller_->GetModel()->GetRows());
  }
  int Count() const { return controller_->GetModel()->GetCount(); }
  std::string SubjectOf(int row) const {
    const entity::MailMetaPtr mail = controller_->GetModel()->GetMeta(controller_->GetModel()->GetKey(row));
    return mail ? mail->Subject : "";
  }
  Subjects InView() const {  // "": not listed yet
    Subjects subjects;
    const ui::MailModel& model = *controller_->GetModel();
    // Here a place is a position among all conversations of the folder, listed or not, whereas
    // GetRow and Count deal only with listed rows. With 3000 mails a place can be 2999 while Count
    // is below 200.
    for (const int place : list_->GetVisibleItems()) {
      const ui::MailInfoPtr row = model.GetRowAt(place);
      subjects.push_back(row ? model.GetMeta(row->id)->Subject : "");
    }
    return subjects;
  }
  // Also true when no row is in view at all, so it tells only that nothing visible is still
  // waiting for its mail.
  bool ShowsAll() const { return std::ranges::count(InView(), "") == 0; }
  std::set<std::string> Folders() const {
    std::set<std::string> folders;
    for (const entity::MailMetaPtr& mail : controller_->GetModel()->GetAllMetas()) folders.insert(mail->Mailbox);
    return folders;
  }
  void ToEnd() {
    test::act::Settle();  // the scroll bar knows the new rows
    // Goes to the far end of the range, which the handler in the constructor answers with a
    // request for more.
    list_->SetScrollPosY(list_->GetScrollRange().height);
  }

  test::HostWindow* const window_ =
      test::HostWindow::Open(R"(<Box bkcolor="bk_white"><Box name="list_box"/><Box name="empty_box"/></Box>)");
  ui::MailList* list_ = nullptr;
  std::shared_ptr<ui::MailController> controller_;
  int64_t account_ = 0;
  // Cut to a full hour. The dates of mails delivered to a server are divided by 1000, and this way
  // they lose nothing.
  const int64_t now_ = platform::NowMs() / kHour * kHour;
  int uid_ = 0;
};

TEST_F(MailControllerTest, AFolderOfTheServerIsReadToItsEnd) {
  constexpr int kMails = 230;
  test::Dovecot server;
  server.AddUser("lin@a.example", "secret");
  // From the oldest to the newest, so that mail 0 is the last to arrive and also has the latest
  // date.
  for (int i = kMails - 1; i >= 0; --i) {
    server.DeliverAs("lin@a.example", "INBOX",
                     "From: anna@b.example\r\nTo: lin@a.example\r\nSubject: mail " + std::to_string(i) +
                         "\r\nMessage-ID: <" + std::to_string(i) + "@b.example>\r\n\r\nHello\r\n",
                     "S", (now_ - i * kHour) / 1000);
  }
  UseAccount(client_.AddIMAPAccount(server, "lin@a.example", "secret"));
  ASSERT_TRUE(Show(entity::kInbox, "mail 0"));
  // Whoever keeps to the end gets there, also when he scrolls while a page is still being fetched.
  ASSERT_TRUE(test::RunUntil([&] {
    ToEnd();
    return Count() == kMails;
  })) << Count();
  for (int i = 0; i < kMails; ++i) EXPECT_EQ(SubjectOf(i), "mail " + std::to_string(i));
}

TEST_F(MailControllerTest, EveryStoredMailHasItsPlaceAndIsListedWhenItIsSeen) {
  constexpr int kMails = 3000;
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ui::MailModel& model = *controller_->GetModel();
  list_->SetFocus();
  // The jump has to wait for the number of places and then go to the last one. Count below 200
  // shows that only the pages around the end were read.
  test::act::Press(platform::kKeyEnd);  // before the rows are counted
  ASSERT_TRUE(test::Becomes([&] { return InView().back(); }, "inbox " + std::to_string(kMails - 1)));
  EXPECT_LT(Count(), 200) << "not what lies between";
  test::act::Press(platform::kKeyUp);
  ASSERT_EQ(list_->GetSelectedRows().size(), 1u);
  EXPECT_EQ(model.GetMeta(list_->GetSelectedRows()[0]->id)->Subject, "inbox " + std::to_string(kMails - 1));

  // The height of 1500 rows is the top of place 1500, so that mail is the first in view.
  list_->SetScrollPosY(static_cast<int>(list_->GetItemsHeight(1500)));
  ASSERT_TRUE(test::RunUntil([&] { return ShowsAll(); }));
  EXPECT_EQ(InView().front(), "inbox 1500");
  // From the oldest one to that in the middle.
  controller_->ListBetween(list_->GetSelectedRows()[0]->id, model.GetRowAt(1500)->id);
  controller_->RunOnSelection(window_->GetHandle(), ui::MailMenuHandler::kMailListMenu, ui::MailMenuHandler::kDelete);
  EXPECT_TRUE(test::Becomes([&] { return model.GetPlaceCount(); }, 1500)) << "also what was not listed yet";
  ui::MailOperationScheduler::GetInstance()->Undo();
  EXPECT_TRUE(test::Becomes([&] { return list_->GetSelectedRows().size(); }, kMails - 1500));
  EXPECT_EQ(model.GetPlaceCount(), kMails);

  Store(entity::kUserFolder, "work", 3);
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  list_->SetFocus();
  // End is pressed in the short list just before the list changes. If it were kept for later, the
  // inbox would open at its end instead of at "inbox 0".
  test::act::Press(platform::kKeyEnd);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ASSERT_TRUE(test::Becomes([&] { return model.GetPlaceCount(); }, kMails));
  EXPECT_EQ(InView().front(), "inbox 0") << "the end was that of another list";
}

TEST_F(MailControllerTest, ShiftAndEndSelectAlsoWhatIsNotListedYet) {
  constexpr int kMails = 3000;
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetPlaceCount(); }, kMails));
  list_->SetFocus();
  // Two steps down select the second row. From there to the end it is all but the first: 2999 of
  // 3000.
  for (int i = 0; i < 2; ++i) test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyEnd, {.shift = true});
  EXPECT_TRUE(test::Becomes([&] { return list_->GetSelectedRows().size(); }, kMails - 1));

  Store(entity::kUserFolder, "work", 3);
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetPlaceCount(); }, kMails));
  list_->SetFocus();
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyEnd, {.shift = true});
  // Makes sure that the rows at the end are still being fetched. Otherwise the removal would not
  // fall into the time in which the wide selection is pending.
  ASSERT_FALSE(ShowsAll());
  list_->RemoveFromList({list_->GetSelectedRows()[0]->id});
  ASSERT_TRUE(test::RunUntil([&] { return ShowsAll(); }));
  test::act::Settle();
  EXPECT_EQ(list_->GetSelectedRows().size(), 1u) << "who deletes meanwhile has the next mail, not all that follow";
}

TEST_F(MailControllerTest, ARowThatGathersByARuleHoldsAlsoWhatNobodyHasScrolledTo) {
  // From 0 to 99 there are 19 numbers with a 9: nine that end with it below 90, and the ten from
  // 90 to 99. Three hundreds make 57.
  constexpr int kMails = 300, kGathered = 3 * 19;  // each number with a 9
  UseAccount(AddAccount("lin@a.example"));
  qx::AddSubjectAggregationRule(account_, "9");
  Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  const ui::MailModel& model = *controller_->GetModel();
  // The 57 gathered mails take one place together: 300 - 57 + 1 = 244. That row stands where its
  // newest mail does, behind inbox 0 to 8, which is row 9.
  ASSERT_TRUE(test::Becomes([&] { return model.GetPlaceCount(); }, kMails - kGathered + 1));
  const ui::MailInfoPtr row = model.GetRow(9);
  ASSERT_TRUE(row && row->children);
  EXPECT_EQ(row->children->size(), size_t{kGathered});
}

TEST_F(MailControllerTest, AMailThatCameBehindAnotherPageShowsWhenTheListDoes) {
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", 2);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  // The mail comes in while the list is hidden. The model has three rows then, but the list must
  // also have built its elements for them by the time it shows again.
  list_->SetVisible(false);
  controller_->OnNewMails(account_, Store(entity::kInbox, "new", 1, kHour));
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 3));
  using Contacts = notify::ContactsNotification;
  Contacts::GetList()->Notify(&Contacts::Observer::OnContactViewsChangeEnd);  // draws what is drawn anew
  list_->SetVisible(true);
  test::act::Settle();
  EXPECT_EQ(list_->GetVisibleElements().size(), 3u);
}

// What the user does next is for that draft, and never for its neighbour.
TEST_F(MailControllerTest, ADraftThatWasSavedStaysSelectedWhateverItsIdIsNow) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas drafts = Store(entity::kDrafts, "draft", 3);
  ASSERT_TRUE(Show(entity::kDrafts, "draft 0"));
  // Passes published changes on to the controller. Without it PublishMailChanges would not reach
  // OnNewMails in this test.
  notify::MailNotificationDelegate page;
  page.OnMailsUpdated = std::bind_front(&ui::MailController::OnNewMails, controller_.get());
  Subjects read;
  list_->SetOnSelectionReplaced([&] {
    for (const entity::MailMetaPtr& mail : list_->GetSelectedMetas()) read.push_back(mail->Subject);
  });
  list_->SetSelectedRows({controller_->GetModel()->GetRow(1)});
  // A copy with the same LocalId but a new subject and a later date: it moves from row 1 to the
  // top, and the selection has to go with it and be reported once.
  const auto same = std::make_shared<entity::MailMeta>(*drafts[1]);
  same->Subject = "again";
  same->ReceivedDate = now_ + kHour;
  qx::PublishMailChanges(account_, {.saved = {same}});
  ASSERT_TRUE(test::Becomes([&] { return read; }, Subjects{"again"}));
  EXPECT_EQ(SubjectOf(0), "again");
  // This time the draft comes back under a new LocalId. The entry in .earlier leads from the new
  // id to the old one, by which the selection passes to "other 0" and not to a neighbour. One
  // saved and one removed leave three rows.
  const entity::MailMetaPtr other = Store(entity::kDrafts, "other", 1, 2 * kHour).front();
  qx::PublishMailChanges(account_,
                         {.saved = {other}, .removed = {same->LocalId}, .earlier = {{other->LocalId, same->LocalId}}});
  EXPECT_TRUE(test::Becomes([&] { return read; }, Subjects{"again", "other 0"}));
  EXPECT_EQ(Count(), 3);
}

// Exchange tells of the conversation only with the text.
TEST_F(MailControllerTest, AMailJoinsItsConversationWhenItIsRead) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", 3);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  EXPECT_EQ(Count(), 3);
  list_->SetSelectedRows({controller_->GetModel()->GetRow(2)});
  // The change is made on a copy, so the model learns of it only through PublishMailTopic. Then
  // row 2 belongs to row 0, and two rows are left of three.
  entity::MailMeta read = *mails[2];
  read.Topicid = mails[0]->Topicid;
  cache::PublishMailTopic(read);
  EXPECT_EQ(Count(), 2);
  EXPECT_EQ(list_->GetSelectedMetas().size(), 2u) << "its conversation is selected with it";
}

// Else the list has two rows for it, until it is read anew.
TEST_F(MailControllerTest, TheMailBetweenOthersJoinsThemWhenItComesLast) {
  UseAccount(AddAccount("lin@a.example"));
  const auto receive = [&](const std::string& id, const std::string& answered) {
    const auto mail = std::make_shared<entity::MailMeta>();
    mail->account_id = account_;
    mail->account_kind = entity::kImap;
    mail->Mailbox = Folder(entity::kInbox).Id;
    // One millisecond later for each mail, so the last one received is the newest.
    mail->ReceivedDate = now_ + ++uid_;
    mail->MessageId = id;
    if (!answered.empty()) mail->InReplyTos = std::vector{answered};
    // The topic is merely the id of the mail that was answered. So "third" has the topic "second"
    // and shares nothing with "first" until "second" arrives, whose own id and topic name both of
    // them.
    mail->Topicid = answered;
    client_.OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas({mail}); });
    return entity::MailMetas{mail};
  };
  receive("first", "");
  receive("third", "second");
  controller_->ShowList({.mailbox = Folder(entity::kInbox)});
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 2));
  // Selects the row of "third". When the two rows become one, the selection must cover all three
  // mails.
  list_->SetSelectedRows({controller_->GetModel()->GetRow(0)});
  controller_->OnNewMails(account_, receive("second", "first"));
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetMailCount(); }, 3));
  EXPECT_EQ(Count(), 1);
  EXPECT_EQ(list_->GetSelectedMetas().size(), 3u);
}

// It would become read, and perhaps nobody is there.
TEST_F(MailControllerTest, WhatOthersTakeAwayChoosesNothing) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", 5);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  const auto select_first = [&] { list_->SetSelectedRows({controller_->GetModel()->GetRow(0)}); };
  select_first();
  // The mail is taken away from outside, so its place in the selection stays empty. The same holds
  // for the move below.
  qx::RemoveMailsCompletely(account_, {mails[0]->LocalId});
  EXPECT_TRUE(list_->GetSelectedRows().empty());
  select_first();
  qx::MarkMoved({mails[1]}, Folder(entity::kUserFolder).Id);  // by a rule
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 3));
  EXPECT_TRUE(list_->GetSelectedRows().empty());
  select_first();
  const auto deletion = [&](const entity::MailMetaPtr& mail) {
    return std::make_unique<ui::MailOperationDelete>(entity::MailMetas{mail}, nullptr);
  };
  // Only an operation that goes through the scheduler, as the user's do, selects the next mail.
  // Inbox 0 to 2 are gone by now, so that is inbox 3.
  ui::MailOperationScheduler::GetInstance()->SetOperation(deletion(mails[2]));
  ASSERT_EQ(list_->GetSelectedMetas().size(), 1u) << "the user goes on";
  EXPECT_EQ(list_->GetSelectedMetas()[0]->Subject, "inbox 3");
}

TEST_F(MailControllerTest, WhatComesAndGoesDoesNotMoveTheMailsInView) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas stored = Store(entity::kInbox, "inbox", 300);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  EXPECT_EQ(Count(), 50) << "one page";
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetPlaceCount(); }, 300));
  // Ten pixels into row 60, so the position is not at the edge of a row and a wrong correction
  // would show.
  list_->SetScrollPosY(static_cast<int>(list_->GetItemsHeight(60)) + 10);
  ASSERT_TRUE(test::RunUntil([&] { return ShowsAll(); }));
  const Subjects in_view = InView();
  ASSERT_EQ(in_view.front(), "inbox 60");

  // Three rows come in above the view. The scroll position has to grow by their height, or the
  // view would slide from inbox 60 to inbox 57.
  controller_->OnNewMails(account_, Store(entity::kInbox, "new", 3, 4 * kHour));
  ASSERT_TRUE(test::Becomes([&] { return SubjectOf(0); }, "new 0"));
  EXPECT_EQ(InView(), in_view);
  // Three new mails are in front, so key 5 is inbox 2. Of 303 places 302 are left.
  qx::RemoveMailsCompletely(account_, {controller_->GetModel()->GetKey(5).mail_id});
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetPlaceCount(); }, 302));
  EXPECT_EQ(InView(), in_view);
  // An answer takes the conversation at the top of the view away.
  controller_->OnNewMails(account_, Store(entity::kInbox, "answer", 1, 5 * kHour, "inbox 60"));
  ASSERT_TRUE(test::Becomes([&] { return SubjectOf(0); }, "answer 0"));
  EXPECT_EQ(controller_->GetModel()->GetPlaceCount(), 302);
  EXPECT_EQ(Subjects(in_view.begin() + 1, in_view.end()), [&] {
    const Subjects now = InView();
    return Subjects(now.begin() + 1, now.end());
  }());

  const entity::MailMetas conversations;
  // An empty list is passed, not null: it says that the conversation was looked up and has no more
  // mails. So the row can be there at once, without a wait.
  controller_->OnNewMails(account_, Store(entity::kInbox, "whole", 1, 6 * kHour), &conversations);
  EXPECT_EQ(SubjectOf(0), "whole 0") << "all that its row shows was told with it";

  std::vector<int64_t> range;  // from above into the view
  for (int i = 10; i < 63; ++i) {
    // Inbox 60 now belongs to the conversation at the top and is kept. Since 10 to 62 go
    // otherwise, the first that is left in the view is inbox 63.
    if (i != 60) range.push_back(stored[i]->LocalId);
  }
  qx::RemoveMailsCompletely(account_, range);
  EXPECT_TRUE(test::Becomes([&] { return InView().front(); }, "inbox 63"));
}

TEST_F(MailControllerTest, AConversationThatComesInIsWholeAlsoWithWhatIsOlderThanTheShownPage) {
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", 300);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  // 200 hours back lies far behind the first page of 50. The older mail must come in with the
  // newer one all the same, because they share a row.
  entity::MailMetas moved = Store(entity::kInbox, "question", 1, -200 * kHour, "moved here");
  moved.push_back(Store(entity::kInbox, "answer", 1, kHour, "moved here").front());
  const entity::MailMetas none;
  controller_->OnNewMails(account_, moved, &none);
  EXPECT_EQ(SubjectOf(0), "answer 0");
  const entity::MailMetas shown = controller_->GetModel()->GetAllMetas();
  EXPECT_EQ(std::ranges::count_if(shown, [](const entity::MailMetaPtr& mail) { return mail->Topicid == "moved here"; }),
            2);
}

TEST_F(MailControllerTest, WhatWasDeletedForEverDoesNotComeBackWithANewMailOfItsConversation) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas read = Store(entity::kInbox, "question", 3, 0, "talk");
  ASSERT_TRUE(Show(entity::kInbox, "question 0"));
  qx::RemoveMailsCompletely(account_, {read[1]->LocalId});
  const auto get_count = [&] { return controller_->GetModel()->GetAllMetas().size(); };
  ASSERT_TRUE(test::Becomes([&] { return get_count(); }, 2));
  // The list of the conversation was read before the deletion and still has read[1]. The model
  // must not take it from there: two mails are left, and the answer makes three.
  controller_->OnNewMails(account_, Store(entity::kInbox, "answer", 1, kHour, "talk"), &read);
  EXPECT_EQ(SubjectOf(0), "answer 0");
  EXPECT_EQ(get_count(), 3);
}

TEST_F(MailControllerTest, SentMailsStayInTheirConversationsWhenTheirFolderIsRenamed) {
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "question", 1, 0, "talk");
  Store(entity::kSent, "answer", 1, -kHour, "talk");
  ASSERT_TRUE(Show(entity::kInbox, "question 0"));
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetAllMetas().size(); }, 2));
  entity::Mailbox renamed = Folder(entity::kSent);
  // Gives the copy its new id and keeps the old one in a single step; the publication needs both.
  // The row takes the sent mail from another folder, so it has to learn the new id as well.
  const std::string old_id = std::exchange(renamed.Id, "Sent Items");
  qx::PublishRenamedMailboxes(account_, {{old_id, renamed}});
  test::act::Settle();
  EXPECT_EQ(controller_->GetModel()->GetAllMetas().size(), 2);
}

TEST_F(MailControllerTest, NoAnswerForAnotherListReachesTheOneThatShows) {
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", 200);
  Store(entity::kUserFolder, "work", 3);
  const std::set<std::string> work = {Folder(entity::kUserFolder).Id};
  for (int i = 0; i < 5; ++i) {
    ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
    // Mails of the inbox that are reported again after the list has changed. The requests for the
    // end and the top may also still be on their way then, and none of it may get into the other
    // folder's three rows.
    const entity::MailMetas late = controller_->GetModel()->GetAllMetas();
    ToEnd();
    controller_->LoadingTop();
    controller_->ShowList({.mailbox = Folder(entity::kUserFolder)});
    controller_->ShowList({.mailbox = Folder(entity::kInbox)});
    controller_->OnNewMails(account_, late);
    ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
    controller_->OnNewMails(account_, late);
    EXPECT_EQ(Count(), 3);
    EXPECT_EQ(Folders(), work);
  }
  // Nothing of the lists before keeps the next one from loading.
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ASSERT_TRUE(test::Becomes([&] { return controller_->GetModel()->GetPlaceCount(); }, 200));
  ToEnd();
  EXPECT_TRUE(test::RunUntil([&] { return ShowsAll() && InView().back() == "inbox 199"; })) << Count();
}

TEST_F(MailControllerTest, WhatWasTakenBackIsThereAsBefore) {
  UseAccount(AddAccount("lin@a.example"));
  Store(entity::kInbox, "inbox", 5);
  const entity::MailMetas asked = Store(entity::kInbox, "question", 2, kHour, "talk");
  Store(entity::kSent, "answer", 1, 2 * kHour, "talk");
  ASSERT_TRUE(Show(entity::kInbox, "question 0"));
  // The two questions lie in the inbox and the answer among the sent mails, which makes three in
  // one row.
  const auto talk = [&] { return controller_->GetModel()->GetRow(0)->GetMailIds().size(); };
  ASSERT_EQ(talk(), 3u);

  auto* const scheduler = ui::MailOperationScheduler::GetInstance();
  const auto move = [&](const entity::MailMetas& mails) {
    scheduler->SetOperation(std::make_unique<ui::MailOperationMove>(mails, Folder(entity::kUserFolder).Id, false));
  };
  list_->SetSelectedRows({controller_->GetModel()->GetRow(0)});
  move(asked);
  EXPECT_EQ(Count(), 5);
  // Only SetOperation was called so far, no Flush. The store already has the mails in the new
  // folder, so Undo has to change it back too.
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kUserFolder).Id).size(), 2u) << "what is done is stored";
  EXPECT_EQ(list_->GetSelectedMetas().front()->Subject, "inbox 0") << "the next one takes its place";
  scheduler->Undo();
  EXPECT_EQ(Count(), 6);
  EXPECT_EQ(list_->GetSelectedMetas().front()->Subject, "question 0") << "selected again";
  // The moved mails return at once, but the sent one is added to the row later, hence the wait.
  // The inbox holds 5 + 2 mails again.
  EXPECT_TRUE(test::Becomes([&] { return talk(); }, 3)) << "with the answer in the folder of sent mails";
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).size(), 7u);

  move(asked);
  // The mails vanish while the move can still be taken back. Undo must leave them away and not
  // list records that no longer exist.
  qx::RemoveMailsCompletely(account_, {asked[0]->LocalId, asked[1]->LocalId});  // the server has them no more
  scheduler->Undo();
  test::act::Settle();
  EXPECT_EQ(SubjectOf(0), "inbox 0");
}

// More than one task changes at a time.
TEST_F(MailControllerTest, ThousandsGoAndComeBackInTheirOrder) {
  constexpr int kMails = 2500;
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ShowWhole(mails);

  auto* const scheduler = ui::MailOperationScheduler::GetInstance();
  const std::string target = Folder(entity::kUserFolder).Id;
  const auto move_all = [&] {
    scheduler->SetOperation(std::make_unique<ui::MailOperationMove>(list_->GetSelectedMetas(), target, false));
  };
  move_all();
  EXPECT_EQ(Count(), 0);
  scheduler->Undo();
  // All come back selected. The four rows looked at are the first two, the middle and the last,
  // where a part put back in the wrong order would show.
  ASSERT_TRUE(test::Becomes([&] { return list_->GetSelectedRows().size(); }, kMails)) << Count();
  for (const int row : {0, 1, kMails / 2, kMails - 1}) EXPECT_EQ(SubjectOf(row), "inbox " + std::to_string(row));

  move_all();
  scheduler->Flush();
  qx::SyncMail::MarkFlagged({mails.back()});  // waits until that one has moved
  ASSERT_TRUE(Show(entity::kUserFolder, "inbox 0")) << "the store is read behind them";
  const entity::MailMetas moved = client_.ReadStoredMails(account_, target);
  ASSERT_EQ(moved.size(), size_t{kMails});
  // Exactly one star: the mark was set on the last mail after the move had begun, and must neither
  // be lost nor stop the move.
  EXPECT_EQ(std::ranges::count_if(moved, &entity::MailMeta::Starred), 1);
  EXPECT_TRUE(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).empty());
}

TEST_F(MailControllerTest, AWholeListIsDeletedAndComesBackWithWhatHasHappenedSince) {
  constexpr int kMails = 1500;
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ShowWhole(mails);
  ASSERT_TRUE(controller_->DeleteAllRows());
  EXPECT_EQ(Count(), 0);

  // Two things happen while the deletion can still be undone: one mail goes for good and one comes
  // in. So 1500 - 1 + 1 rows are there after Undo, and only the 1499 that came back are selected.
  qx::RemoveMailsCompletely(account_, {mails[1]->LocalId});  // the server has it no more
  controller_->OnNewMails(account_, Store(entity::kInbox, "late", 1, kHour));
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1)) << "what is deleted stays away";
  ui::MailOperationScheduler::GetInstance()->Undo();
  EXPECT_EQ(Count(), kMails);
  EXPECT_EQ((Subjects{SubjectOf(0), SubjectOf(1), SubjectOf(2)}), (Subjects{"late 0", "inbox 0", "inbox 2"}));
  EXPECT_EQ(list_->GetSelectedRows().size(), size_t{kMails - 1});

  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  ASSERT_TRUE(controller_->DeleteAllRows());
  // The trash gets the 1499 old mails and "late", which is the newest and therefore on top.
  ASSERT_TRUE(Show(entity::kDeletedItems, "late 0")) << "another list carries it out";
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kDeletedItems).Id).size(), size_t{kMails});
}

// Whoever selects all means the folder as it is then, of which the list has the first page.
class WholeFolderTest : public MailControllerTest {
 protected:
  static constexpr size_t kMails = 1200;
  WholeFolderTest() {
    UseAccount(AddAccount("lin@a.example"));
    Store(entity::kInbox, "inbox", kMails);
    Store(entity::kUserFolder, "work", 3);
  }
  void SelectAll() {
    EXPECT_TRUE(Show(entity::kInbox, "inbox 0"));
    list_->SetSelectedRows(controller_->GetModel()->GetRows());
    // Selecting the listed rows is not enough, only SelectRest extends it to the rest of the
    // folder. The few rows afterwards show that the others were not fetched for it.
    controller_->SelectRest();
    EXPECT_LT(Count(), 100);
  }
  void Run(const ui::MailMenuHandler::Command& command) {
    controller_->RunOnSelection(window_->GetHandle(), ui::MailMenuHandler::kMailListMenu, command);
  }
  // Counts what is stored and not what the list shows, so it can differ from Count while a change
  // is under way.
  size_t CountIn(entity::MailboxType folder) { return client_.ReadStoredMails(account_, Folder(folder).Id).size(); }
};

TEST_F(WholeFolderTest, IsDeletedAtOnceAndWithoutWhatComesLater) {
  SelectAll();
  Run(ui::MailMenuHandler::kDelete);
  EXPECT_EQ(Count(), 0);
  ui::MailOperationScheduler::GetInstance()->Undo();
  // Undo selects all 1200 and they are listed then, down to the last one, although only a page was
  // there before.
  ASSERT_TRUE(test::Becomes([&] { return list_->GetSelectedRows().size(); }, kMails)) << "selected as before";
  EXPECT_EQ(SubjectOf(kMails - 1), "inbox " + std::to_string(kMails - 1));

  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  SelectAll();
  Run(ui::MailMenuHandler::kDelete);
  // Comes after the command, so it is not part of what was selected: it stays in the inbox while
  // the 1200 before it go to the trash.
  controller_->OnNewMails(account_, Store(entity::kInbox, "late", 1, kHour));
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0")) << "another list carries it out";
  ASSERT_TRUE(Show(entity::kInbox, "late 0"));
  EXPECT_EQ(CountIn(entity::kInbox), 1u);
  EXPECT_EQ(CountIn(entity::kDeletedItems), kMails);
  EXPECT_EQ(CountIn(entity::kUserFolder), 3u);
}

TEST_F(WholeFolderTest, IsStillMeantWhenAMailGoesMeanwhile) {
  SelectAll();
  list_->RemoveFromList({list_->GetSelectedRows().front()->id});
  // Taking out one listed mail must not reduce the selection to the listed rows, or a deletion
  // would leave the rest of the folder behind.
  EXPECT_TRUE(controller_->GetWholeSelection());
}

TEST_F(WholeFolderTest, HasAlsoAMailThatItsServerDidNotMove) {
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  const cache::MailId mail = controller_->GetModel()->GetKey(0);
  const entity::Mailbox inbox = Folder(entity::kInbox), work = Folder(entity::kUserFolder);
  ui::MailMenuHandler::MoveMails(work.Id, controller_->GetModel()->GetMetas({mail}),
                                 ui::MailMenuHandler::kMailListMenu);
  ui::MailOperationScheduler::GetInstance()->Flush();
  ASSERT_TRUE(test::Becomes([&] { return CountIn(entity::kUserFolder); }, 4));
  entity::MailMetas back;
  // Puts the mail back in the store by hand, as happens when a server refuses the move. The two
  // calls that follow tell the list about it.
  ASSERT_TRUE(client_.OnDb([&] {
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account_);
    return provider->MoveMails({mail.mail_id}, inbox) && provider->GetMailMetasByIds({mail.mail_id}, &back);
  }));
  qx::PublishRestoredMails(account_, back);
  controller_->OnNewMails(account_, back);
  ASSERT_TRUE(test::Becomes([&] { return SubjectOf(0); }, "inbox 0"));
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->SelectRest();
  Run(ui::MailMenuHandler::kDelete);
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  // The mail went away and came back, and must still be counted among those of the folder: 1200 in
  // the trash, none left in the inbox.
  EXPECT_TRUE(test::Becomes([&] { return CountIn(entity::kDeletedItems); }, kMails));
  EXPECT_EQ(CountIn(entity::kInbox), 0u);
}

TEST_F(WholeFolderTest, IsMarkedAndMovedAlsoWhenAnotherListComesAtOnce) {
  SelectAll();
  Run(ui::MailMenuHandler::kFlag);
  // The second command is given while the first may still be at work, and another list follows at
  // once. In the end the mails must have both the star and the new folder.
  Run({ui::MailMenuHandler::kMoveTo, Folder(entity::kSpam).Id});
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  ASSERT_TRUE(Show(entity::kSpam, "inbox 0"));
  EXPECT_EQ(
      std::ranges::count_if(client_.ReadStoredMails(account_, Folder(entity::kSpam).Id), &entity::MailMeta::Starred),
      int{kMails});
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->SelectRest();
  Run({ui::MailMenuHandler::kMoveTo, Folder(entity::kInbox).Id});
  EXPECT_EQ(Count(), 0);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  EXPECT_EQ(CountIn(entity::kInbox), kMails);
}

TEST_F(WholeFolderTest, GoesOnLeavingAfterTheClientWasKilled) {
  std::vector<int64_t> ids;
  for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, Folder(entity::kInbox).Id)) {
    ids.push_back(mail->LocalId);
  }
  const auto get_changes = [&] { return storage::GetSyncProvider(account_)->long_changes(); };
  const std::string trash = Folder(entity::kDeletedItems).Id;
  // Writes down an unfinished move just as a killed client would have left it. No list is involved
  // here, only the store.
  client_.OnDb([&] { return get_changes()->Add(entity::kMoveMail, trash, ids); });
  // One mail is moved elsewhere after the long change was written down. GoOn must pass it over, so
  // the trash gets 1199, and the folder with 3 mails has 4.
  qx::MarkMoved({client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).front()}, Folder(entity::kUserFolder).Id);
  qx::LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([&] { return CountIn(entity::kInbox); }, 0));
  EXPECT_EQ(CountIn(entity::kDeletedItems), kMails - 1);
  EXPECT_EQ(CountIn(entity::kUserFolder), 4u) << "what the user did later counts";
  std::vector<entity::SyncType> types;
  client_.OnDb([&] { return get_changes()->GetTypes(&types); });
  // Nothing may be left in the table, or the next start would carry out the same move again.
  EXPECT_TRUE(types.empty());
}

TEST_F(WholeFolderTest, EndsAsTheUserHasDecidedWhenTheClientIsClosedOnTheWay) {
  const entity::MailMetas mails = client_.ReadStoredMails(account_, Folder(entity::kInbox).Id);
  SelectAll();
  Run(ui::MailMenuHandler::kFlag);
  Run(ui::MailMenuHandler::kUnread);
  // Later than the star for all of them, so it has to win for this one mail when the rest is done
  // after Finish: 1200 unread but only 1199 starred.
  qx::SyncMail::MarkUnflagged({mails.front()});
  qx::ChangesInParts::GetInstance()->Finish();
  qx::LongChange::GoOn(account_);
  const auto count = [&](bool entity::MailMeta::*flag) {
    return std::ranges::count_if(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id), flag);
  };
  EXPECT_TRUE(test::Becomes([&] { return count(&entity::MailMeta::Unread); }, int{kMails}));
  EXPECT_EQ(count(&entity::MailMeta::Starred), int{kMails} - 1);
}

TEST_F(WholeFolderTest, IsNotEmptiedOfWhatIsStillLeavingWhenTheClientIsClosed) {
  SelectAll();
  Run({ui::MailMenuHandler::kMoveTo, Folder(entity::kSpam).Id});
  ASSERT_TRUE(Show(entity::kSpam, "inbox 0"));
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->SelectRest();
  Run({ui::MailMenuHandler::kMoveTo, Folder(entity::kInbox).Id});
  // The list still shows the spam folder while its mails are on their way back to the inbox.
  // Emptying may take only what stays there, which is nothing, so all 1200 must arrive.
  controller_->EmptyMailbox();
  qx::ChangesInParts::GetInstance()->Finish();
  qx::LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([&] { return CountIn(entity::kSpam); }, 0));
  EXPECT_EQ(CountIn(entity::kInbox), kMails);
}

// Neither a long nor a short list takes the user's answers along, or what the filter hides of a conversation.
TEST_F(WholeFolderTest, LosesOnlyWhatLiesThereAndPassesTheFilter) {
  // For each talk there are two mails in the inbox, of which the first is starred, and one sent
  // answer; all three share a row. With the star filter only the starred one goes, without it both
  // mails of the inbox go. The answer is left each time.
  const struct {
    const char* talk;
    MailListKey::Filter filter;
    bool whole;
    std::set<std::string> left;
  } kCases[] = {{"a", MailListKey::kStarred, true, {"a 1", "answer to a 0"}},
                {"b", MailListKey::kStarred, false, {"b 1", "answer to b 0"}},
                {"c", MailListKey::kAll, false, {"answer to c 0"}},
                {"d", MailListKey::kAll, true, {"answer to d 0"}}};
  for (const auto& c : kCases) {
    const std::string name = c.talk;
    qx::SyncMail::MarkFlagged({Store(entity::kInbox, name, 2, kHour, name).front()});
    Store(entity::kSent, "answer to " + name, 1, kHour, name);
    ASSERT_TRUE(Show(entity::kInbox, name + " 0", c.filter));
    ASSERT_EQ(controller_->GetModel()->GetRow(0)->GetMailIds().size(), 3u);
    list_->SetSelectedRows(controller_->GetModel()->GetRows());
    if (c.whole) controller_->SelectRest();
    // Without SelectRest there is no whole selection, and the same deletion runs over the listed
    // rows. Both ways have to give the same result.
    ASSERT_EQ(controller_->GetWholeSelection() != nullptr, c.whole);
    Run(ui::MailMenuHandler::kDelete);
    ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
    const auto get_left = [&] {
      std::set<std::string> left;
      for (const entity::MailboxType folder : {entity::kInbox, entity::kSent}) {
        for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, Folder(folder).Id)) {
          // Looks only at the mails of this talk. The last case deletes the whole inbox, the 1200
          // mails stored by the fixture included.
          if (mail->Topicid == name) left.insert(mail->Subject);
        }
      }
      return left;
    };
    EXPECT_TRUE(test::Becomes([&] { return get_left(); }, c.left)) << name << ": " << get_left().size() << " left";
  }
}

// Also those of which the store has only the list yet.
TEST_F(WholeFolderTest, IsDeletedAlsoWhenTheClientIsKilledAMomentLater) {
  SelectAll();
  Run(ui::MailMenuHandler::kDelete);
  // No other list is opened and nothing is flushed, so the deletion can only go on from what has
  // been written down by now.
  EXPECT_TRUE(test::RunUntil([&] { return qx::ChangesInParts::GetInstance()->is_idle(); }));
  client_.OnDb([] { return true; });
  qx::LongChange::GoOn(account_);  // the next start
  EXPECT_TRUE(test::Becomes([&] { return CountIn(entity::kDeletedItems); }, kMails));
}

TEST_F(WholeFolderTest, HasAlsoWhatShowsAlthoughTheFilterAcceptsItNoLonger) {
  qx::SyncMail::MarkFlagged(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id));
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0", MailListKey::kStarred));
  // The row stays in view after its star is gone, so for the user it belongs to the selection. The
  // filter alone would find 1199 of the 1200 mails.
  controller_->SetStarred({controller_->GetModel()->GetKey(0)}, false);
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->SelectRest();
  Run(ui::MailMenuHandler::kDelete);
  ASSERT_TRUE(Show(entity::kUserFolder, "work 0"));
  EXPECT_TRUE(test::Becomes([&] { return CountIn(entity::kDeletedItems); }, kMails));
}

// However they are to go. The store would take nothing, and all be back with the next look at the folder.
TEST_F(WholeFolderTest, StaysWhenTheDiskIsFull) {
  Store(entity::kSpam, "spam", kMails);
  const auto delete_all = [this] { Run(ui::MailMenuHandler::kDelete); };
  // The same deletion is tried in two folders, and the third case empties one. In the spam folder
  // deleting first asks, so that box has to be answered before the one about the disk can open.
  const struct {
    entity::MailboxType folder;
    const char* newest;
    std::function<void()> remove;
    bool asks;
  } kCases[] = {{entity::kInbox, "inbox 0", delete_all, false},
                {entity::kSpam, "spam 0", delete_all, true},
                {entity::kSpam, "spam 0", [this] { controller_->EmptyMailbox(); }, false}};
  platform::SetFullDiskForTests(cache::GetAccountMeta(account_)->data_path);
  for (const auto& c : kCases) {
    ASSERT_TRUE(Show(c.folder, c.newest));
    list_->SetSelectedRows(controller_->GetModel()->GetRows());
    controller_->SelectRest();
    c.remove();
    if (c.asks) test::Click(test::FindOpen<ui::MsgBox>(), "btn_yes");
    ui::MsgBox* const box = test::FindOpen<ui::MsgBox>();
    ASSERT_TRUE(box);
    EXPECT_EQ(test::TextOf(box, "subject"), ui::GetStringById("STRID_MAIL_OPERATION_DISK_FULL"));
    box->Destroy();
    EXPECT_GT(Count(), 0);
    // Waits until no part of a change is running. A count taken earlier could be right only
    // because the deletion had not begun.
    EXPECT_TRUE(test::RunUntil([] { return qx::ChangesInParts::GetInstance()->is_idle(); }));
    EXPECT_EQ(CountIn(c.folder), kMails);
  }
  platform::SetFullDiskForTests("");
}

TEST_F(MailControllerTest, ThousandsAreStarredAlsoWhenAnotherListComesAtOnce) {
  constexpr int kMails = 1500;
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ShowWhole(mails);
  ASSERT_TRUE(ui::MailMenuHandler::MarkRows(list_->GetSelectedRows(), ui::MailMenuHandler::kToolbarMenu,
                                            ui::MailMenuHandler::kFlag));
  // The list changes right after the command. The 1500 stars must not depend on records that the
  // list has given up meanwhile.
  controller_->ShowList({.mode = MailListKey::kSearch});  // forgets their records
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  const entity::MailMetas stored = client_.ReadStoredMails(account_, Folder(entity::kInbox).Id);
  EXPECT_EQ(std::ranges::count_if(stored, &entity::MailMeta::Starred), kMails);
}

TEST_F(MailControllerTest, TheLastOfTwoChangesHoldsAlsoWhenAnotherListComesAtOnce) {
  constexpr int kMails = 1500;
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", kMails);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ShowWhole(mails);
  // Both commands are given without a wait between them. If parts of the first ran after the
  // second, some stars would be left.
  for (const auto command : {ui::MailMenuHandler::kFlag, ui::MailMenuHandler::kUnflag}) {
    ui::MailMenuHandler::MarkRows(list_->GetSelectedRows(), ui::MailMenuHandler::kToolbarMenu, command);
  }
  controller_->ShowList({.mode = MailListKey::kSearch});
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  const entity::MailMetas stored = client_.ReadStoredMails(account_, Folder(entity::kInbox).Id);
  EXPECT_EQ(std::ranges::count_if(stored, &entity::MailMeta::Starred), 0);
}

TEST_F(MailControllerTest, AMailThatLeavesWhileItsListIsReadIsNotListed) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", 80);
  controller_->ShowList({.mailbox = Folder(entity::kInbox)});
  // The first page has been asked for but is not there yet. It may have been read with both mails
  // in it, so the list has to leave them out when it arrives.
  qx::MarkMoved({mails[0]}, Folder(entity::kUserFolder).Id);
  qx::RemoveMailsCompletely(account_, {mails[1]->LocalId});
  ASSERT_TRUE(test::RunUntil([&] { return Count() > 0; }));
  EXPECT_EQ(SubjectOf(0), "inbox 2");
  controller_->LoadingMore(false);
  // The same with the second page, which has inbox 60. Of 80 mails 77 are left, and waiting for
  // more than 50 means waiting for that page.
  qx::MarkMoved({mails[60]}, Folder(entity::kUserFolder).Id);
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, testing::Gt(50)));
  EXPECT_EQ(Count(), 77);
}

TEST_F(MailControllerTest, WhatIsDeletedWhileTheNextListComesDoesNotComeBackIntoThatOne) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", 1500);
  Store(entity::kUserFolder, "work", 3);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  ShowWhole(mails);
  controller_->ShowList({.mailbox = Folder(entity::kUserFolder)});
  // The new list is asked for but the old rows still show. Emptying by rows is refused then, while
  // deleting the selected mails by their records is possible.
  EXPECT_FALSE(controller_->DeleteAllRows()) << "these are not the rows of that folder";
  controller_->DeleteMails(list_->GetSelectedMetas());
  ASSERT_TRUE(test::Becomes([&] { return SubjectOf(0); }, "work 0"));
  ui::MailOperationScheduler::GetInstance()->Undo();
  test::act::Settle();
  // Undo gives the 1500 mails back to their folder in the store, but the list shows another folder
  // by now and keeps its three rows.
  EXPECT_EQ(Count(), 3);
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).size(), mails.size());
}

class FoundMailsTest : public MailControllerTest {
 protected:
  static constexpr size_t kMails = 1500;
  // Until the first page of them is listed.
  void Find(ui::FoundMails::AcceptCallback accepts) {
    UseAccount(AddAccount("lin@a.example"));
    search::SearchIndexUtil::AddIndex(account_, Store(entity::kInbox, "inbox", kMails));
    ASSERT_TRUE(test::RunUntil([&] {  // one question after the other, or they hold the index up
      const auto answered = client_.Expect<std::function<void(bool)>>();
      qx::AreIndexesBehind({account_}, answered);
      // A search would miss mails that are not indexed yet, so it starts only when the index has
      // caught up with the account.
      return !std::get<0>(answered.Wait());
    }));
    controller_->ShowFoundMails(
        {.expression = std::make_shared<storage::MatchExpression>(storage::MatchWordPrefixes({"inbox"}))},
        std::move(accepts));
    ASSERT_TRUE(test::RunUntil([&] { return Count() > 0; }));
  }
  void SelectFound(ui::FoundMails::AcceptCallback accepts) {
    // A failed ASSERT leaves only the function in which it stands. This macro carries the failure
    // on, so that nothing is selected in an empty list.
    ASSERT_NO_FATAL_FAILURE(Find(std::move(accepts)));
    list_->SetSelectedRows(controller_->GetModel()->GetRows());
    controller_->SelectRest();
  }
};

TEST_F(FoundMailsTest, GoOnBelowTheFirstPageAlsoWhenTheServersHaveNone) {
  ASSERT_NO_FATAL_FAILURE(Find(nullptr));
  const int first_page = Count();
  controller_->found_mails()->SearchOnServer(false);
  // Waits until the question to the servers is over. An answer without mails must not be taken for
  // the end of what is stored here.
  ASSERT_TRUE(test::RunUntil([&] { return !controller_->found_mails()->IsSearching(); }));
  EXPECT_TRUE(test::RunUntil([&] {
    ToEnd();
    return Count() > first_page;
  }));
}

TEST_F(FoundMailsTest, AreAllListedAlsoWhenMoreAreAskedForTwice) {
  ASSERT_NO_FATAL_FAILURE(Find(nullptr));
  // Two requests in a row must not list a page twice or skip one: at the end there are exactly
  // 1500 rows.
  for (int i = 0; i < 2; ++i) controller_->found_mails()->LoadMoreSearchResults();
  ASSERT_TRUE(test::RunUntil([&] { return !controller_->found_mails()->IsSearching(); }));
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->SelectRest();
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, int{kMails}));
}

TEST_F(FoundMailsTest, AreMarkedAtOnceButNotThoseThatTheListDoesNotTake) {
  // Stands for a filter of the list and takes every second LocalId, which makes 750 of 1500.
  const auto accepts = [](const entity::MailMeta& mail) { return mail.LocalId % 2 == 0; };
  ASSERT_NO_FATAL_FAILURE(SelectFound(accepts));
  EXPECT_LT(Count(), 100);
  controller_->RunOnSelection(window_->GetHandle(), ui::MailMenuHandler::kMailListMenu, ui::MailMenuHandler::kFlag);
  const auto count = [&] {
    return std::ranges::count_if(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id),
                                 &entity::MailMeta::Starred);
  };
  EXPECT_TRUE(test::Becomes([&] { return count(); }, int{kMails} / 2));
  // The number alone could be right with the wrong mails, so each stored mail is compared with the
  // filter: starred if it is accepted, and otherwise not.
  EXPECT_TRUE(std::ranges::all_of(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id),
                                  [&](const auto& mail) { return mail->Starred == accepts(*mail); }));
}

TEST_F(FoundMailsTest, ComeBackByThousandsWhenTheirFolderCannotBeMade) {
  ASSERT_NO_FATAL_FAILURE(SelectFound(nullptr));
  ASSERT_TRUE(test::Becomes([&] { return list_->GetSelectedRows().size(); }, kMails)) << Count();

  auto* const scheduler = ui::MailOperationScheduler::GetInstance();
  const std::string target = Folder(entity::kUserFolder).Id;
  scheduler->SetOperation(std::make_unique<ui::MailOperationMove>(list_->GetSelectedMetas(), target, false));
  EXPECT_EQ(Count(), 0);
  entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
  // The folder loses its place on the server after the move was set but before Flush carries it
  // out. So the failure comes late, when the rows have long been taken off the list.
  std::ranges::find(mailboxes, target, &entity::Mailbox::Id)->SyncState = entity::kNotOnServer;
  cache::UpdateMailboxes(account_, mailboxes);  // and there is no server to make it
  scheduler->Flush();
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, int{kMails}));
}

TEST_F(MailControllerTest, MailsComeBackWhenTheirNewFolderIsDeleted) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas mails = Store(entity::kInbox, "inbox", 3);
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  // The first target is in no folder list, the second is being deleted when the move is given. The
  // mail is back after the first round, so the second can use it again.
  for (const std::string target : {"Gone", "Work"}) {  // by another client, or just now by the user
    if (target == "Work") qx::DeleteFolder(account_, {.mailbox_id = target}, 2, {});
    ui::MailMenuHandler::MoveMails(target, {mails.front()}, ui::MailMenuHandler::kMailListMenu);
    EXPECT_EQ(Count(), 2);
    ui::MailOperationScheduler::GetInstance()->Flush();
    EXPECT_TRUE(test::Becomes([&] { return Count(); }, 3)) << target;
    EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).size(), 3u);
  }
}

TEST_F(MailControllerTest, AMailThatWasTakenOutOfAFolderIsNotEmptiedWithIt) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas spam = Store(entity::kSpam, "spam", 4);
  ASSERT_TRUE(Show(entity::kSpam, "spam 0"));
  // Taken out of the spam folder but not flushed yet. EmptyMailbox has to see to that change
  // first, or it would delete a mail that the user has just rescued.
  ui::MailOperationScheduler::GetInstance()->SetOperation(
      std::make_unique<ui::MailOperationMarkSpam>(entity::MailMetas{spam[1]}, false));
  EXPECT_EQ(Count(), 3);
  controller_->EmptyMailbox();
  EXPECT_EQ(Count(), 0);
  EXPECT_TRUE(test::Becomes([&] { return client_.ReadStoredMails(account_, Folder(entity::kSpam).Id).size(); }, 0));
  const entity::MailMetas kept = client_.ReadStoredMails(account_, Folder(entity::kInbox).Id);
  ASSERT_EQ(kept.size(), 1u);
  EXPECT_EQ(kept[0]->Subject, "spam 1");
}

TEST_F(MailControllerTest, AMailThatIsTakenOutWhileTheEmptyingWaitsIsNotEmptiedEither) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas spam = Store(entity::kSpam, "spam", 4);
  ASSERT_TRUE(Show(entity::kSpam, "spam 0"));
  // A long job that changes nothing keeps the queue busy. So the emptying is still waiting when
  // the mail is taken out, and must look at the folder again when its turn comes.
  qx::ChangesInParts::GetInstance()->Run({10'000, [](size_t, size_t) { return entity::MailMetas(); }}, [](auto&) {});
  controller_->EmptyMailbox();
  ui::MailOperationScheduler::GetInstance()->SetOperation(  // from another list
      std::make_unique<ui::MailOperationMarkSpam>(entity::MailMetas{spam[1]}, false));
  EXPECT_TRUE(test::Becomes([&] { return client_.ReadStoredMails(account_, Folder(entity::kSpam).Id).size(); }, 0));
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).size(), 1u);
}

TEST_F(MailControllerTest, AFolderIsNotEmptiedWhenTheNewOneOfItsMailsIsGone) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas spam = Store(entity::kSpam, "spam", 4);
  ASSERT_TRUE(Show(entity::kSpam, "spam 0"));
  // The list shows three rows although the mail cannot arrive anywhere. If the folder were emptied
  // now, the mail would be lost with the rest, so all four are kept and listed again.
  ui::MailMenuHandler::MoveMails("Gone", {spam[1]}, ui::MailMenuHandler::kMailListMenu);
  EXPECT_EQ(Count(), 3);
  controller_->EmptyMailbox();
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 4)) << "they are listed again";
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kSpam).Id).size(), spam.size());
}

TEST_F(MailControllerTest, AFolderIsNotEmptiedWhileAMailOfItWaitsForANewOne) {
  UseAccount(AddAccount("lin@a.example"));
  const entity::MailMetas spam = Store(entity::kSpam, "spam", 4), inbox = Store(entity::kInbox, "inbox", 3);
  entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
  const std::string target = Folder(entity::kUserFolder).Id;
  std::ranges::find(mailboxes, target, &entity::Mailbox::Id)->SyncState = entity::kNotOnServer;
  cache::UpdateMailboxes(account_, mailboxes);  // and there is no server to make it
  ASSERT_TRUE(Show(entity::kInbox, "inbox 0"));
  list_->SetSelectedRows(controller_->GetModel()->GetRows());
  controller_->RunOnSelection(window_->GetHandle(), ui::MailMenuHandler::kMailListMenu,
                              {ui::MailMenuHandler::kMoveTo, target});
  // The mails wait in their old folder until the new one exists, which it never will here. So the
  // inbox still holds all three in the store.
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kInbox).Id).size(), inbox.size());
  ASSERT_TRUE(Show(entity::kSpam, "spam 0"));
  ui::MailOperationScheduler::GetInstance()->SetOperation(
      std::make_unique<ui::MailOperationMove>(entity::MailMetas{spam[1]}, target, false));
  // The mail that is to move is still stored in the spam folder. Emptying would delete it too, so
  // nothing is deleted and the four rows come back.
  controller_->EmptyMailbox();
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 4)) << "they are listed again";
  EXPECT_EQ(client_.ReadStoredMails(account_, Folder(entity::kSpam).Id).size(), spam.size());
}

}  // namespace
