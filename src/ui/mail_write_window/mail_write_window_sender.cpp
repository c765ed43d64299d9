/*
 * Offers the addresses a mail can be sent from and applies the one chosen. An address of the same
 * account is just shown, while one of another account waits in next_sender_ until the switch step
 * has read the page, refreshed the header and moved the mail in the model. DidSwitchAccount ends
 * that step whatever the outcome, and after a success adds the files that waited for the new
 * account.
 */
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "ui/base/main_window_base.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// The main address comes first, then the aliases that IsOwnAddress accepts. An entry that is
// listed already is skipped, so an alias equal to the main address does not show twice.
void AddSenders(const entity::AccountInfo& account, std::vector<SenderEntry>* senders) {
  const auto add = [&](const std::string& address) {
    const SenderEntry sender{account.meta.id, address};
    if (std::ranges::find(*senders, sender) == senders->end()) senders->push_back(sender);
  };
  add(account.meta.email);
  if (!account.config.WebMailSettings) return;
  for (const entity::SenderEntry& alias : account.config.WebMailSettings->senders) {
    if (IsOwnAddress(account.meta.id, alias.address.mail)) add(alias.address.mail);
  }
}

}  // namespace

// An answer and a draft stay with the account that has the other mail.
void MailWriteWindow::ShowSenderMenu() {
  std::vector<SenderEntry> senders;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (model_->IsNewMail() || account->meta.id == model_->account().id) AddSenders(*account, &senders);
  }
  const Rect button = FindControl("btnbox_sender")->GetPos(), window = GetPos(true);
  auto* const menu = new SenderListMenu;
  menu->SetSenderCallback(ToWeakCallback([this](const SenderEntry& sender) { ChooseSender(sender); }),
                          ToWeakCallback([this] { EditSenderName(); }));
  menu->ShowMenu({window.left + button.left, window.top + button.bottom + ScaleInt(2)},
                 {model_->account().id, GetSenderAddress()}, senders);
  GetMailWriteConfigs().FirstTimeSelectSenderList = false;
  ShowFirstUseTips();
}

// It is the account's, for all its mails.
void MailWriteWindow::EditSenderName() {
  MainWindowBase* const window = GetMainWindow();
  if (!window) return;
  window->ShowMainWindow();
  window->ShowAccountSettings(model_->account().id);
}

void MailWriteWindow::ChooseSender(const SenderEntry& sender) {
  if (sender.account != model_->account().id) {
    next_sender_ = sender;
    // Huge uploads do not survive the switch, so the user has to confirm before the step is
    // requested.
    return model_->HasHugeUploads() ? ConfirmLosingHugeFiles() : steps_.Request(WriteSteps::kSwitchAccount);
  }
  ShowSenderAddress(sender.address);
  if (edit_ready_) FillTemplateFields();
  SetModified();
}

void MailWriteWindow::OnSenderNameChanged(int64_t account, const std::string& address) {
  const std::string shown = GetSenderAddress();
  // Showing the same address once more brings its new name into view.
  if (account == model_->account().id && platform::EqualsIgnoringCase(address, shown)) ShowSenderAddress(shown);
}

void MailWriteWindow::SwitchAccount() {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(next_sender_.account);
  if (!account || !edit_ready_) return DidSwitchAccount(false);
  // Text and header go into the model first, so that the mail moves as it stands now.
  GetMailContent(false, [this, key = account->key()](bool ok) {
    if (!ok) return DidSwitchAccount(false);
    RefreshMail();
    model_->SwitchAccount(key, ToWeakCallback([this](bool switched) { DidSwitchAccount(switched); }));
  });
}

void MailWriteWindow::DidSwitchAccount(bool switched) {
  // Taken out before the result is looked at, or files meant for a failed switch would turn up
  // after a later one.
  const std::vector<std::string> files = std::exchange(files_for_next_sender_, {});
  if (!switched) {
    ShowTipsBox(GetStringById("STRID_MAIL_WRITE_SWITCH_FAILED"));
    return EndStep();
  }
  ShowSenderAddress(next_sender_.address);
  FollowAccount();
  SetModified();
  EndStep();
  if (files.empty()) return;
  changed_for_files_ = true;
  AddHugeFiles(files);
}

void MailWriteWindow::FollowAccount() {
  if (timed_panel_) timed_panel_->SetAccount(model_->account().id);
  if (view_) FillTemplateFields();  // the signature
}

}  // namespace ui
