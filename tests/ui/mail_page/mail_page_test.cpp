/*
 * Drives the mail page inside the main window, with mails put straight into the account's storage,
 * and checks what the list, the reading pane, the folder tree and the tool bar then show. A
 * typical test fills the inbox with Store, calls Open and waits for the rows before it acts, since
 * they need not be there when Open returns. Keys, clicks, pointer events and notifications go in;
 * the selection, the shown mail and the controls are read back. Sender, unread state and place of
 * a stored mail follow from its index, which is where the literal names and counts come from.
 */
#include "ui/mail_page/mail_page.h"

#include "engine/listing/new_mail_notifier.h"
#include "engine/rules/aggregation_rules.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/time.h"
#include "platform/window/show_gate.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/peers/dovecot.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/label.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_folder_node.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/loading_state.h"

namespace {

class MailPageTest : public test::WindowTest {
 protected:
  MailPageTest() {
    // The hook must be in place before Open, which brings up the main window that asks for its
    // page. The page is handed on to the window; page_ is kept just to look at it.
    ui::GetWindowHooks().make_mail_page = [this] { return page_ = new ui::MailPage; };
    entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
    std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.Type == entity::kStarred; });
    const std::pair<const char*, entity::MailboxType> kFolders[] = {
        {"Drafts", entity::kDrafts}, {"Sent", entity::kSent},       {"Trash", entity::kDeletedItems},
        {"Spam", entity::kSpam},     {"活动", entity::kUserFolder}, {"发票与对账", entity::kUserFolder}};
    for (const auto& [id, type] : kFolders) {
      // Id and display name are the same string, so a test can find a folder by "活动" and expect
      // the same word in a tip.
      mailboxes.push_back({.account_id = account_,
                           .account_kind = entity::kImap,
                           .Id = id,
                           .DisplayName = id,
                           .Type = type,
                           .SyncState = entity::kOnServer});
    }
    cache::UpdateMailboxes(account_, mailboxes);
  }
  // Puts count mails into the inbox, newest first: index 0 is the top row and the next ones are an
  // hour older each. The first promotions of them are marked as advertising, and firm goes into
  // every one. Store(3, 1) gives three mails with the top one marked.
  void Store(int count, int promotions = 0, const std::string& firm = {}) {
    constexpr std::tuple<const char*, const char*, const char*> kTexts[] = {
        {"沈青禾", "六月书单海报二校稿，周五前请确认", "二校稿已经按上次的意见改好。窗格的留白放宽了 4 毫米"},
        {"许南乔", "周六读书会的座位表", "靠窗的两排留给老会员，你看这样行吗？"},
        {"城市图书馆", "馆际借阅：您预约的 3 册图书已到馆", "请在五月二十日前到一楼服务台领取"},
        {"周牧", "作者来访的行程和两个小问题", "高铁十四点二十到，接站的话从北广场出来最近"},
        {"陈予安", "五月上半月对账单", "数目都对上了，只有一笔运费要等物流公司回复"}};
    const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
    const auto extra = std::make_shared<entity::MailExtraInfo>();
    extra->merchid = firm;
    client_.OnDb([&] {
      auto* const mails = storage::GetAccountStorage(account_)->mailmeta_provider();
      std::vector<std::shared_ptr<entity::MailMeta>> metas;
      for (int i = 0; i < count; ++i) {
        const auto& [name, subject, summary] = kTexts[i % 5];
        entity::MailMeta mail{.RemoteId = std::to_string(i + 1), .account_id = account_, .account_kind = entity::kImap};
        // The product is made in 64 bits, because 597 hours in milliseconds no longer fit a 32-bit
        // int.
        mail.OrigDate = mail.ReceivedDate = platform::NowMs() - int64_t{i} * 3'600'000;
        mail.Mailbox = inbox;
        mail.Subject = subject;
        mail.Froms = {name, "a" + std::to_string(i % 5) + "@b.example"};
        mail.Summary = std::make_shared<std::string>(summary);
        // Unread are the indexes 1, 2, 6, 7, 11, 12 and so on; the top mail starts as read.
        mail.Unread = i % 5 == 1 || i % 5 == 2;
        mail.HasAttachments = i % 3 == 0;
        mail.Starred = i % 5 == 0;
        // Every mail has a topic of its own, so no two form a conversation until a test adds one
        // with the same Topicid.
        mail.Topicid = "t" + std::to_string(i);
        mail.IsPromotion = i < promotions;
        mail.ExtraInfos = extra;
        metas.push_back(std::make_shared<entity::MailMeta>(mail));
      }
      return mails->InsertMailMetas(metas);
    });
  }
  void Open() {
    window_ = ui::GetOrCreateMainWindow();
    window_->ShowMainWindow();
    // A fixed size keeps column widths and pixel offsets the same from run to run.
    window_->SetPos({0, 0, 1350, 790});
    test::act::Settle();
  }
  // Counts rows, not mails: a row may stand for a conversation, a sender's gathered mails or the
  // advertising. page_ is null before Open, so this must not be called earlier.
  int Count() const { return page_->GetListState().count; }

  const int64_t account_ = AddAccount("lin@shanque.example");
  ui::MainWindow* window_ = nullptr;
  ui::MailPage* page_ = nullptr;
};

