#include "ui/mail_page/mail_controller.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/pending_mail_set.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_list_cache_util.h"
#include "ui/mail_page/mail_operation.h"

namespace ui {

MailController::MailController(MailList* list, std::shared_ptr<MailModel> model) : Controller(list, std::move(model)) {}

MailController::~MailController() {
  MailOperationScheduler::GetInstance()->RemoveObserver(this);
}

bool MailController::IsCorrespondence() const {
  return model_->found() == cache::GetSearchMailCache2();
}

void MailController::SetTipsContainers(Box* tips, Box* new_tips) {
  tips_ = tips;
  new_tips_ = new_tips;
}

void MailController::OnModelChanged(const cache::MailId&, int index) {
  view_->RefreshRow(index);
}

void MailController::BindCallbacks() {
  account_events_.account_verified = [this](const entity::AccountMeta& account) {
    entity::AccountKey key;
    if (CanPreload(&key) && key.id == account.id) PreloadAction(false);
  };
  mail_events_.topic_id_changed = [this](const entity::MailMetaPtr& mail) {
    const MailInfos selected = view_->GetSelectedRows();
    if (!model_->UpdateConversationOf(mail)) return;
    RestoreSelection(selected);
    view_->Refresh();
  };
  BindSearchCallbacks();
  MailOperationScheduler::GetInstance()->AddObserver(
      this,
      {.pending = [this](MailOperation::Type, const entity::MailMetas& mails, const std::string&) { HideMails(mails); },
       .undone = [this](MailOperation::Type, const entity::MailMetas& mails, const std::string&) { TakeBack(mails); },
       .committed = [this](MailOperation::Type, const entity::MailMetas&,
                           const std::string&) { hidden_selection_.clear(); }});
}

void MailController::HideMails(const entity::MailMetas& mails) {
  std::vector<cache::MailId> ids;
  for (const entity::MailMetaPtr& mail : mails) ids.push_back(mail->key());
  std::ranges::copy_if(ids, std::inserter(hidden_, hidden_.end()),
                       [this](const cache::MailId& mail) { return model_->FindRow(mail) != nullptr; });
  hidden_selection_ = view_->GetSelectedRows();
  const bool selected = std::ranges::any_of(hidden_selection_, [&](const MailInfoPtr& row) {
    return std::ranges::any_of(ids, [&](const cache::MailId& mail) { return row->Contains(mail); });
  });
  if (!selected) hidden_selection_.clear();
  view_->RemoveFromList(ids);
}

void MailController::TakeBack(const entity::MailMetas& mails) {
  GetListKey().mode == MailListKey::kSearch ? RestoreFoundMails(mails) : RestoreMails(mails);
  for (const entity::MailMetaPtr& mail : mails) hidden_.erase(mail->key());
  const MailInfos selected = std::exchange(hidden_selection_, {});
  const bool is_back =
      std::ranges::any_of(selected, [this](const MailInfoPtr& row) { return model_->FindRow(row->id) != nullptr; });
  if (!is_back) return;  // they went for good meanwhile
  RestoreSelection(selected);
  view_->UpdateItemStates();
}

// As they are now, and not those that went for good meanwhile. A conversation that had left the list has lost its mails
// of other folders, too.
void MailController::RestoreMails(const entity::MailMetas& mails) {
  std::vector<cache::MailId> ids;
  for (const entity::MailMetaPtr& mail : mails) ids.push_back(mail->key());
  const entity::MailMetas known = model_->GetMetas(ids);
  entity::MailMetas listed;
  std::ranges::copy_if(known, std::back_inserter(listed),
                       [this](const entity::MailMetaPtr& mail) { return hidden_.contains(mail->key()); });
  MergeMails(listed, false);  // the user may have read them before
  MergeMails(known);
  if (!known.empty() && IsConversationMode()) MergeConversations(known);
}

bool MailController::IsBusy(const cache::MailId& mail) const {
  constexpr int64_t kBeingSent = 1;
  return model_->GetListEntry(mail).send_state == kBeingSent || qx::PendingMailSet::GetInstance()->Contains(mail);
}

// The rows are other objects than before; the mails are the same.
void MailController::RestoreSelection(const MailInfos& selected) {
  MailInfos rows;
  for (const MailInfoPtr& old : selected) {
    const MailInfoPtr row = model_->FindRow(old->id);
    if (row && std::ranges::find(rows, row) == rows.end()) rows.push_back(row);
  }
  const std::vector<cache::MailId> before = view_->GetSelectedMailIds();
  view_->SetSelectedRows(rows);
  if (view_->GetSelectedMailIds() != before) view_->FireSelection(MailList::kBothTold);
}

void MailController::SelectWhenListed(const cache::MailId& mail) {
  awaited_ = mail;
  SelectAwaited();
}

void MailController::SelectAwaited() {
  if (awaited_ == cache::MailId() || blocked_) return;  // the rows are still those of the last list
  const MailInfoPtr row = model_->FindRow(awaited_);
  if (!row) return;
  awaited_ = {};
  view_->SetSelectedRows({row});
  view_->EnsureVisible(model_->IndexOf(row->id), false);
  view_->UpdateItemStates(false);
  view_->FireSelection(MailList::kBothTold);
}

}  // namespace ui
