/*
 * Checks how mail folders are ordered and how the folder tree behaves in a real window. The two
 * ordering tests call ui::ArrangeFolders alone. The others put accounts into the cache, call Open,
 * then change the cache or act on the tree with calls, keys or the pointer, and read back rows,
 * counts, the order and the folder ids that the selection callback reported. Accounts are added
 * before Open. State that shall outlive a window is taken from the tree before the host is
 * destroyed and set again before the next Open.
 */
#include <ranges>

#include "engine/folders/renamed_mailboxes.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "storage/app/app_config_provider.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/label.h"
#include "ui/mail_page/folder_tree_state.h"
#include "ui/mail_page/mail_folder_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"

namespace {

using entity::Mailbox;

Mailbox MakeFolder(int64_t account, const std::string& id, entity::MailboxType type = entity::kUserFolder,
                   const std::string& parent = "") {
  return {.account_id = account,
          .account_kind = entity::kImap,
          .Id = id,
          .Parent = parent,
          .DisplayName = id,
          .Type = type,
          .SyncState = entity::kOnServer};
}

// Puts a list into one string, so that a failed comparison can be read: "B C C>C/x" is B, then C,
// then C/x with C as its parent.
std::string Order(const entity::Mailboxes& mailboxes) {
  std::string text;
  for (const Mailbox& mailbox : mailboxes) {
    text += (text.empty() ? "" : " ") + (mailbox.Parent.empty() ? "" : mailbox.Parent + ">") + mailbox.Id;
  }
  return text;
}

TEST(FolderOrderTest, WhatShowsAndWhere) {
  const auto folder = [](const std::string& id, int type, const std::string& parent = "", bool selectable = true) {
    Mailbox mailbox = MakeFolder(1, id, static_cast<entity::MailboxType>(type), parent);
    mailbox.Selectable = selectable;
    return mailbox;
  };
  // In the second case the saved places put B (2) before A (3), and C, which has none, comes
  // behind them but before T (4). In the last one the parent of "a" is not in the list, so "a"
  // stands free, and the circle of b and c is cut at b, with c left below it. The result need not
  // have a parent before its child: "H>H/a H" names the child first.
  const struct {
    const char* what;
    entity::Mailboxes folders;
    ui::FolderPositions saved;
    bool gmail;
    const char* expected;
  } kCases[] = {
      {"by type",
       {folder("Z", 20), folder("Trash", 4), folder("INBOX", 1), folder("A", 20), folder("Sent", 3)},
       {},
       false,
       "INBOX Sent A Z Trash"},
      {"new ones behind their kind",
       {folder("INBOX", 1), folder("A", 20), folder("B", 20), folder("C", 20), folder("T", 4)},
       {{"INBOX", 1}, {"B", 2}, {"A", 3}, {"T", 4}},
       false,
       "INBOX B A C T"},
      {"a system folder is at the top",
       {folder("INBOX", 1), folder("P", 20), folder("P/Sent", 3, "P")},
       {},
       false,
       "INBOX P/Sent P"},
      {"empty holders go, others stay",
       {folder("N", 0, "", false), folder("H", 0, "", false), folder("H/a", 20, "H")},
       {},
       false,
       "H>H/a H"},
      {"what is inside of Gmail's folder stands free",
       {folder("INBOX", 1), folder("[Gmail]", 0, "", false), folder("[Gmail]/Sent", 3, "[Gmail]"),
        folder("[Gmail]/x", 20, "[Gmail]")},
       {},
       true,
       "INBOX [Gmail]/Sent [Gmail]/x"},
      {"no parent, or a circle",
       {folder("a", 20, "gone"), folder("b", 20, "c"), folder("c", 20, "b")},
       {},
       false,
       "a b b>c"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Order(ui::ArrangeFolders(c.folders, c.saved, c.gmail)), c.expected) << c.what;
}

TEST(FolderOrderTest, NoneLiesDeeperThanAnybodyLooks) {
  // A chain in which folder 1 lies in 0, folder 2 in 1 and so on, which would be 1000 levels deep
  // if it were taken as it is.
  constexpr int kLevels = 1000;
  entity::Mailboxes folders;
  for (int i = 0; i < kLevels; ++i) {
    folders.push_back(MakeFolder(1, std::to_string(i), entity::kUserFolder, i == 0 ? "" : std::to_string(i - 1)));
  }
  std::map<std::string, int> levels;
  // A child may come before its parent, and then levels[folder.Parent] is still 0 or out of date.
  // So the list is gone through again until a pass changes no level; std::exchange stores the new
  // level and returns the old one for that comparison. This ends only because the arranged list
  // has no circles.
  for (bool grows = true; grows;) {
    grows = false;
    for (const Mailbox& folder : ui::ArrangeFolders(folders, {}, false)) {
      const int level = folder.Parent.empty() ? 1 : levels[folder.Parent] + 1;
      grows |= std::exchange(levels[folder.Id], level) != level;
    }
  }
  EXPECT_LE(std::ranges::max(levels | std::views::values), 100);
}

class FolderTreeTest : public test::WindowTest {
 protected:
  void TearDown() override {
    controller_.reset();  // it ends with its tree
    WindowTest::TearDown();
  }
  // Makes a new window, tree and controller, so a second call shows what a restart would show. The
  // callback is set before Init, and so selected_ also has what the tree selects by itself while
  // it opens.
  void Open() {
    host_ = test::HostWindow::Open(R"(<Box bkcolor="bk_rail" />)");
    host_->SetResourcePath("main_window/");
    tree_ = new ui::MailFolderTreeView;
    tree_->SetFixedWidth(230);
    static_cast<ui::Box*>(host_->GetRoot())->Add(tree_);
    controller_ = std::make_shared<ui::MailFolderController>(tree_, std::make_shared<ui::MailFolderModel>());
    controller_->SetMailboxSelectedCallback([this](const Mailbox& mailbox) { selected_.push_back(mailbox.Id); });
    tree_->SetController(controller_);
    tree_->Init();
    test::act::Grab(host_->GetHandle());
  }
  // The cache takes the whole folder list of an account, so the new folders are added to what is
  // there already. The parent comes from the id: "B/x" lies in "B", which the caller has to name
  // as well.
  int64_t AddAccountWithFolders(const std::string& address, const std::vector<std::string>& folders) {
    const int64_t account = AddAccount(address);
    entity::Mailboxes mailboxes = cache::GetMailboxes(account);
    std::erase_if(mailboxes, [](const Mailbox& mailbox) { return mailbox.Type == entity::kStarred; });
    for (const std::string& id : folders) {
      const size_t slash = id.rfind('/');
      mailboxes.push_back(MakeFolder(account, id, entity::kUserFolder, slash == id.npos ? "" : id.substr(0, slash)));
      // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole id becomes the
      // name. "B/x" is shown as "x".
      mailboxes.back().DisplayName = id.substr(slash + 1);
    }
    cache::UpdateMailboxes(account, mailboxes);
    return account;
  }
  // What stands in the row of a folder; null: there is none.
  ui::MailFolderNode* Row(const std::string& id) {
    for (int i = 0; i < tree_->GetCount(); ++i) {
      auto* const node = dynamic_cast<ui::MailFolderNode*>(tree_->GetItemAt(i));
      // The row of an account has a mailbox too, so it is passed over even if the id fits. A
      // hidden row is still found; ask IsVisible for that.
      if (node && node->mailbox().Id == id && !node->IsAccountRow()) return node;
    }
    return nullptr;
  }
  std::string Count(ui::MailFolderNode* node) {
    auto* const label = static_cast<ui::Label*>(node->FindSubControl("mailnum"));
    return label->IsVisible() ? label->GetText() : "";
  }

  test::HostWindow* host_ = nullptr;
  ui::MailFolderTreeView* tree_ = nullptr;
  std::shared_ptr<ui::MailFolderController> controller_;
  std::vector<std::string> selected_;
};

TEST_F(FolderTreeTest, ShowsAccountsAndFoldersAsTheyWereLeft) {
  const int64_t shop =
      AddAccountWithFolders("lin@shop.example", {"活动", "活动/南窗夜读", "活动/作者来访", "发票与对账"});
  const int64_t home = AddAccountWithFolders("lin@home.example", {"旅行"});
  Open();
  ASSERT_FALSE(selected_.empty());
  tree_->SelectMailbox(home, "旅行");
  // Collapsing the other account must not touch the selection, which is in home. Both the state
  // and the order are read here because the tree goes with its window.
  tree_->SetAccountExpanded(shop, false);
  const std::string state = tree_->BuildStateJson();
  const auto order = Order(tree_->GetMailboxes());
  host_->Destroy();

  ui::SetAccountListStatus(state);
  selected_.clear();
  Open();
  // Exactly one report: the saved folder is selected straight away, not after some default one.
  EXPECT_EQ(selected_, std::vector<std::string>{"旅行"});
  EXPECT_EQ(Order(tree_->GetMailboxes()), order);
  EXPECT_FALSE(Row("活动")->IsVisible());
  EXPECT_TRUE(Row("旅行")->IsVisible());

  // From here on nothing is compared. The rows get different counts and a selection for the
  // picture.
  tree_->SetAccountExpanded(shop, true);
  tree_->SelectMailbox(shop, cache::GetMailboxByType(shop, entity::kInbox).Id);
  tree_->SetUnreadCount(cache::GetMailboxByType(shop, entity::kInbox), 4);
  tree_->SetUnreadCount(cache::GetMailboxByType(shop, entity::kDrafts), 2);
  tree_->SetUnreadCount(cache::GetMailboxById(shop, "活动/南窗夜读"), 1);
  test::SavePicture(host_->GetHandle(), "folder_tree");
}

TEST_F(FolderTreeTest, AnAccountCountsWhatOthersHaveSent) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A"});
  Open();
  auto* const top = static_cast<ui::MailFolderNode*>(tree_->GetItemAt(0));
  // The 5 of the user's folder count for the account, the 7 drafts do not: its row says "(5)" and
  // not "(12)".
  tree_->SetUnreadCount(cache::GetMailboxById(account, "A"), 5);
  tree_->SetUnreadCount(cache::GetMailboxByType(account, entity::kDrafts), 7);
  EXPECT_EQ(Count(top), "(5)");
  EXPECT_EQ(Count(Row("A")), "(5)");
  entity::Mailboxes rest = cache::GetMailboxes(account);
  std::erase_if(rest, [](const Mailbox& mailbox) { return mailbox.Id == "A" || mailbox.Type == entity::kStarred; });
  cache::UpdateMailboxes(account, rest);
  EXPECT_EQ(Count(top), "");
}

TEST_F(FolderTreeTest, WhenTheSelectedFolderGoesItsNeighbourIsSelected) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A", "B", "B/x", "C", "D"});
  Open();
  // Takes a folder out by giving the cache the list without it, and returns what was selected
  // because of that. This works since the callback runs before UpdateMailboxes returns.
  const auto remove = [&](const std::string& id) {
    entity::Mailboxes rest = cache::GetMailboxes(account);
    std::erase_if(rest, [&](const Mailbox& mailbox) { return mailbox.Id == id || mailbox.Type == entity::kStarred; });
    selected_.clear();
    cache::UpdateMailboxes(account, rest);
    return selected_;
  };
  tree_->SelectMailbox(account, "B/x");
  EXPECT_EQ(remove("A"), std::vector<std::string>{}) << "a folder that nobody looks at";
  // B/x has no brother, so its parent follows it. When B goes too, the next folder behind it is C;
  // A is already gone.
  EXPECT_EQ(remove("B/x"), std::vector<std::string>{"B"});
  EXPECT_EQ(remove("B"), std::vector<std::string>{"C"});
}