TEST_F(MailPageTest, APortraitIsShownAsSoonAsItHasComeAndNoLongerThanThereIsOne) {
  Store(1);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  ui::Control* const portrait = page_->FindSubControl("head_portrait");
  // The picture in use before any photo is known is kept, as an empty path must bring back exactly
  // this one.
  const std::string letter = portrait->GetBkImage();
  const std::string file = profile_ / "photo.png";
  const auto tell = [](const std::string& path) {
    using Photos = notify::PhotoNotification;
    Photos::GetList()->Notify(&Photos::Observer::OnPhotoReady, std::string("a0@b.example"), path);
  };
  tell(file);
  EXPECT_EQ(portrait->GetBkImage(), file);
  tell("");
  EXPECT_EQ(portrait->GetBkImage(), letter);
}

TEST_F(MailPageTest, AFirmIsShownByItsOwnPicture) {
  using Photos = notify::PhotoNotification;
  Store(1, 0, "17");
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  const std::string file = profile_ / "firm.png";
  Photos::GetList()->Notify(&Photos::Observer::OnMerchPhotoReady, std::string("17"), file);
  // The photo of the address comes second on purpose: it must not replace the firm's picture,
  // though the mail is from that very address.
  Photos::GetList()->Notify(&Photos::Observer::OnPhotoReady, std::string("a0@b.example"), std::string("/other.png"));
  EXPECT_EQ(page_->FindSubControl("head_portrait")->GetBkImage(), file);
}

TEST_F(MailPageTest, AWindowThatIsSmallForAWhileGivesTheListItsWidthBack) {
  Open();
  const ui::Control* const list = page_->FindSubControl("mail_middle");
  const int width = list->GetWidth();
  window_->SetPos({0, 0, 920, 700});
  test::act::Settle();
  EXPECT_LT(list->GetWidth(), width);
  // The narrow width is a passing state. Were it taken over as the wanted one, the list would stay
  // narrow once the window is wide again.
  EXPECT_EQ(page_->GetColumnWidths().list, width) << "as the next start shall have it";
  window_->SetPos({0, 0, 1350, 790});
  test::act::Settle();
  EXPECT_EQ(list->GetWidth(), width);
}

