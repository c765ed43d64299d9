#include "engine/care/mail_size_util.h"
#include "engine/folders/folder_service.h"
#include "engine/folders/mailbox_util.h"
#include "engine/usage/statistics.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/services.h"
#include "platform/window/screen.h"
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
class MenuItems {
 public:
  void Add(const char* name, const char* text_id, const char* icon = "") {
    if (separates_ && !items_.items().empty()) items_.Add(BuildMenuItem({.separator = true}));
    separates_ = false;
    items_.Add(BuildMenuItem({.menu_name = name, .menu_id = name, .text_id = text_id, .icon = icon}));
  }
  void Separate() { separates_ = true; }
  std::string ToText() const { return items_.items().empty() ? "" : shared::JsonWrite(items_); }

 private:
  shared::Json items_ = shared::Json::MakeArray();
  bool separates_ = false;
};

void AddRemindItem(const entity::Mailbox& mailbox, MenuItems* items) {
  items->Separate();
  items->Add("remind", "STRID_MBOX_MENU_REMIND",
             qx::MailboxUtil::IsRemindEnabled(mailbox) ? "mail_folder/remind.svg" : "");
  items->Separate();
}

bool IsFreeable(const entity::Mailbox& mailbox) {
  const bool can_free = mailbox.account_kind == entity::kImap || mailbox.account_kind == entity::kPop;
  return can_free && mailbox.Selectable && mailbox.SyncState != entity::kNotOnServer && qx::IsFreeableMailbox(mailbox);
}

entity::Mailboxes GetFreeableMailboxes(int64_t account) {
  entity::Mailboxes mailboxes = cache::GetMailboxes(account);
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
  constexpr std::pair<uint32_t, const char*> kTexts[] = {
      {13, "COUNTLIMIT"},     {14, "PARENT_NOT_FOUND"}, {15, "NAMEEXISTS"}, {16, "NAMEINVALID"}, {17, "ID_INVALID"},
      {18, "INVALID_PARENT"}, {19, "INVALID_PARENT"},   {20, "HAS_CHILD"},  {21, "HAS_MAIL"}};
  for (const auto& [code, text] : kTexts) {
    if (error.domain == "RORAV Mail Error Domain" && error.code == code)
      return std::string("STRID_LOCAL_MBOX_SYNC_") + text;
  }
  return error.category == shared::Error::kNet ? "STRID_LOCAL_MBOX_SYNC_SERVER" : "STRID_FOLDER_SYNC_ERROR";
}

}  // namespace

void MailFolderNode::OnContextMenu() {
  if (!IsAccountRow() && !mailbox().Selectable) return;
  MenuItems items;
  if (IsAccountRow()) {
    if (HasCommands()) items.Add("sync_mails", "STRID_MBOX_MENU_SYNC_MAIL");
    items.Separate();
    items.Add("modify_name", "STRID_MBOX_MENU_MODIFY_NAME");
    items.Add("create", "STRID_MBOX_MENU_CREATE");
    items.Separate();
    if (!GetFreeableMailboxes(GetAccountId()).empty()) items.Add("batch_delete_all", "STRID_MBOX_MENU_BATCH_DELETE");
    items.Add("setting", "STRID_MBOX_MENU_SETTINGS");
  } else if (mailbox().Type == entity::kDrafts || mailbox().Type == entity::kOutbox) {
    items.Add("create", "STRID_MBOX_MENU_CREATE");
  } else {
    const bool is_trash = mailbox().Type == entity::kDeletedItems, is_spam = mailbox().Type == entity::kSpam;
    if (HasCommands()) items.Add("mark_all_read", "STRID_MBOX_MENU_MARK_ALL_READ");
    if (is_trash || cache::CanRemind(mailbox())) AddRemindItem(mailbox(), &items);
    if (HasCommands() && (is_trash || is_spam)) items.Add("clean_all", "STRID_MBOX_MENU_CLEAN_ALL");
    items.Separate();
    if (mailbox().Type == entity::kUserFolder) {
      items.Add("rename", "STRID_MBOX_MENU_RENAME");
      items.Add("delete", "STRID_MBOX_MENU_DELETE");
      items.Separate();
    }
    items.Add("create", "STRID_MBOX_MENU_CREATE");
    if (mailbox().Type != entity::kStarred) items.Add("create_sub", "STRID_MBOX_MENU_CREATE_SUB");
  }
  if (!IsAccountRow() && IsFreeable(mailbox())) {
    items.Separate();
    items.Add("batch_delete_mbox", "STRID_MBOX_MENU_BATCH_DELETE");
  }
  if (!IsAccountRow() && mailbox().SyncState == entity::kNotOnServer) {
    items.Separate();
    items.Add("up_sync", "STRID_MBOX_MENU_UPLINK");
  }
  const std::string text = items.ToText();
  auto* const menu = text.empty() ? nullptr : new MenuEx;
  if (!menu || !menu->Show(text, platform::ToScreen(GetWindow()->GetHandle(), GetWindow()->GetMousePos()))) return;
  menu->SetCallback(
      ToWeakCallback([this](const std::string& name, const std::string&) { MenuButtonUpCallback(name); }));
  menu->AdjustPosition();
}

bool MailFolderNode::HasCommands() const {
  const auto* const tree = dynamic_cast<const MailFolderTreeView*>(GetOwner());
  return tree && tree->HasFolderCommands();
}

