/*
 * Builds the tree of accounts and folders and keeps it in step with what the controller and the
 * notifications report. nodes_ maps account and mailbox id to the row, with an empty id for the
 * account itself, and has to change together with the tree, because lookups go through it.
 * SetFolders compares a new list with the rows there, moves the selection off folders that go,
 * places the rest and then removes the leftovers. RecountAccount sums up the folders' unread
 * counts for the account row. SetController has to come before Init, which starts the controller.
 */
#include "ui/mail_page/mail_folder_tree_view.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "engine/listing/new_mail_notifier.h"
#include "model/cache/accounts.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "ui/framework/window.h"
#include "ui/login_window/login_window.h"
#include "ui/mail_page/mail_folder_controller.h"

namespace ui {
namespace {

// The account's own count is of mails that others have sent and the user wants to read.
bool CountsForAccount(const MailFolderNode& node) {
  constexpr int kOthers[] = {entity::kDrafts,        entity::kSent,    entity::kSpam,  entity::kAdvertisements,
                             entity::kSubscriptions, entity::kStarred, entity::kOutbox};
  return std::ranges::count(kOthers, node.mailbox().Type) == 0;
}

int64_t CountBelow(const MailFolderNode& node) {
  int64_t count = 0;
  for (int i = 0; i < node.GetChildNodeCount(); ++i) {
    const MailFolderNode& child = *node.GetChild(i);
    // A folder that is left out does not hide those below it. An ordinary folder with 5 unread,
    // one below it with 2 and drafts with 3 give 7.
    count += (CountsForAccount(child) ? child.GetUnreadCount() : 0) + CountBelow(child);
  }
  return count;
}

// Visits a folder before those below it, so from top to bottom. f must not add, move or remove
// nodes, because the loop reads the children by index as it goes.
template <class F>
void ForEachBelow(const MailFolderNode& node, const F& f) {
  for (int i = 0; i < node.GetChildNodeCount(); ++i) {
    f(*node.GetChild(i));
    ForEachBelow(*node.GetChild(i), f);
  }
}

}  // namespace

MailFolderTreeView::MailFolderTreeView() = default;

MailFolderTreeView::~MailFolderTreeView() {
  if (GetWindow()) GetWindow()->RemoveMessageFilter(this);
}

void MailFolderTreeView::SetController(std::shared_ptr<MailFolderController> controller) {
  controller_ = std::move(controller);
}

void MailFolderTreeView::Init() {
  constexpr int kWheelPixels = 120;
  SetDefaultDisplayScrollbar(false);
  EnableScrollBar(true, false);
  SetVerScrollUnitPixels(kWheelPixels);
  // Made before the handlers are bound and the controller starts: UpdateAddAccountRow uses it
  // unchecked, and accounts are inserted above it.
  add_row_ = new MailFolderBtnNode;
  GetRootNode()->AddChildNode(add_row_);
  add_row_->FindSubControl("btn_add_account")->AttachClick([this](const EventArgs&) {
    ShowLoginWindowForAddress(GetWindow()->GetHandle(), {}, "");
    return false;
  });
  BindNotifications();
  GetWindow()->AddMessageFilter(this);
  controller_->Start();
  UpdateAddAccountRow();
}

// Nodes.

MailFolderNode* MailFolderTreeView::FindNode(int64_t account, const std::string& mailbox) const {
  const auto found = nodes_.find({account, mailbox});
  return found == nodes_.end() ? nullptr : found->second;
}

std::vector<MailFolderNode*> MailFolderTreeView::GetAccountNodes() const {
  std::vector<MailFolderNode*> nodes;
  for (int i = 0; i < GetRootNode()->GetChildNodeCount(); ++i) {
    if (auto* node = dynamic_cast<MailFolderNode*>(GetRootNode()->GetChildNode(i))) nodes.push_back(node);
  }
  return nodes;
}

MailFolderNode* MailFolderTreeView::InsertNode(TreeNode* parent, const MailFolderObject& item, int index) {
  auto* const node = new MailFolderNode;
  parent->AddChildNodeAt(node, index);
  node->SetMode(item);
  // nodes_ holds a bare pointer, so whoever takes the row out of the tree has to erase its entry
  // too.
  nodes_[{item.mailbox.account_id, item.kind == MailFolderObject::kAccount ? "" : item.mailbox.Id}] = node;
  node->AttachClick([this, node](const EventArgs&) {
    controller_->NotifyMailboxClicked(node->GetItem());
    return true;
  });
  node->AttachSelect([this, node](const EventArgs&) {
    OnNodeSelected(node);
    return true;
  });
  return node;
}

void MailFolderTreeView::AddAccountNode(const MailFolderObject& item) {
  if (!HasAccount(item.mailbox.account_id)) {
    // Behind the last account and above the row for adding one: with two accounts at 0 and 1 the
    // new one goes to 2 and pushes add_row_ to 3.
    InsertNode(GetRootNode(), item, static_cast<int>(GetAccountNodes().size()));
  }
}

void MailFolderTreeView::SetFolders(int64_t account, const std::vector<MailFolderObject>& folders) {
  MailFolderNode* const top = FindNode(account, "");
  if (!top) return;
  // Equal keys keep the order in which they were put in, so the order in folders becomes that of
  // the siblings. Parent has to be empty or the Id of a folder in the list, or PlaceFolders does
  // not reach it.
  std::multimap<std::string, const MailFolderObject*> by_parent;
  std::set<std::string> known;
  for (const MailFolderObject& folder : folders) {
    by_parent.emplace(folder.mailbox.Parent, &folder);
    known.insert(folder.mailbox.Id);
  }
  std::set<std::string> gone;
  // Keys sort by account first and the empty id before all others, so this runs from the account
  // row through its folders.
  for (auto node = nodes_.lower_bound({account, ""}); node != nodes_.end() && node->first.first == account; ++node) {
    if (!node->first.second.empty() && !known.contains(node->first.second)) gone.insert(node->first.second);
  }
  // Now: the others are about to take its place.
  if (current_.account_id == account && gone.contains(current_.Id)) {
    SelectNode(FindHeir(FindNode(account, current_.Id), gone));
  }
  // First those that stay, so that none of them goes with a folder that it has left.
  PlaceFolders(top, "", by_parent);
  for (const std::string& mailbox : gone) {
    // Looked up again each time: RemoveNode also drops what lies below, so a folder in gone may
    // have left with its parent.
    if (MailFolderNode* node = FindNode(account, mailbox)) RemoveNode(node);
  }
  RecountAccount(account);
  top->UpdateLooks();
}

void MailFolderTreeView::PlaceFolders(TreeNode* parent, const std::string& id,
                                      const std::multimap<std::string, const MailFolderObject*>& by_parent) {
  // Rows that are to go slide behind those placed here. With A and B there and C, A wanted, C is
  // inserted at 0, A is then at 1 already, and B is left at 2 for SetFolders to remove.
  int index = 0;
  const auto [begin, end] = by_parent.equal_range(id);
  for (auto folder = begin; folder != end; ++folder, ++index) {
    const MailFolderObject& item = *folder->second;
    MailFolderNode* node = FindNode(item.mailbox.account_id, item.mailbox.Id);
    if (!node) {
      node = InsertNode(parent, item, index);
    } else {
      if (parent->GetChildNodeIndex(node) != index) node->MoveTo(parent, index);
      node->SetMode(item);
    }
    PlaceFolders(node, item.mailbox.Id, by_parent);
    node->UpdateLooks();
  }
}

void MailFolderTreeView::RemoveNode(MailFolderNode* node) {
  const MailFolderNode* const current = FindNode(current_.account_id, current_.Id);
  bool loses_selection = current == node;
  ForEachBelow(*node, [&](const MailFolderNode& below) { loses_selection |= current == &below; });
  // While the node is still in place, since FindHeir walks its siblings and parents. It starts at
  // node even if the selected folder lies deeper, for all below node goes too.
  if (loses_selection) SelectNode(FindHeir(node));
  // Goes by pointer and before RemoveSelf, because the walk needs the nodes below.
  std::erase_if(nodes_, [&](const auto& entry) {
    bool goes = entry.second == node;
    ForEachBelow(*node, [&](const MailFolderNode& below) { goes |= entry.second == &below; });
    return goes;
  });
  MailFolderNode* const parent = node->GetParentFolder();
  LOG(INFO) << "RemoveMailBox: Remove mailbox: " << node->mailbox().Id;
  node->RemoveSelf();
  if (parent) parent->UpdateLooks();
}

void MailFolderTreeView::SetAccountExpanded(int64_t account, bool expanded) {
  if (MailFolderNode* node = FindNode(account, "")) node->SetExpanded(expanded);
}

// Counts.

void MailFolderTreeView::RecountAccount(int64_t account) {
  if (MailFolderNode* node = FindNode(account, "")) node->SetUnreadCount(CountBelow(*node));
}

void MailFolderTreeView::SetUnreadCount(const entity::Mailbox& mailbox, int count) {
  // The count of an account row is a sum, so an empty id, which would find that row, is turned
  // away.
  MailFolderNode* const node = mailbox.Id.empty() ? nullptr : FindNode(mailbox.account_id, mailbox.Id);
  if (!node || node->GetUnreadCount() == count) return;
  node->SetUnreadCount(count);
  RecountAccount(mailbox.account_id);
}

void MailFolderTreeView::HighlightCounts(const entity::Mailbox& mailbox) {
  MailFolderNode* const node = mailbox.Id.empty() ? nullptr : FindNode(mailbox.account_id, mailbox.Id);
  if (!node) return;
  node->SetCountHighlight(true);
  constexpr int kOwn[] = {entity::kDrafts, entity::kSent, entity::kStarred, entity::kOutbox};
  // Spam, for one, lights up the account here though its unread mails are not in the account's
  // sum. The account row needs no check: SetFolders puts folders under an existing one, and
  // OnAccountRemoved drops both.
  if (std::ranges::count(kOwn, node->mailbox().Type) == 0) FindNode(mailbox.account_id, "")->SetCountHighlight(true);
}

// What is stored.

std::vector<entity::Mailbox> MailFolderTreeView::GetMailboxes() const {
  std::vector<entity::Mailbox> mailboxes;
  for (const MailFolderNode* account : GetAccountNodes()) {
    ForEachBelow(*account, [&](const MailFolderNode& node) { mailboxes.push_back(node.mailbox()); });
  }
  return mailboxes;
}

std::string MailFolderTreeView::BuildStateJson() const {
  shared::Json state = shared::Json::MakeObject(), accounts = shared::Json::MakeArray();
  if (current_.account_id != 0) state.Set("selected_account", static_cast<int32_t>(current_.account_id));
  if (!current_.Id.empty()) state.Set("selected_mailbox", current_.Id);
  for (const MailFolderNode* account : GetAccountNodes()) {
    shared::Json one = shared::Json::MakeObject(), order = shared::Json::MakeArray();
    shared::Json::Object stamps;
    ForEachBelow(*account, [&](const MailFolderNode& node) {
      // Folders go in flat, parents before children: A with B below it, then C, gives A, B, C. A
      // folder without a stamp is still in the order and is missing from poll_time alone.
      order.Add(node.mailbox().Id);
      if (!qx::HasNotifiedStamp(node.GetAccountId(), node.mailbox().Id)) return;
      stamps[node.mailbox().Id] = std::to_string(qx::GetNotifiedStamp(node.GetAccountId(), node.mailbox().Id));
    });
    one.Set("is_expand", account->IsExpand());
    one.Set("account_id", account->GetAccountId());
    one.Set("mbox_sort", order);
    one.Set("poll_time", stamps);
    accounts.Add(one);
  }
  state.Set("accounts_status", accounts);
  return shared::JsonWrite(state);
}

// What it hears.

void MailFolderTreeView::BindNotifications() {
  account_events_.OnAccountAdded = [this](const entity::AccountMeta& account) {
    controller_->AddAccount(account);
    UpdateAddAccountRow();
  };
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) { OnAccountRemoved(account.id); };
  account_events_.OnAccountVerified = [this](const entity::AccountMeta& account) {
    if (MailFolderNode* node = FindNode(account.id, "")) node->SetAccountInvalid(false);
  };
  account_events_.OnAccountLoginFailed = [this](const entity::AccountMeta& account) {
    if (MailFolderNode* node = FindNode(account.id, "")) node->SetAccountInvalid(true);
  };
  account_events_.OnAccountImported = [this](const entity::AccountMeta& account) {
    controller_->ReloginAccount(account.id);
  };
  cloud_events_.OnAccountNameChanged = [this](int64_t account) {
    MailFolderNode* const node = FindNode(account, "");
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    if (node && meta) node->SetFolderName(meta->name.empty() ? meta->email : meta->name);
  };
  folder_events_.OnFolderCreated = [this](const entity::AccountMeta& account, const qx::FolderOperationInfo& reference,
                                          const qx::FolderOperationInfo& created) {
    OnCreateFolder(account.id, reference, created);
  };
  folder_events_.OnFolderUpdated = [this](const entity::AccountMeta& account, const qx::FolderOperationInfo& before,
                                          const qx::FolderOperationInfo& after) {
    OnFolderUpdated(account.id, before, after);
  };
}