TEST_F(MailPageTest, AMailNeedNotBeChosenToBeDraggedToAFolder) {
  Store(5);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 5));
  // The target is looked up in the tree, since its place depends on the other nodes. The cast
  // gives null for items that are not folders, and those are passed over.
  ui::MailFolderTreeView* const tree = page_->GetFolderTreeView();
  const ui::Control* folder = nullptr;
  for (int i = 0; i < tree->GetCount(); ++i) {
    const auto* const node = dynamic_cast<ui::MailFolderNode*>(tree->GetItemAt(i));
    if (node && node->mailbox().Id == "活动") folder = node;
  }
  ASSERT_TRUE(folder);
  const ui::Rect rows = page_->FindSubControl("mail_list_box")->GetPos(), target = folder->GetPos();
  // Goes through the window's own pointer handler with the left button reported as held, so that
  // moves between press and release count as a drag.
  const auto point = [&](platform::PointerEvent::Type type, ui::Point position) {
    ui::Window& window = *window_;
    window.OnPointer({.type = type, .button = platform::Button::kLeft, .left_held = true, .position = position});
  };
  // Gives an empty string unless exactly one mail is selected, so "" stands for nothing chosen as
  // well as for several.
  const auto sender = [&] {
    const entity::MailMetas mails = page_->GetSelection().mails();
    return mails.size() == 1 ? mails[0]->Froms.name : "";
  };
  // Drags whatever is in the second row. The press alone must leave the selection as it was; read
  // is the sender expected at that point. Once the drag has begun the selection turns to the
  // dragged mail, and that change is what the loop waits for.
  const auto drag_second = [&](const std::string& read) {
    point(platform::PointerEvent::kDown, {rows.left + 100, rows.top + 120});
    EXPECT_EQ(sender(), read);
    const ui::Point end{target.left + 60, target.top + 9};
    ASSERT_TRUE(test::RunUntil([&] {
      point(platform::PointerEvent::kMove, end);
      return sender() != read;
    }));
    // The second row is unread in both drags, index 1 first and index 2 after that one has gone.
    // Dragging must not mark it as read.
    EXPECT_TRUE(page_->GetSelection().mails()[0]->Unread) << "it is only moved";
    point(platform::PointerEvent::kUp, end);
  };
  drag_second("");
  EXPECT_EQ(Count(), 4);
  EXPECT_EQ(sender(), "") << "he reads nothing";

  page_->TakeFocus();
  // The row that was dragged away was index 1, so the next Down lands on index 2, which moved up
  // into its place, and not on the top row.
  static_cast<ui::Window*>(window_)->OnKey({.key = platform::kKeyDown});  // not let go yet
  EXPECT_EQ(page_->GetMailList()->GetSelectedMetas().at(0)->Froms.name, "城市图书馆") << "he goes on there";
  // Lets the selection go back to the top mail, which is then the one being read when the second
  // drag starts.
  test::act::Press(platform::kKeyUp);
  drag_second("沈青禾");
  EXPECT_EQ(Count(), 3);
  EXPECT_EQ(test::TextOf(window_, "lab_tips"), "已移动到“活动”");
  EXPECT_EQ(sender(), "沈青禾") << "he reads on";
}

// The server would lock the account.
TEST_F(MailPageTest, WhoAsksForHisMailsAgainAndAgainDoesNotSendARefusedPasswordEachTime) {
  constexpr char kUser[] = "anna@example.org";
  test::Dovecot server;
  // The server knows a different password from the one the client is given next, so each login it
  // sees is refused.
  server.AddUser(kUser, "changed");
  client_.AddPOPAccount(server, kUser, "secret");
  Open();
  const auto* const refresh = static_cast<const ui::LoadingState*>(window_->FindControl("mf_refresh"));
  for (int i = 0; i < 6; ++i) {
    page_->FetchAllAccounts();
    // Waiting for the end of each round keeps the six fetches apart; otherwise they might run as
    // one and prove nothing.
    ASSERT_TRUE(test::RunUntil([&] { return !refresh->IsRefreshing(); }, 30000));
  }
  const std::string log = server.ReadLog();
  int refusals = 0;
  // The search goes on one character after the last hit, so each refusal in the log is counted
  // once. Six rounds may leave one to three of them: at least one shows that the password was
  // tried, more than three that it was sent again and again.
  for (size_t at = log.find("auth failed"); at != log.npos; at = log.find("auth failed", at + 1)) ++refusals;
  EXPECT_GE(refusals, 1) << log;
  EXPECT_LE(refusals, 3) << log;
}

TEST_F(MailPageTest, AMailThatIsNoAdvertisingIsNoLongerReadAsSuch) {
  Store(3, 1);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 3));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  ASSERT_TRUE(test::IsShown(window_, "promotion_tip"));
  // The tip has to go at once, without another selection, and the same mail must stay open.
  qx::UnmarkPromotion(account_, {"a0@b.example"});
  EXPECT_FALSE(test::IsShown(window_, "promotion_tip"));
  EXPECT_EQ(page_->GetShownMail()->Froms.mail, "a0@b.example");
}