void MailFolderNode::MenuButtonUpCallback(const std::string& command) {
  if (command == "modify_name") {
    StartRenameAccount();
  } else if (command == "setting") {
    if (MainWindowBase* window = GetMainWindow()) window->ShowAccountSettings(GetAccountId());
  } else if (command == "remind") {
    ToggleRemind();
  } else if (command == "create" || command == "create_sub") {
    CreateFolder(command == "create_sub");
  } else if (command == "rename") {
    RenameFolder();
  } else if (command == "delete") {
    DeleteFolder();
  } else if (command == "batch_delete_all" || command == "batch_delete_mbox") {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(GetAccountId());
    const entity::Mailboxes mailboxes =
        IsAccountRow() ? GetFreeableMailboxes(GetAccountId()) : entity::Mailboxes{mailbox()};
    if (account && !mailboxes.empty()) ShowBatchDeletionWindow(account->key(), mailboxes, IsAccountRow());
  } else if (command == "up_sync") {
    SyncLocalFolder();
  } else if (auto* tree = dynamic_cast<MailFolderTreeView*>(GetOwner())) {
    tree->RunFolderCommand(command, mailbox());
  }
}

void MailFolderNode::ToggleRemind() {
  entity::Mailbox folder = cache::GetMailboxById(GetAccountId(), mailbox().Id);
  if (folder.Id.empty()) return;
  const bool on = !qx::MailboxUtil::IsRemindEnabled(folder);
  if (on) {
    storage::MailboxUtil::SetRemind(GetAccountId(), entity::Mailboxes{folder});
  } else {
    storage::MailboxUtil::SetNotRemind(folder);
  }
  qx::Statistics::IncreaseCount(on ? "op_mailbox_remind_menu_open_count" : "op_mailbox_remind_menu_close_count");
  ShowToast(GetWindow()->GetHandle(), ToastWindow::kIconOk,
            on ? "STRID_TOAST_MBOX_REMIND_OPEN" : "STRID_TOAST_MBOX_REMIND_CLOSE");
  if (auto* const cloud = cache::GetAccountCloudCache(GetAccountId())) {
    cloud->MarkChanged(cache::AccountCloudCache::kNoticeFolders);
  }
  qx::GetServices().cloud->SyncSettings();
  SetSysSetting(&config::SysSettingConfigValue::NeverShowRemindTip, true);
  if (MainWindowBase* window = GetMainWindow()) window->ShowBottomTip(false);
}

// Making, renaming and deleting.

void MailFolderNode::CreateFolder(bool below) {
  enum Place : int { kTopLevel, kBeside, kBelow };
  const WindowId owner = GetWindow()->GetHandle();
  qx::FolderOperationInfo selected, created;
  if (below) {
    if (mailbox().account_kind == entity::kWebmail) return ShowBox(owner, kTips, "STRID_MBOX_MENU_CANNOT_CREATE_SUB");
    created = {.operation = kBelow, .parent_id = mailbox().Id};
  } else if (!IsAccountRow()) {
    selected = {.parent_id = mailbox().Parent, .mailbox_id = mailbox().Id, .display_name = mailbox().DisplayName};
    created = {.operation = kBeside, .parent_id = mailbox().Parent};
  }
  FolderWindow::Show(FolderWindow::kCreate, owner, GetAccountId(), selected, created);
}

void MailFolderNode::RenameFolder() {
  const bool is_local = mailbox().SyncState == entity::kNotOnServer;
  FolderWindow::Show(FolderWindow::kRename, GetWindow()->GetHandle(), GetAccountId(), {},
                     {.parent_id = mailbox().Parent, .mailbox_id = mailbox().Id, .display_name = mailbox().DisplayName},
                     ToWeakCallback([this, is_local](const qx::FolderOperationInfo&, const shared::ErrorPtr& error) {
                       if (is_local && !error) SyncLocalFolder();  // the old name may have been what the server refused
                     }));
}

void MailFolderNode::DeleteFolder() {
  const WindowId owner = GetWindow()->GetHandle();
  if (GetChildNodeCount() > 0) return ShowBox(owner, kDeleteTitle, "STRID_FOLDER_MBOX_DEL_SUB_FOLDERS");
  auto* const box = new MsgBox;
  box->SetTitleById(kDeleteTitle);
  box->SetSubjectById("STRID_FOLDER_MBOX_DEL_MAILS_TOGETHER");
  box->SetButtonTexts("STRID_FOLDER_MBOX_BTN_DEL", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(owner, ToWeakCallback([this](int result) {
                   if (result == MsgBox::kYes) DeleteFolderWhenLeft();
                 }));
}

// What the user has just taken out of it stays.
void MailFolderNode::DeleteFolderWhenLeft() {
  MailOperationScheduler::GetInstance()->RunWhenLeft(mailbox(), ToWeakCallback([this] { DoDeleteFolder(); }), [] {});
}

void MailFolderNode::DoDeleteFolder() {
  qx::DeleteFolder(GetAccountId(), {.mailbox_id = mailbox().Id, .display_name = mailbox().DisplayName}, kPriority,
                   [owner = GetWindow()->GetHandle()](const qx::FolderOperationInfo&, const shared::ErrorPtr& error) {
                     if (error) ShowBox(owner, kTips, "STRID_FOLDER_DEL_ERROR_SERVER");
                   });
}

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