void MailFolderTreeView::OnAccountRemoved(int64_t account) {
  MailFolderNode* const node = FindNode(account, "");
  if (!node) return;
  const bool was_current = current_.account_id == account;
  // Stays empty if SelectFirstFolder finds nothing to select.
  if (was_current) current_ = {};
  std::erase_if(nodes_, [account](const auto& entry) { return entry.first.first == account; });
  node->RemoveSelf();
  if (was_current) {
    SelectFirstFolder(0);
  } else {
    // Rows above the selected one may have gone and changed its index, so it is selected anew by
    // its id.
    SelectMailbox(current_.account_id, current_.Id);
  }
  UpdateAddAccountRow();
}

// The user has made it at a certain place: where it stays, although nobody knew the folder before.
void MailFolderTreeView::OnCreateFolder(int64_t account, const qx::FolderOperationInfo& reference,
                                        const qx::FolderOperationInfo& created) {
  enum Place { kTopLevel, kBeside, kBelow };
  controller_->ShowFolders(account);
  MailFolderNode* const node = FindNode(account, created.mailbox_id);
  MailFolderNode* const brother = created.operation == kBeside ? FindNode(account, reference.mailbox_id) : nullptr;
  if (!node) return;
  TreeNode* const parent = node->GetParentNode();
  if (brother && brother != node && brother->GetParentNode() == parent) {
    const int place = parent->GetChildNodeIndex(brother), old = parent->GetChildNodeIndex(node);
    // MoveTo takes the index that the node has afterwards. With the brother at 2, a node from 0
    // goes to 2, since its leaving shifts the brother to 1; a node from 4 goes to 3.
    node->MoveTo(parent, old < place ? place : place + 1);
  } else if (created.operation == kBelow) {
    node->MoveTo(parent, 0);
    if (MailFolderNode* above = node->GetParentFolder()) above->SetExpanded(true);
  } else if (created.operation == kTopLevel) {
    node->MoveTo(parent, parent->GetChildNodeCount() - 1);
  }
  controller_->RefreshSortState(BuildStateJson());
}