TEST_F(FolderTreeTest, TheOutboxShowsWhileItHoldsSomethingOrIsLookedAt) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A"});
  Open();
  const Mailbox outbox = cache::GetMailboxByType(account, entity::kOutbox);
  EXPECT_FALSE(Row(outbox.Id)->IsVisible());
  tree_->SelectMailbox(account, outbox.Id);
  EXPECT_TRUE(Row(outbox.Id)->IsVisible());
  const std::string state = tree_->BuildStateJson();
  host_->Destroy();

  ui::SetAccountListStatus(state);
  Open();
  EXPECT_TRUE(Row(outbox.Id)->IsVisible());
  EXPECT_TRUE(Row(outbox.Id)->IsSelected());
  // The count is set before the selection leaves, so one reason to show the row takes over from
  // the other. Only when it is neither selected nor filled does it hide.
  tree_->SetUnreadCount(outbox, 1);
  tree_->SelectMailbox(account, "A");
  EXPECT_TRUE(Row(outbox.Id)->IsVisible());
  tree_->SetUnreadCount(outbox, 0);
  EXPECT_FALSE(Row(outbox.Id)->IsVisible());
}

TEST_F(FolderTreeTest, AFolderThatTheServerGetsIsNoLongerMarkedAsOnlyHere) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A"});
  Mailbox folder = cache::GetMailboxById(account, "A");
  folder.SyncState = entity::kNotOnServer;
  cache::ReplaceMailbox(account, "A", folder);
  Open();
  const auto is_marked = [&](const std::string& id) {
    return Row(id)->FindSubControl("local_mailbox_flag")->IsVisible();
  };
  EXPECT_TRUE(is_marked("A"));
  // The pair holds the old id and the folder as it is now. MakeFolder sets kOnServer, and the row
  // has to be looked up by its new id "100".
  qx::PublishRenamedMailboxes(account, {{"A", MakeFolder(account, "100")}});
  EXPECT_FALSE(is_marked("100"));
}

