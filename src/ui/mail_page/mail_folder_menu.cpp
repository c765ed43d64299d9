/*
 * Builds the menu that the right button opens on a row of the folder tree, and carries out what is
 * chosen from it. OnContextMenu picks the items by the kind of row, the type of the folder and
 * whether the server has it, and binds them to commands of the node or of the page. The commands
 * hand their work to dialogs or to the engine. Deleting is a chain that can loop: AskToDelete
 * notes the last mail and asks, DeleteFolderWhenLeft waits its turn with the mail operations, and
 * DoDeleteFolder deletes or leads back to the question.
 */
#include "engine/arrival/unwanted_folders.h"
#include "engine/care/mail_size_util.h"
#include "engine/folders/folder_service.h"
#include "engine/folders/mailbox_util.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/services.h"
#include "platform/window/screen.h"
#include "protocol/base/error_meaning.h"
#include "protocol/base/folder_refusal.h"
#include "ui/base/main_window_base.h"
#include "ui/base/sys_setting.h"
#include "ui/folders/folder_window.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/maintenance/batch_deletion_window.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

constexpr int kPriority = 3;
constexpr char kDeleteTitle[] = "STRID_FOLDER_DELETE", kTips[] = "STRID_TIPS";

// Separators stand only between items.
class ItemGroups {
 public:
  void Add(const char* name, const char* text_id, std::function<void()> chosen, const char* icon = "") {
    // The separator is added together with the item behind it, so none can stand first, last or
    // next to another. Separate, Separate, Add on a filled list gives one separator; on an empty
    // list it gives none, and the wish is forgotten.
    if (separates_ && !items_.empty()) items_.push_back({.separator = true});
    separates_ = false;
    items_.push_back({.menu_name = name, .text_id = text_id, .icon = icon, .chosen = std::move(chosen)});
  }
  void Separate() { separates_ = true; }
  const MenuItems& items() const { return items_; }

 private:
  MenuItems items_;
  bool separates_ = false;
};

// The one test for both menus: an account row filters its folders with it, a folder row asks it
// about itself. A folder that is not on the server never passes.
bool IsFreeable(const entity::Mailbox& mailbox) {
  const bool can_free = entity::TraitsOf(mailbox.account_kind).frees_space;
  return can_free && mailbox.Selectable && mailbox.SyncState != entity::kNotOnServer && qx::IsFreeableMailbox(mailbox);
}

entity::Mailboxes GetFreeableMailboxes(int64_t account) {
  entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  // This thins out a local list; the folders in the cache stay as they are.
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return !IsFreeable(mailbox); });
  return mailboxes;
}

void ShowBox(WindowId owner, const char* title, const std::string& text_id) {
  auto* const box = new MsgBox;
  box->SetTitleById(title);
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(owner);
}

std::string GetSyncErrorText(const shared::Error& error) {
  using enum mail::FolderRefusal;
  constexpr std::pair<mail::FolderRefusal, const char*> kTexts[] = {
      {kTooMany, "STRID_LOCAL_MBOX_SYNC_COUNTLIMIT"},      {kParentGone, "STRID_LOCAL_MBOX_SYNC_PARENT_NOT_FOUND"},
      {kNameExists, "STRID_LOCAL_MBOX_SYNC_NAMEEXISTS"},   {kInvalidName, "STRID_LOCAL_MBOX_SYNC_NAMEINVALID"},
      {kGone, "STRID_LOCAL_MBOX_SYNC_ID_INVALID"},         {kInvalidParent, "STRID_LOCAL_MBOX_SYNC_INVALID_PARENT"},
      {kHasSubfolders, "STRID_LOCAL_MBOX_SYNC_HAS_CHILD"}, {kHasMails, "STRID_LOCAL_MBOX_SYNC_HAS_MAIL"},
  };
  // A refusal with an entry in the table decides the text, whatever the category of the error.
  // Without one, a network error is told apart from the rest: kNameExists gives the NAMEEXISTS
  // text, an unlisted kNet error the SERVER text.
  const auto text =
      std::ranges::find(kTexts, mail::FolderRefusalOf(error), &std::pair<mail::FolderRefusal, const char*>::first);
  if (text != std::end(kTexts)) return text->second;
  return error.category == shared::Error::kNet ? "STRID_LOCAL_MBOX_SYNC_SERVER" : "STRID_FOLDER_SYNC_ERROR";
}

}  // namespace