void MailFolderTreeView::OnFolderUpdated(int64_t account, const qx::FolderOperationInfo& before,
                                         const qx::FolderOperationInfo& after) {
  MailFolderNode* const node = FindNode(account, before.mailbox_id);
  if (!node || before.mailbox_id.empty()) return;
  if (after.mailbox_id == before.mailbox_id) return node->SetFolderName(after.display_name);
  const bool is_current = current_.account_id == account && current_.Id == before.mailbox_id;
  // A row that already has the new id would lose its entry in nodes_ to this one but stay in the
  // tree, so it goes first.
  if (MailFolderNode* other = FindNode(account, after.mailbox_id)) RemoveNode(other);
  nodes_.erase({account, before.mailbox_id});
  nodes_[{account, after.mailbox_id}] = node;
  // The key and the node's own id change together: FindNode goes by the first, BuildStateJson and
  // current_ by the second.
  node->UpdateFolder(after.mailbox_id, after.parent_id, after.display_name);
  controller_->RefreshSortState(BuildStateJson());
  if (is_current) OnNodeSelected(node);  // the list follows
}

void MailFolderTreeView::UpdateAddAccountRow() {
  constexpr int kMostAccounts = 99;
  int64_t count = cache::GetAccountCount();
  // The number from the command line counts as further accounts; text that is no number adds 0.
  // With 95 accounts and 5 the sum is 100 and the row is hidden.
  count += std::atoi(platform::CommandLine::ForProcess().Value("added-account-num-radix").c_str());
  add_row_->SetVisible(count <= kMostAccounts);
}

}  // namespace ui