TEST_F(FolderTreeTest, ACollapsedRowStandsForWhatItHides) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A", "A/x"});
  Open();
  tree_->SelectMailbox(account, "A/x");
  selected_.clear();
  // The selected A/x is hidden twice, first by A and then by the account. The mark moves up to the
  // nearest row that shows and goes back down one step with each row that is opened.
  Row("A")->SetExpanded(false);
  tree_->SetAccountExpanded(account, false);
  EXPECT_TRUE(static_cast<ui::MailFolderNode*>(tree_->GetItemAt(0))->IsSelected());
  tree_->SetAccountExpanded(account, true);
  EXPECT_TRUE(Row("A")->IsSelected());
  Row("A")->SetExpanded(true);
  EXPECT_TRUE(Row("A/x")->IsSelected());
  EXPECT_TRUE(selected_.empty()) << "the list shows the same folder all the time";
}

TEST_F(FolderTreeTest, KeysMoveTheFocusAndReturnOpens) {
  AddAccountWithFolders("lin@a.example", {"A"});
  Open();
  selected_.clear();
  tree_->SetFocus();
  test::act::Press(platform::kKeyEnd);
  test::act::Press(platform::kKeyUp);
  test::act::Press(platform::kKeyDown);
  EXPECT_TRUE(selected_.empty());
  test::act::Press(platform::kKeyReturn);
  EXPECT_EQ(selected_.size(), 1u);
}