void MailFolderNode::OnContextMenu() {
  // A folder that cannot be selected gets no menu. Account rows pass without that test.
  if (!IsAccountRow() && !mailbox().Selectable) return;
  ItemGroups items;
  // The items outlive this method, so they are bound weakly to the row and do not rely on a plain
  // pointer to it.
  const auto run = [this](void (MailFolderNode::*command)()) {
    return ToWeakCallback([this, command] { (this->*command)(); });
  };
  const auto create = [this](bool below) { return ToWeakCallback([this, below] { CreateFolder(below); }); };
  using Commands = MailFolderTreeView::FolderCommands;
  // A tree of another class has no commands of the page. Commands() is then empty, and add_of_page
  // leaves those items out.
  const auto* const tree = dynamic_cast<const MailFolderTreeView*>(GetOwner());
  const Commands of_page = tree ? tree->folder_commands() : Commands();
  // The command is copied into the item, but mailbox() is read when the item is chosen, so it sees
  // changes made to the row while the menu was open.
  const auto add_of_page = [&](const char* name, const char* text_id, const Commands::Command& command) {
    if (command) items.Add(name, text_id, ToWeakCallback([this, command] { command(mailbox()); }));
  };
  if (IsAccountRow()) {
    add_of_page("sync_mails", "STRID_MBOX_MENU_SYNC_MAIL", of_page.receive_account);
    items.Separate();
    items.Add("modify_name", "STRID_MBOX_MENU_MODIFY_NAME", run(&MailFolderNode::StartRenameAccount));
    items.Add("create", "STRID_MBOX_MENU_CREATE", create(false));
    items.Separate();
    // With nothing to free there is no item. The list is made again in ShowBatchDeletion, since it
    // can change until the item is chosen.
    if (!GetFreeableMailboxes(GetAccountId()).empty()) {
      items.Add("batch_delete_all", "STRID_MBOX_MENU_BATCH_DELETE", run(&MailFolderNode::ShowBatchDeletion));
    }
    // This takes the account id by value and needs no row, so it is not bound weakly.
    items.Add("setting", "STRID_MBOX_MENU_SETTINGS", [account = GetAccountId()] {
      if (MainWindowBase* window = GetMainWindow()) window->ShowAccountSettings(account);
    });
  } else if (mailbox().Type == entity::kDrafts || mailbox().Type == entity::kOutbox) {
    items.Add("create", "STRID_MBOX_MENU_CREATE", create(false));
  } else {
    const bool is_trash = mailbox().Type == entity::kDeletedItems, is_spam = mailbox().Type == entity::kSpam;
    add_of_page("mark_all_read", "STRID_MBOX_MENU_MARK_ALL_READ", of_page.mark_all_read);
    // The trash has this item even when CanRemind refuses it. The separators on both sides make it
    // a group of its own, also when the page gave no command for the item before it.
    if (is_trash || cache::CanRemind(mailbox())) {
      items.Separate();
      items.Add("remind", "STRID_MBOX_MENU_REMIND", run(&MailFolderNode::ToggleRemind),
                qx::MailboxUtil::IsRemindEnabled(mailbox()) ? "mail_folder/remind.svg" : "");
      items.Separate();
    }
    if (is_trash || is_spam) add_of_page("clean_all", "STRID_MBOX_MENU_CLEAN_ALL", of_page.empty);
    items.Separate();
    // Folders of the system can be neither renamed nor deleted from here.
    if (mailbox().Type == entity::kUserFolder) {
      items.Add("rename", "STRID_MBOX_MENU_RENAME", run(&MailFolderNode::RenameFolder));
      items.Add("delete", "STRID_MBOX_MENU_DELETE", run(&MailFolderNode::DeleteFolder));
      items.Separate();
    }
    items.Add("create", "STRID_MBOX_MENU_CREATE", create(false));
    // The item shows also for accounts whose folders cannot nest; CreateFolder then answers with a
    // box that says so.
    if (mailbox().Type != entity::kStarred) items.Add("create_sub", "STRID_MBOX_MENU_CREATE_SUB", create(true));
  }
  // Account rows have their own item above. This block and the next exclude each other for a
  // folder: IsFreeable demands that it is on the server, the next one that it is not.
  if (!IsAccountRow() && IsFreeable(mailbox())) {
    items.Separate();
    items.Add("batch_delete_mbox", "STRID_MBOX_MENU_BATCH_DELETE", run(&MailFolderNode::ShowBatchDeletion));
  }
  if (!IsAccountRow() && mailbox().SyncState == entity::kNotOnServer) {
    items.Separate();
    items.Add("up_sync", "STRID_MBOX_MENU_UPLINK", run(&MailFolderNode::SyncLocalFolder));
  }
  auto* const menu = new MenuEx;
  const Point pointer = platform::ToScreen(GetWindow()->GetHandle(), GetWindow()->GetMousePos());
  // Without a menu there is no closing that would take the mark away again, so the row is marked
  // only after Show has succeeded.
  if (!menu->Show(items.items(), pointer)) return;
  menu->AdjustPosition();
  SetSelectedBackground(true);  // it need not be the folder that shows
  MenuEx::RunWhenClosed(ToWeakCallback([this] { SetSelectedBackground(false); }));
}