TEST_F(MailPageTest, MailsAreListedSelectedDeletedAndTakenBack) {
  Store(12);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 12));
  auto* const reading = static_cast<ui::Box*>(page_->FindSubControl("cef_browser_box"));
  // Taken before any mail is chosen, so that the one child added by the first Down can be told
  // from those already there.
  const int without_browser = reading->GetCount();
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  EXPECT_EQ(reading->GetCount(), without_browser + 1) << "the browser engine comes with the first mail that is read";
  ASSERT_EQ(page_->GetSelection().mails().size(), 1u);
  EXPECT_EQ(page_->GetSelection().mails()[0]->Froms.name, "沈青禾");
  test::act::Press(platform::kKeyDown);
  EXPECT_EQ(page_->GetShownMail()->Froms.name, "许南乔");
  // The tool bar may follow the selection with a delay, so its button is waited for rather than
  // expected at once.
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(window_, "bb_move"); }));
  qx::SyncMail::MarkRead({page_->GetShownMail()});
  EXPECT_TRUE(test::RunUntil([&] { return !page_->GetShownMail()->Unread; })) << "menus would offer it once more";
  test::SavePicture(window_->GetHandle(), "mail_page");

  test::act::Press(platform::kKeyDelete);
  EXPECT_EQ(Count(), 11);
  EXPECT_EQ(page_->GetShownMail()->Froms.name, "城市图书馆") << "the next one takes its place";
  EXPECT_EQ(test::TextOf(window_, "lab_tips"), "已删除");
  test::SavePicture(window_->GetHandle(), "mail_page_undo");
  // An unrelated older move is reported as undone while the deletion still offers its undo. That
  // must not take the offer away, or the click below would find no button to press.
  ui::MailOperationMove older({}, "活动", false);
  ui::MailOperationScheduler::GetInstance()->TellUndone(older);  // its folder could not be made
  test::Click(window_, "btn_undo");
  EXPECT_EQ(Count(), 12);
  // Undo brings back the row and the reading position too: the deleted mail replaces the neighbour
  // that was shown in the meantime.
  EXPECT_EQ(page_->GetShownMail()->Froms.name, "许南乔") << "it is read on";
  EXPECT_FALSE(test::IsShown(window_, "btn_undo"));
}

TEST_F(MailPageTest, TheMailOfAnArrowKeyIsReadWhicheverKeyIsLetGoFirstAndAnsweredBeforeThat) {
  Store(5);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 5));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  const entity::MailMetaPtr first = page_->GetShownMail();
  ui::Window& window = *window_;
  // Shift goes down first and up first, so Down is released without it. The mail must be read all
  // the same, though press and release come with different modifiers.
  window.OnKey({.key = platform::kKeyShift});
  window.OnKey({.key = platform::kKeyDown});
  window.OnKey({.down = false, .key = platform::kKeyShift});
  window.OnKey({.down = false, .key = platform::kKeyDown});
  const entity::MailMetaPtr second = page_->GetShownMail();
  EXPECT_NE(second, first);
  window.OnKey({.key = platform::kKeyDown});
  // With Down still held the selection has moved on to the third row while that mail need not be
  // shown yet. An answer must go to the selected mail, not to the one last read.
  EXPECT_NE(page_->GetAnsweredMail(), second) << "the key is still held";
}

TEST_F(MailPageTest, KeysWithShiftSelectSeveralMailsAndReadNone) {
  Store(40);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 40));
  page_->TakeFocus();
  for (int i = 0; i < 3; ++i) test::act::Press(platform::kKeyDown);
  // Each entry is a key and the number of mails selected after it, with 0 for fewer than before,
  // as a page's length depends on the layout. Three plain Downs put the fixed end at index 2. Home
  // then selects 0 to 2, which is 3, the next Down 1 to 2, and End 2 to 39, which is 38.
  const std::pair<int, size_t> steps[] = {
      {platform::kKeyDown, 2}, {platform::kKeyDown, 3}, {platform::kKeyUp, 2},     {platform::kKeyHome, 3},
      {platform::kKeyDown, 2}, {platform::kKeyEnd, 38}, {platform::kKeyPageUp, 0}, {platform::kKeyPageDown, 38},
  };
  for (const auto& [key, count] : steps) {
    const size_t before = page_->GetSelection().mails().size();
    test::act::Press(key, {.shift = true});
    const size_t now = page_->GetSelection().mails().size();
    if (count == 0) EXPECT_LT(now, before);
    if (count != 0) EXPECT_EQ(now, count) << key;
  }
  const entity::MailMetas mails = page_->GetSelection().mails();
  EXPECT_EQ(mails.front()->Froms.name, "城市图书馆");
  // Indexes 2 to 39 hold 15 mails stored as unread. Index 2 was read when the third plain Down
  // reached it, which leaves 14; a lower number would mean that selecting with Shift had read
  // some.
  EXPECT_EQ(std::ranges::count_if(mails, [](const auto& mail) { return mail->Unread; }), 14) << "all that were before";
  test::act::Press(platform::kKeyUp);
  EXPECT_EQ(page_->GetSelection().mails().size(), 1u);
}

