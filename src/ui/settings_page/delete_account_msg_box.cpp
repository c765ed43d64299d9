/*
 * Fills a modal box with an address, a question and perhaps a tip, and turns the name of the
 * clicked button into one of three answers. The buttons are told apart by name alone, so the
 * variant for a cloud address changes its meaning by renaming them. ShowTexts comes last in both
 * ways of showing, as it opens the box. ActQuery hands the answer over and closes.
 */
#include "ui/settings_page/delete_account_msg_box.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/base/task_runner.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {

void DeleteAccountMsgBox::ShowForAccount(int64_t account, bool cloud, bool remove) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  CloseOnAccountEvent(account);
  FindControl("btn_no_delete_data")->SetFocus();
  // An account that is no longer in the cache is shown with an empty address. Without `cloud`
  // there is no tip, and lab_text stays as it is.
  ShowTexts(meta ? meta->email : "", "STRID_SETTING_REMOVE_ACCOUNT_HAS",
            !cloud   ? nullptr
            : remove ? "STRID_SETTING_REMOVE_CLOUD_ACCOUNT_TIPS"
                     : "STRID_SETTING_DISABLE_ACCOUNT_TIPS");
}

void DeleteAccountMsgBox::ShowForCloudAddress(const std::string& address) {
  FindControl("btn_no_delete_data")->SetFocus();  // the filled one, whatever it says
  const auto& removed = cache::GetCacheManager()->removed_accounts();
  // An account with this address was removed here before, so the question about its data still
  // makes sense and all the buttons stay.
  if (std::ranges::find(removed, address, &entity::AccountMeta::email) != removed.end()) {
    return ShowTexts(address, "STRID_SETTING_REMOVE_ACCOUNT_HAS", "STRID_SETTING_REMOVE_CLOUD_ACCOUNT_TIPS");
  }
  // No mails of it are here: two buttons are enough.
  FindControl("btn_cancel")->SetVisible(false);
  const auto change = [this](const char* name, const char* text_id, const char* new_name) {
    auto* const button = FindControl<Button>(name);
    button->SetTextId(text_id);
    button->SetName(new_name);
  };
  // OnClick goes by the new names: the first button now answers kKeepData, as there is nothing
  // here to delete, and the second kCancel. The box's own btn_cancel has to be hidden before this,
  // while the name still belongs to it alone.
  change("btn_delete_data", "STRID_SETTING_REMOVE_THE_ACCOUNT", "btn_remove_account");
  change("btn_no_delete_data", "STRID_SETTING_NO_REMOVE_ACCOUNT", "btn_cancel");
  ShowTexts(address, "STRID_SETTING_REMOVE_ACCOUNT_CLOUD", "STRID_SETTING_REMOVE_ACCOUNT_CLOUD_TPS");
}

void DeleteAccountMsgBox::ShowTexts(const std::string& address, const char* question_id, const char* tip_id) {
  FindControl<Label>("lab_title")->SetText(address);
  FindControl<RichEdit>("rch_has")->SetText(GetStringById(question_id));
  if (tip_id) FindControl<Label>("lab_text")->SetTextId(tip_id);
  ShowAsModal();
}

void DeleteAccountMsgBox::OnClick(const std::string& name) {
  constexpr std::pair<const char*, Answer> kAnswers[] = {{"btn_no_delete_data", kKeepData},
                                                         {"btn_delete_data", kDeleteData},
                                                         {"btn_remove_account", kKeepData},
                                                         {"btn_cancel", kCancel},
                                                         {"btn_close", kCancel}};
  for (const auto& [button, answer] : kAnswers) {
    if (name == button) return ActQuery(answer);
  }
}

void DeleteAccountMsgBox::ActQuery(int answer) {
  // Taking the callback out leaves it empty, so a second click before the box is gone gives no
  // second answer. It runs as a task, after this method has returned.
  if (auto callback = std::exchange(result_callback_, nullptr)) {
    platform::TaskRunner::Current()->Post([callback = std::move(callback), answer] { callback(answer); });
  }
  Close(1);
}

}  // namespace ui
