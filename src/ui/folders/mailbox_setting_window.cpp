#include "ui/folders/mailbox_setting_window.h"

#include <algorithm>

#include "engine/folders/mailbox_util.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/services.h"
#include "ui/base/dialog_window.h"
#include "ui/base/main_window_base.h"
#include "ui/folders/folder_choice.h"
#include "ui/folders/move_to_menu.h"

namespace ui {
namespace {

constexpr char kWindow[] = "MailboxSettingWindow";

// By the value of the setting.
struct SentOption {
  const char *name, *text_id;
};
constexpr SentOption kSentOptions[] = {{"auto", "STRID_SETTING_SENT_BOX_AUTO_DETECT"},
                                       {"enable", "STRID_SETTING_SENT_BOX_ENABLE"},
                                       {"disable", "STRID_SETTING_SENT_BOX_DISABLE"}};

class MailboxSettingWindow final : public DialogWindow {
 public:
  explicit MailboxSettingWindow(int64_t account)
      : DialogWindow(kWindow, "mailbox_setting_window", "mailbox_setting_window.xml"), account_(account) {}

 private:
  void InitWindow() override {
    draft_ = FindControl<Button>("combo_draft");
    deleted_ = FindControl<Button>("combo_deleted");
    sent_ = FindControl<Button>("combo_sent");
    CloseOnAccountEvent(account_);
    for (const auto& [button, type] : {std::pair(draft_, entity::kDrafts), {deleted_, entity::kDeletedItems}}) {
      const entity::Mailbox mailbox = cache::GetMailboxByType(account_, type);
      if (!mailbox.Id.empty()) SetMailbox(button, mailbox);
    }
    const bool can_keep_sent = qx::SentAutoSaveManager::MayNeedSave(account_);
    for (const char* name : {"combo_sent", "lab_sent_box_detect"}) FindControl(name)->SetVisible(can_keep_sent);
    if (can_keep_sent) SetSentOption(cache::GetAccountConfig(account_)->SentAutoSaveType);
  }

  void OnClick(const std::string& name) override {
    if (name == "combo_draft") ShowFolderMenu(draft_, *deleted_);
    if (name == "combo_deleted") ShowFolderMenu(deleted_, *draft_);
    if (name == "combo_sent") ShowSentMenu();
    if (name == "btn_ok") Save();
    if (name == "btn_ok" || name == "btn_cancel") Close(1);
  }

  // With the names that the server has: the others are those of the roles that are given out here.
  static void SetMailbox(Button* button, const entity::Mailbox& mailbox) {
    button->SetText(mailbox.DisplayName);
    button->SetDataID(mailbox.Id);
  }

  void ShowFolderMenu(Button* button, const Button& other) {
    const entity::Mailboxes choices = GetMailboxChoices(account_, [&](const entity::Mailbox& mailbox) {
      const bool fits = mailbox.Type == entity::kUserFolder || mailbox.Type == entity::kDeletedItems ||
                        mailbox.Type == entity::kDrafts;
      return fits && mailbox.Id != other.GetDataID();
    });
    ShowChoiceMenu(button, BuildMoveToMenu(choices, "MoveToMailbox", true),
                   ToWeakCallback([this, button](const std::string& id, const std::string&) {
                     const entity::Mailbox mailbox = cache::GetMailboxById(account_, id);
                     if (mailbox.Id.empty()) return;
                     SetMailbox(button, mailbox);
                     (button == draft_ ? chosen_draft_ : chosen_deleted_) = id;
                   }));
  }

  void ShowSentMenu() {
    MenuItems items;
    for (int value = 0; value < std::ssize(kSentOptions); ++value) {
      items.push_back({.menu_name = kSentOptions[value].name,
                       .text_id = kSentOptions[value].text_id,
                       .chosen = ToWeakCallback([this, value] { SetSentOption(value); })});
    }
    ShowChoiceMenu(sent_, items);
  }

  void SetSentOption(int value) {
    sent_type_ = value >= 0 && value < static_cast<int>(std::size(kSentOptions)) ? value : 0;
    sent_->SetTextId(kSentOptions[sent_type_].text_id);
    sent_->SetDataID(kSentOptions[sent_type_].name);
  }

  // Another computer may have chosen others since the window opened.
  void Save() {
    if (storage::MailboxUtil::SetDraftAndDeleteMailbox(account_, chosen_draft_, chosen_deleted_)) {
      if (cache::AccountCloudCache* cloud = cache::GetAccountCloudCache(account_)) {
        cloud->MarkChanged(cache::AccountCloudCache::kImapMapping);
      }
      qx::GetServices().cloud->SyncSettings();
    }
    if (sent_->IsVisible()) qx::SentAutoSaveManager::GetInstance()->SetSentAutoSaveType(account_, sent_type_);
  }

  const int64_t account_;
  Button *draft_ = nullptr, *deleted_ = nullptr, *sent_ = nullptr;
  int sent_type_ = 0;
  std::string chosen_draft_, chosen_deleted_;  // "": the folder stays
};

}  // namespace

void ShowMailboxSettingWindow(int64_t account) {
  if (DialogWindow::ActivateOpen(kWindow)) return;
  auto* const window = new MailboxSettingWindow(account);
  if (window->CreateOver(GetMainWindow() ? GetMainWindow()->GetHandle() : 0)) window->ShowAsModal();
}

}  // namespace ui