TEST_F(MailPageTest, TheDeleteKeyIsNotForMailsWhileAFolderOrAButtonHasTheFocus) {
  Store(5);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 5));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  // One control of each kind takes the focus while a mail is still selected, so Delete has
  // something it could wrongly remove.
  for (ui::Control* const other :
       {page_->GetFolderTreeView()->GetItemAt(1), page_->FindSubControl("bb_unread_mails")}) {
    other->SetFocus();
    test::act::Press(platform::kKeyDelete);
    EXPECT_EQ(Count(), 5);
  }
  page_->TakeFocus();
  test::act::Press(platform::kKeyDelete);
  EXPECT_EQ(Count(), 4);
}

TEST_F(MailPageTest, AllAreSelectedAlsoThoseOfTheNextPagesAndTheAdvertisingInItsRow) {
  constexpr size_t kAll = 160, kOnFirstPage = 50;
  Store(kAll, 3);
  Open();
  // The first page has 50 mails. Its 3 advertising mails share one row, so 47 others and that row
  // make 48.
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, kOnFirstPage - 2));
  page_->TakeFocus();
  test::act::Press('A', {.ctrl = true});
  // The selection has to grow to 160 although the list has loaded just its first page, and it
  // counts the mails within the advertising row one by one.
  EXPECT_TRUE(test::Becomes([&] { return page_->GetSelection().mails().size(); }, kAll));
  test::act::Press(platform::kKeyDelete);
  EXPECT_EQ(Count(), 0);
}

TEST_F(MailPageTest, TheArrowKeysGoOnFromTheChosenRowAfterAllAreSelected) {
  Store(10);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 10));
  page_->TakeFocus();
  for (int i = 0; i < 3; ++i) test::act::Press(platform::kKeyDown);
  // Gives the id of the chosen mail, or -1 when there is not exactly one row, so a selection left
  // at all ten cannot pass by chance.
  const auto get_chosen = [&] {
    const ui::MailInfos& rows = page_->GetMailList()->GetSelectedRows();
    return rows.size() == 1 ? rows.front()->id.mail_id : -1;
  };
  const int64_t chosen = get_chosen();
  // Ids grow in the order of storing, which is also the order of the rows. Down from index 2 gives
  // chosen + 1; the second round starts from that row, and Up leads back to chosen + 0.
  for (const auto& [key, step] : {std::pair(platform::kKeyDown, 1), {platform::kKeyUp, 0}}) {
    test::act::Press('A', {.ctrl = true});
    ASSERT_EQ(page_->GetSelection().mails().size(), 10u);
    test::act::Press(key);
    EXPECT_EQ(get_chosen(), chosen + step);
  }
}

TEST_F(MailPageTest, OneRowStaysChosenWhenARuleGathersItsMailOrLetsGo) {
  Store(10);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 10));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  // Indexes 0 and 5 share this sender, so ten rows become nine and the chosen row now stands for
  // two mails.
  qx::AddSenderAggregationRule(account_, "a0@b.example");
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 9));
  EXPECT_EQ(page_->GetSelection().count, 2u);
  // The key of the selection belongs to the gathered row by now, so the rule can be removed by it.
  // This must run before the row is split up again.
  qx::RemoveAggregationRule(account_, page_->GetSelection().key);
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 10));
  EXPECT_EQ(page_->GetMailList()->GetSelectedRows().size(), 1u);
  EXPECT_EQ(page_->GetSelection().count, 1u);
}