void MailFolderNode::ShowBatchDeletion() {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(GetAccountId());
  // An account row offers its freeable folders, a folder row a list of just itself. The window
  // does not open when the account has gone from the cache or nothing is left to free.
  const entity::Mailboxes mailboxes =
      IsAccountRow() ? GetFreeableMailboxes(GetAccountId()) : entity::Mailboxes{mailbox()};
  if (account && !mailboxes.empty()) ShowBatchDeletionWindow(account->key(), mailboxes, IsAccountRow());
}

void MailFolderNode::ToggleRemind() {
  // The state to flip comes from the cache, not from the copy in the row. An empty Id means that
  // the cache has no such folder, and nothing is changed or counted.
  entity::Mailbox folder = cache::GetMailboxById(GetAccountId(), mailbox().Id);
  if (folder.Id.empty()) return;
  // This is the new state, not the present one; the counter and the toast below follow it too.
  const bool on = !qx::MailboxUtil::IsRemindEnabled(folder);
  if (on) {
    storage::MailboxUtil::SetRemind(GetAccountId(), entity::Mailboxes{folder});
  } else {
    storage::MailboxUtil::SetNotRemind(folder);
  }
  qx::Statistics::IncreaseCount(on ? "op_mailbox_remind_menu_open_count" : "op_mailbox_remind_menu_close_count");
  ShowToast(GetWindow()->GetHandle(), ToastWindow::kIconOk,
            on ? "STRID_TOAST_MBOX_REMIND_OPEN" : "STRID_TOAST_MBOX_REMIND_CLOSE");
  // The mark comes before SyncSettings, so that the change is already noted when the sync is asked
  // for. An account may have no cloud cache; the sync is asked for all the same.
  if (auto* const cloud = cache::GetAccountCloudCache(GetAccountId())) {
    cloud->MarkChanged(cache::AccountCloudCache::kNoticeFolders);
  }
  qx::GetServices().cloud->SyncSettings();
  // Who has used the command needs no tip about it: it is switched off for good, and the one at
  // the bottom is hidden.
  SetSysSetting(&config::SysSettingConfigValue::NeverShowRemindTip, true);
  if (MainWindowBase* window = GetMainWindow()) window->ShowBottomTip(false);
}

// Making, renaming and deleting.

void MailFolderNode::CreateFolder(bool below) {
  // On an account row neither branch below applies, and both infos keep their defaults. For a
  // folder B in A, kBeside gives the new folder the parent A, while kBelow gives it B itself.
  enum Place : int { kTopLevel, kBeside, kBelow };
  const WindowId owner = GetWindow()->GetHandle();
  qx::FolderOperationInfo selected, created;
  if (below) {
    if (!entity::TraitsOf(mailbox().account_kind).nests_folders)
      return ShowBox(owner, kTips, "STRID_MBOX_MENU_CANNOT_CREATE_SUB");
    created = {.operation = kBelow, .parent_id = mailbox().Id};
  } else if (!IsAccountRow()) {
    selected = {.parent_id = mailbox().Parent, .mailbox_id = mailbox().Id, .display_name = mailbox().DisplayName};
    created = {.operation = kBeside, .parent_id = mailbox().Parent};
  }
  FolderWindow::Show(FolderWindow::kCreate, owner, GetAccountId(), selected, created);
}

