#include "ui/folders/folder_window.h"

#include <algorithm>

#include "engine/folders/folder_service.h"
#include "engine/folders/mailbox_util.h"
#include "engine/rules/rule_folders.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "protocol/base/error_meaning.h"
#include "protocol/base/folder_refusal.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

constexpr int kPriority = 2, kMostCharacters = 20, kMostWidth = 20;

const char* GetName(FolderWindow::Mode mode) {
  return mode == FolderWindow::kCreate ? "WindowIdForCreateFolder" : "WindowIdForRenameFolder";
}

}  // namespace

void FolderWindow::Show(Mode mode, WindowId owner, int64_t account, const qx::FolderOperationInfo& selected,
                        const qx::FolderOperationInfo& folder, qx::FolderOperationCallback done) {
  if (DialogWindow::ActivateOpen(GetName(mode))) return;
  auto* const window = new FolderWindow(mode, account, selected, folder, std::move(done));
  if (window->CreateOver(owner)) window->ShowAsModal();
}

FolderWindow::FolderWindow(Mode mode, int64_t account, qx::FolderOperationInfo selected, qx::FolderOperationInfo folder,
                           qx::FolderOperationCallback done)
    : DialogWindow(GetName(mode), "folder", "folder_window.xml"),
      mode_(mode),
      account_(account),
      selected_(std::move(selected)),
      folder_(std::move(folder)),
      done_(std::move(done)) {}

void FolderWindow::InitWindow() {
  const std::string title = GetStringById(mode_ == kCreate ? "STRID_FOLDER_CREATE" : "STRID_FOLDER_RENAME");
  FindControl<Label>("title")->SetText(title);
  platform::SetTitle(GetHandle(), title);
  CloseOnAccountEvent(account_);
  name_ = FindControl<RichEdit>("re_folder_name");
  // Another program may have given a longer name. It stays whole, and can be corrected.
  name_->SetLimitText(std::max(kMostCharacters, shared::Utf16Length(folder_.display_name)));
  if (mode_ == kRename) name_->SetText(folder_.display_name);
  name_->AttachTextChange([this](const EventArgs&) {
    ShowError("");
    FindControl("btn_ok")->SetEnabled(!Trim(name_->GetText()).empty());
    return true;
  });
  name_->AttachReturn([this](const EventArgs&) {
    Confirm();
    return true;
  });
  FindControl("btn_ok")->SetEnabled(false);
  name_->SetFocus();
  name_->SetSelAll();
}

void FolderWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") Confirm();
  if (name == "btn_cancel") Close(1);
}

void FolderWindow::Confirm() {
  const std::string name(Trim(name_->GetText()));
  if (name.empty() || !name_->IsEnabled()) return;
  name_->SetText(name);
  if (const std::string fault = CheckName(name); !fault.empty()) return ShowError(fault);
  SetWaiting(true);
  qx::FolderOperationInfo folder = folder_;
  folder.display_name = name;
  const qx::FolderOperationCallback did = ToWeakCallback(
      [this](const qx::FolderOperationInfo& done, const shared::ErrorPtr& error) { DidFinish(done, error); });
  if (mode_ == kCreate) {
    qx::CreateFolder(account_, selected_, folder, kPriority, did);
    return;
  }
  const entity::Mailbox mailbox = cache::GetMailboxById(account_, folder.mailbox_id);
  const bool keeps_id =
      mailbox.SyncState == entity::kNotOnServer && !entity::TraitsOf(mailbox.account_kind).folder_ids_are_paths;
  keeps_id ? DoRenameLocally(folder, did) : qx::RenameFolder(account_, folder, kPriority, did);
}

std::string FolderWindow::CheckName(const std::string& name) const {
  std::string invalid;
  if (CheckFolderNameChars(name, &invalid)) return GetStringById("STRID_FOLDER_ERROR_INVALID_CHAR") + invalid;
  bool by_sibling = false;
  if (CheckFolderNameExists(account_, folder_.parent_id, name, &by_sibling, mode_ == kCreate)) {
    return GetStringById(by_sibling ? "STRID_FOLDER_ERROR_INNER_CREATE" : "STRID_FOLDER_ERROR_EXIST");
  }
  const int most = std::max(kMostWidth, CountDisplayWidth(folder_.display_name));
  return CountDisplayWidth(name) > most ? GetStringById("STRID_FOLDER_ERROR_LENGTH") : "";
}

void FolderWindow::DoRenameLocally(const qx::FolderOperationInfo& renamed, const qx::FolderOperationCallback& did) {
  storage::MailboxUtil::SetDisplayName(
      account_, renamed.mailbox_id, renamed.display_name,
      [account = account_, before = folder_, renamed, did, rules = qx::RulesMailboxUpdate(account_)](bool stored) {
        if (!stored) return did(renamed, shared::MakeDatabaseError(0, "FolderWindow", "The name was not stored"));
        rules.Commit();
        if (const cache::AccountMetaPtr meta = cache::GetAccountMeta(account)) {
          notify::FolderNotification::GetList()->Notify(&notify::FolderNotification::Observer::OnFolderUpdated, *meta,
                                                        before, renamed);
        }
        did(renamed, nullptr);
      });
}

void FolderWindow::DidFinish(const qx::FolderOperationInfo& folder, const shared::ErrorPtr& error) {
  if (done_) shared::PostTaskToMain([done = done_, folder, error] { done(folder, error); });
  if (!error) return Close(1);
  SetWaiting(false);
  ShowError(DescribeError(*error));
  name_->SetFocus();
}

std::string FolderWindow::DescribeError(const shared::Error& error) {
  const std::string present = mode_ == kCreate ? "" : cache::GetPresentMailboxId(account_, folder_.mailbox_id);
  if (!present.empty() && present != folder_.mailbox_id) {
    folder_.mailbox_id = present;  // the next try may fail for another reason
    return FormatString(GetStringById("STRID_FOLDER_ERROR_RENAMED"),
                        cache::GetMailboxById(account_, present).DisplayName);
  }
  const mail::FolderRefusal refusal = mail::FolderRefusalOf(error);
  if (refusal == mail::FolderRefusal::kTooMany) return GetStringById("STRID_FOLDER_ERROR_COUNT");
  if (refusal == mail::FolderRefusal::kNameExists) return GetStringById("STRID_FOLDER_ERROR_EXIST");
  if (refusal == mail::FolderRefusal::kInvalidName) return GetStringById("STRID_FOLDER_ERROR_INVALID_CHAR");
  if (mail::MeaningOf(error) == mail::Meaning::kNoConnection) return GetStringById("STRID_LOGIN_ERROR_NET_LINK");
  return GetStringById("STRID_FOLDER_ERROR_UNKNOWN") + " " + ToText(error);
}

void FolderWindow::SetWaiting(bool waiting) {
  name_->SetEnabled(!waiting);
  FindControl("btn_ok")->SetVisible(!waiting);
  FindControl("box_loading")->SetVisible(waiting);
}

void FolderWindow::ShowError(const std::string& text) {
  auto* const label = FindControl<Label>("error_info");
  label->SetText(text);
  label->SetToolTipText(text);
  label->SetVisible(!text.empty());
}

}  // namespace ui