TEST_F(MailPageTest, AConversationThatARuleLetsGoHasTheUsersAnswersAgain) {
  Store(3);
  client_.OnDb([&] {
    // Shares topic t0 with the top mail but lies in Sent, so the inbox keeps three rows while the
    // top one stands for two mails.
    const entity::MailMeta answer{.ReceivedDate = platform::NowMs(), .Mailbox = "Sent", .Topicid = "t0"};
    return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas(
        {std::make_shared<entity::MailMeta>(answer)});
  });
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 3));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  const auto count_chosen = [&] { return page_->GetSelection().mails().size(); };
  ASSERT_TRUE(test::Becomes(count_chosen, 2u));
  qx::AddSenderAggregationRule(account_, "a0@b.example");
  // Gathered by sender, the row holds just what a0 wrote, and the user's answer is left out. The
  // number of rows stays at three throughout, so the test waits for the selection to change
  // instead.
  ASSERT_TRUE(test::Becomes(count_chosen, 1u));
  qx::RemoveAggregationRule(account_, page_->GetSelection().key);
  EXPECT_TRUE(test::Becomes(count_chosen, 2u));
}

TEST_F(MailPageTest, TheMenuOfARowIsForItsMailAsItIs) {
  Store(5);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 5));
  // An unread row is taken because opening its mail could change it, and the menu is to be made
  // for its state before that.
  ui::Control* const row = page_->GetMailList()->GetVisibleElements()[1];  // unread
  // The scroll offset is part of the position, since the click is given in window coordinates.
  const ui::Rect place = row->GetPosWithScrollOffset();
  test::act::Click(window_->GetHandle(), {place.left + 80, place.top + 20}, platform::Button::kRight);
  test::act::Settle();
  ASSERT_EQ(page_->GetSelection().mails().size(), 1u);
  EXPECT_EQ(page_->GetShownMail(), nullptr) << "it may be about to go";
  test::act::Press(platform::kKeyEscape);
  // Closing the menu without a command lets the chosen mail be read after all.
  EXPECT_TRUE(test::RunUntil([&] { return page_->GetShownMail() != nullptr; }));
}

TEST_F(MailPageTest, ANewMailAppearsInTheOpenFolder) {
  Store(3);
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 3));
  const entity::Mailbox inbox = cache::GetMailboxByType(account_, entity::kInbox);
  const auto mail = std::make_shared<entity::MailMeta>();
  mail->account_id = account_;
  mail->account_kind = entity::kImap;
  mail->RemoteId = "99";
  mail->Mailbox = inbox.Id;
  mail->ReceivedDate = platform::NowMs();
  // The mail is stored before it is announced, as it would be after a real listing, so that the
  // page finds it in storage however it reacts.
  ASSERT_TRUE(
      client_.OnDb([&] { return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas({mail}); }));
  qx::NewMailNotifier::GetInstance()->OnMailsListed(inbox, {mail});
  EXPECT_TRUE(test::Becomes([&] { return Count(); }, 4));
}

TEST_F(MailPageTest, ANewContactGivesHisMailsHisName) {
  Store(1);
  Open();
  ASSERT_TRUE(test::RunUntil([&] { return Count() == 1; }));
  const auto* const author = static_cast<const ui::Label*>(page_->FindSubControl("author"));
  const std::string before = author->GetText();
  entity::ContactView view;
  view.email = "a0@b.example";
  view.Name = "Qinghe";
  cache::GetContactsCache()->ReplaceContactViews({{view.email, view}});
  EXPECT_EQ(author->GetText(), "Qinghe");
  // An empty set takes the contact away again, and the label must fall back to the name in the
  // mail itself.
  cache::GetContactsCache()->ReplaceContactViews({});
  EXPECT_EQ(author->GetText(), before);
}