void MailFolderNode::RenameFolder() {
  // Read before the window opens, because UpdateFolder may have replaced the SyncState of the row
  // by the time the callback runs.
  const bool is_local = mailbox().SyncState == entity::kNotOnServer;
  FolderWindow::Show(FolderWindow::kRename, GetWindow()->GetHandle(), GetAccountId(), {},
                     {.parent_id = mailbox().Parent, .mailbox_id = mailbox().Id, .display_name = mailbox().DisplayName},
                     ToWeakCallback([this, is_local](const qx::FolderOperationInfo&, const shared::ErrorPtr& error) {
                       if (is_local && !error) SyncLocalFolder();  // the old name may have been what the server refused
                     }));
}

void MailFolderNode::DeleteFolder() {
  const WindowId owner = GetWindow()->GetHandle();
  // Only a row without rows below it gets as far as the question; the subfolders have to go first.
  if (GetChildNodeCount() > 0) return ShowBox(owner, kDeleteTitle, "STRID_FOLDER_MBOX_DEL_SUB_FOLDERS");
  AskToDelete("STRID_FOLDER_MBOX_DEL_MAILS_TOGETHER");
}

void MailFolderNode::AskToDelete(std::string_view question) {
  // Asked for before the box opens, so that mail which comes while the user thinks is not taken
  // for seen. A second question overwrites last_seen_ with a newer id.
  qx::ReadLastMail(GetAccountId(), ToWeakCallback([this](int64_t id) { last_seen_ = id; }));
  auto* const box = new MsgBox;
  box->SetTitleById(kDeleteTitle);
  box->SetSubjectById(question);
  box->SetButtonTexts("STRID_FOLDER_MBOX_BTN_DEL", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(GetWindow()->GetHandle(), ToWeakCallback([this](int result) {
                   if (result == MsgBox::kYes) DeleteFolderWhenLeft();
                 }));
}

// What the user has just taken out of it stays.
void MailFolderNode::DeleteFolderWhenLeft() {
  MailOperationScheduler::GetInstance()->RunWhenLeft(mailbox(), ToWeakCallback([this] { DoDeleteFolder(); }), [] {});
}

void MailFolderNode::DoDeleteFolder() {
  // Holds the window and not the row, so a failure is still shown when the row is gone. Success is
  // silent.
  const auto did_delete = [owner = GetWindow()->GetHandle()](const qx::FolderOperationInfo&,
                                                             const shared::ErrorPtr& error) {
    if (!error) return;
    const bool is_cut_off = mail::MeaningOf(error) == mail::Meaning::kNoConnection;
    ShowBox(owner, kTips, is_cut_off ? "STRID_FOLDER_DEL_ERROR_SERVER" : "STRID_FOLDER_DEL_ERROR");
  };
  // The last callback asks again with the text about new mails. A yes runs the whole chain once
  // more with a fresh last_seen_; another answer ends it and the folder stays.
  qx::DeleteSeenFolder(mailbox(), last_seen_, kPriority, did_delete,
                       ToWeakCallback([this] { AskToDelete("STRID_FOLDER_MBOX_DEL_NEW_MAILS"); }));
}

// Serves the menu item and also RenameFolder, after a local folder got a new name. The folder goes
// by its local Id in both id fields, and its present name and parent are sent along.
void MailFolderNode::SyncLocalFolder() {
  qx::RunFolderOperation(
      GetAccountId(),
      {.parent_id = mailbox().Parent,
       .mailbox_id = mailbox().Id,
       .display_name = mailbox().DisplayName,
       .local_mailbox_id = mailbox().Id},
      kPriority, [owner = GetWindow()->GetHandle()](const qx::FolderOperationInfo&, const shared::ErrorPtr& error) {
        if (error) ShowBox(owner, kTips, GetSyncErrorText(*error));
      });
}

}  // namespace ui