TEST_F(FolderTreeTest, FoldersAreDraggedAmongTheirBrothers) {
  const int64_t account = AddAccountWithFolders("lin@a.example", {"A", "B", "C", "C/x"});
  Open();
  tree_->SelectMailbox(account, "A");
  selected_.clear();
  using platform::PointerEvent;
  const auto point = [&](PointerEvent::Type type, int y) {
    host_->OnPointer({.type = type, .button = platform::Button::kLeft, .left_held = true, .position = {60, y}});
  };
  const auto drag = [&](const std::string& from, const std::string& to, bool above) {
    const ui::Rect start = Row(from)->GetPosWithScrollOffset(), end = Row(to)->GetPosWithScrollOffset();
    // Which half of the target is hit decides the side: with a row from 100 to 130 the pointer
    // goes to 103 for above and to 127 for below.
    const int y = above ? end.top + 3 : end.bottom - 3;
    point(PointerEvent::kDown, start.top + 9);
    // The move is sent again until the line shows that the tree would drop there; letting go
    // earlier could drop nothing.
    ASSERT_TRUE(test::RunUntil([&] {
      point(PointerEvent::kMove, y);
      return Row(to)->FindSubControl(above ? "up_line" : "down_line")->IsVisible();
    }));
    point(PointerEvent::kUp, y);
    test::act::Settle();
  };
  drag("A", "C", false);
  std::string order = Order(tree_->GetMailboxes());
  // Only a part of the string is searched for, as the account has other folders around these. C/x
  // stays behind C although A was dropped below C.
  EXPECT_NE(order.find("B C C>C/x A"), order.npos) << order;
  EXPECT_TRUE(Row("A")->IsSelected());
  drag("C", "B", true);
  order = Order(tree_->GetMailboxes());
  EXPECT_NE(order.find("C C>C/x B A"), order.npos) << order;
  // The same folders are given once more, as after a sync, and must be arranged by the places that
  // dragging has saved.
  cache::UpdateMailboxes(account, cache::GetMailboxes(account));
  controller_->ShowFolders(account);
  EXPECT_EQ(Order(tree_->GetMailboxes()), order) << "the next look at the server changes nothing";

  const std::string stored = client_.OnDb([] { return storage::GetAppConfigProvider()->GetAccountListStatus(); });
  EXPECT_EQ(stored, ui::GetAccountListStatus()) << "it waits for no orderly end";
}

}  // namespace