// While it is on its way to the server nothing can be done with it.
TEST_F(MailPageTest, ADraftCanBeEditedAsSoonAsItIsStored) {
  Store(1);
  Open();
  ASSERT_TRUE(test::RunUntil([&] { return Count() == 1; }));
  const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
  const auto draft = std::make_shared<entity::MailMeta>(*client_.ReadStoredMails(account_, inbox)[0]);
  // The copy would otherwise carry the id of the inbox mail. With 0 it is stored as a mail of its
  // own and gets a new id, which the key and SelectMailbox below need.
  draft->LocalId = 0;
  draft->Mailbox = "Drafts";
  ASSERT_TRUE(client_.OnDb(
      [&] { return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas({draft}); }));
  const auto tell = [&] {
    using Mails = notify::MailNotification;
    Mails::GetList()->Notify(&Mails::Observer::OnMailPending, draft->key());
  };
  // Marked as pending before the folder is opened, so that the draft is first shown in that state.
  qx::PendingMailSet::GetInstance()->Insert(draft->key());
  page_->SelectMailbox(account_, "Drafts", draft->LocalId);
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(window_, "ul_draft_tip"); }));
  EXPECT_FALSE(test::IsShown(window_, "bb_rewrite"));
  // The set is changed before the observers are told, because the notification carries just a key
  // and not whether the mail is still pending.
  qx::PendingMailSet::GetInstance()->Erase(draft->key());
  tell();
  EXPECT_FALSE(test::IsShown(window_, "ul_draft_tip"));
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window_, "bb_rewrite"); }));
  EXPECT_FALSE(test::IsShown(window_, "btn_more"));

  platform::SetSizeLimits(window_->GetHandle(), {}, {});  // a desktop that tiles windows heeds none
  // At this width the tool bar cannot hold all its buttons: some, such as bb_delete, go into the
  // menu behind btn_more.
  window_->SetPos({0, 0, 715, 600});
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window_, "btn_more"); }));
  test::act::Settle();
  EXPECT_FALSE(test::IsShown(window_, "bb_delete"));
  // The newest window is noted before the click. The menu is a window of its own with a higher id,
  // so a greater last id shows that it has opened.
  const platform::WindowId last = platform::GetWindows().back();
  test::Click(window_, "btn_more");
  test::act::Settle();
  EXPECT_GT(test::GetVisibleWindows().back(), last) << "the menu has what the bar has no room for";
  test::SaveScreen("narrow_tool_bar");
}

TEST_F(MailPageTest, AnAnsweredMailOpensTogetherWithTheAnswer) {
  Store(1);
  const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
  const entity::MailMetaPtr mail = client_.ReadStoredMails(account_, inbox)[0];
  const auto answer = std::make_shared<entity::MailMeta>(*mail);
  answer->LocalId = 0;
  answer->Mailbox = "Sent";
  // One second later than the mail it answers, so the answer is the newest of the conversation.
  // The copied Topicid keeps both in one row.
  answer->ReceivedDate += 1000;
  ASSERT_TRUE(client_.OnDb(
      [&] { return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas({answer}); }));
  Open();
  ASSERT_TRUE(test::Becomes([&] { return Count(); }, 1));
  page_->TakeFocus();
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyReturn);
  auto* const window = test::FindOpen<ui::MailReadWindow>();
  ASSERT_TRUE(window && test::RunUntil([&] { return window->GetMail() != nullptr; }));
  // The window opens with the newest mail of the conversation, here the answer. Deleting that must
  // lead on to the mail it answered and not leave the window empty.
  EXPECT_EQ(window->GetMail()->Mailbox, "Sent");
  test::Click(window, "bb_delete");
  ASSERT_TRUE(window->GetMail());
  EXPECT_EQ(window->GetMail()->LocalId, mail->LocalId);
}

TEST_F(MailPageTest, TheFolderThatWasClickedIsEmptiedWhicheverIsShown) {
  Store(2);
  Open();
  ASSERT_TRUE(test::RunUntil([&] { return Count() == 2; }));
  const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
  const auto spam = std::make_shared<entity::MailMeta>(*client_.ReadStoredMails(account_, inbox)[0]);
  spam->LocalId = 0;
  spam->Mailbox = "Spam";
  ASSERT_TRUE(
      client_.OnDb([&] { return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas({spam}); }));
  // Calls the tree's command for Spam directly while the inbox stays open, then answers the
  // question with the given button. The message box has to be open when the command returns, as it
  // is looked up right after.
  const auto answer = [&](const char* button) {
    page_->GetFolderTreeView()->folder_commands().empty(cache::GetMailboxById(account_, "Spam"));
    test::Click(test::FindOpen<ui::MsgBox>(), button);
    test::act::Settle();
  };
  // Cancel comes first, while there is still a mail to lose; the same question is then answered
  // with yes.
  answer("btn_cancel");
  EXPECT_EQ(client_.ReadStoredMails(account_, "Spam").size(), 1u);
  answer("btn_yes");
  EXPECT_TRUE(test::RunUntil([&] { return client_.ReadStoredMails(account_, "Spam").empty(); }));
  // The open inbox keeps both its mails, so the command went by the folder it was given and not by
  // the one on show.
  EXPECT_EQ(Count(), 2);
}

}  // namespace
