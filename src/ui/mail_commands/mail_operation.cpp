#include "ui/mail_commands/mail_operation.h"

#include <algorithm>
#include <iterator>

#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/update_spam_mail_info_flow_rorav.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/cache_util.h"

namespace ui {
namespace {

void CountUndo(const char* event) {
  qx::Statistics::IncreaseCount(event);
}

const char* GetMoveErrorText(const shared::Error& error) {
  const bool server = error.category == shared::Error::kNet;
  if (error.domain != "RORAV Mail Error Domain") {
    if (error.code == 13) return "STRID_MOVETO_ERROR_COUNTLIMIT";
    if (error.code == 15) return "STRID_MOVETO_ERROR_NAMEEXISTS";
    if (error.code == 16) return "STRID_MOVETO_ERROR_NAMEINVALID";
  }
  return server ? "STRID_MOVETO_ERROR_SERVER" : "STRID_MOVETO_ERROR_DEFAULT";
}

void ShowMoveToErrorBox(const shared::Error& error) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(GetMoveErrorText(error));
  box->SetButtonTexts("STRID_OK", "", "");
  box->CloseOnAccountRemoved();
  box->Show();
}

// The operation may be gone by then. When the folder cannot be made, lists show the mails again.
void MoveMailsIntoFolder(entity::MailMetas moved, const std::string& target, const std::function<void()>& done) {
  if (moved.empty()) return;
  const auto mails = std::make_shared<entity::MailMetas>(std::move(moved));
  const entity::MailMeta& first = *mails->front();
  MoveIntoFolder(
      first.account_id, first.Mailbox, target,
      [mails, done](const std::string& mailbox) {
        qx::MarkMoved(std::move(*mails), mailbox);
        if (done) done();
      },
      [mails, target] {
        MailOperationMove failed(*mails, target, false);
        MailOperationScheduler::GetInstance()->TellUndone(failed);
      });
}

}  // namespace

void MoveIntoFolder(int64_t account, const std::string& asked_source, const std::string& asked_target,
                    std::function<void(const std::string& mailbox)> move, std::function<void()> failed) {
  if (!cache::GetAccountMeta(account)) return;  // removed meanwhile
  const std::string source = cache::GetPresentMailboxId(account, asked_source);
  const std::string target = cache::GetPresentMailboxId(account, asked_target);
  const bool is_being_deleted =
      qx::FlowManager::GetInstance()->Get<qx::FolderOperationFlowScheduler>()->IsDeleting(account, target);
  if (is_being_deleted || cache::GetMailboxById(account, target).Id.empty()) {  // perhaps by another client
    MailOperationScheduler::GetInstance()->BeginLeaving(account);
    ShowMoveToErrorBox(*shared::MakeLogicError(0, "ui::MoveIntoFolder", "There is no such folder."));
    // Whoever is about to delete the folder of these mails hears that they stay.
    shared::PostTaskToMain([account, failed] {
      failed();
      MailOperationScheduler::GetInstance()->EndLeaving(account, false);
    });
    return;
  }
  const bool source_is_here = MailboxCacheUtil::IsSpecialSyncStateMailbox(account, source).value_or(true);
  const bool target_is_here = MailboxCacheUtil::IsSpecialSyncStateMailbox(account, target).value_or(false);
  if (source_is_here || !target_is_here) return move(target);
  const entity::Mailbox folder = cache::GetMailboxById(account, target);
  MailOperationScheduler::GetInstance()->BeginLeaving(account);
  qx::RunFolderOperation(account,
                         {.parent_id = folder.Parent,
                          .mailbox_id = target,
                          .display_name = folder.DisplayName,
                          .local_mailbox_id = target},
                         2, [=](const qx::FolderOperationInfo& made, const shared::ErrorPtr& error) {
                           if (!error) {
                             move(made.mailbox_id);
                           } else {
                             ShowMoveToErrorBox(*error);
                             failed();
                           }
                           MailOperationScheduler::GetInstance()->EndLeaving(account, !error);
                         });
}

MailOperation::MailOperation(entity::MailMetas mails, std::function<void()> done)
    : mails_(std::move(mails)), done_(std::move(done)) {}

bool MailOperation::Holds(const cache::MailId& mail) const {
  if (ids_.empty()) {
    ids_.reserve(mails_.size());
    for (const entity::MailMetaPtr& held : mails_) ids_.insert(held->key());
  }
  return ids_.contains(mail);
}

// For good.

void MailOperationDelete::Execute() {
  qx::SyncMail::DeleteMails(mails_);
  if (done_) done_();
}

void MailOperationDelete::OnUndo() {
  CountUndo("op_delete_undo_clicked_count");
}

bool MailOperationDelete::NeedsDelay() {
  Execute();
  return false;
}

// Into another folder.

MailOperationMove::MailOperationMove(entity::MailMetas mails, std::string target, bool is_delete,
                                     std::function<void()> done)
    : MailOperation(std::move(mails), std::move(done)), target_(std::move(target)), is_delete_(is_delete) {}

void MailOperationMove::Execute() {
  MoveMailsIntoFolder(std::move(mails_), target_, done_);
}

void MailOperationMove::OnUndo() {
  CountUndo(is_delete_ ? "op_delete_undo_clicked_count" : "op_move_to_undo_clicked_count");
}

bool MailOperationMove::NeedsDelay() {
  return std::ranges::any_of(mails_, [this](const entity::MailMetaPtr& mail) { return mail->Mailbox != target_; });
}

// Spam, or not.

MailOperationMarkSpam::MailOperationMarkSpam(entity::MailMetas mails, bool spam, std::function<void()> done)
    : MailOperation(std::move(mails), std::move(done)),
      spam_(spam),
      target_(mails_.empty()
                  ? ""
                  : cache::GetMailboxByType(mails_.front()->account_id, spam ? entity::kSpam : entity::kInbox).Id) {}

void MailOperationMarkSpam::Execute() {
  MoveMailsIntoFolder(mails_, target_, [spam = spam_, mails = mails_, done = done_] {
    if (mails.front()->account_kind == entity::kWebmail) {
      qx::FlowManager::GetInstance()->Get<qx::UpdateSpamMailInfoFlowRorav>()->Start(spam, mails.front()->account_id,
                                                                                    mails, {});
    }
    if (done) done();
  });
}

void MailOperationMarkSpam::OnUndo() {
  CountUndo(spam_ ? "op_mark_as_spam_undo_clicked_count" : "op_mark_not_spam_undo_clicked_count");
}

bool MailOperationMarkSpam::NeedsDelay() {
  return !target_.empty();
}

// One after the other.

void MailOperationScheduler::SetOperation(std::unique_ptr<MailOperation> operation) {
  constexpr int64_t kUndoMs = 5000;
  Flush();
  if (operation->GetCount() == 0 || !operation->NeedsDelay()) return;
  // A folder that is being deleted keeps only those mails that are known to leave it.
  const bool at_once =
      qx::FlowManager::GetInstance()->Get<qx::FolderOperationFlowScheduler>()->IsRunning(operation->GetAccount());
  operation_ = std::move(operation);
  timer_.Start(at_once ? 0 : kUndoMs, [this] { Flush(); });
  Tell(&Observer::pending, *operation_);
}

// An observer may set the next operation.
void MailOperationScheduler::Flush() {
  timer_.Stop();
  const std::unique_ptr<MailOperation> operation = std::move(operation_);
  if (!operation) return;
  operation->Execute();
  Tell(&Observer::committed, *operation);
}

void MailOperationScheduler::RunWhenLeft(const entity::Mailbox& mailbox, std::function<void()> task,
                                         std::function<void()> dropped) {
  Flush();
  // While it waits behind a long change, the user may take out more.
  const auto run_or_repeat = [=, this] { operation_ ? RunWhenLeft(mailbox, task, dropped) : task(); };
  const auto run = [=](bool moved) {
    moved ? void(qx::ChangesInParts::GetInstance()->RunBehind(run_or_repeat, mailbox)) : dropped();
  };
  const auto leaving = leaving_.find(mailbox.account_id);
  leaving == leaving_.end() ? run(true) : leaving->second.waiting.push_back(run);
}

void MailOperationScheduler::EndLeaving(int64_t account, bool moved) {
  Leaving& leaving = leaving_[account];
  leaving.some_stay |= !moved;
  if (--leaving.moves > 0) return;
  const Leaving ended = std::move(leaving);
  leaving_.erase(account);
  for (const auto& run : ended.waiting) run(!ended.some_stay);
}

void MailOperationScheduler::LookUpAll() {
  if (operation_) operation_->mails();
}

void MailOperationScheduler::Undo() {
  timer_.Stop();
  const std::unique_ptr<MailOperation> operation = std::move(operation_);
  if (!operation) return;
  operation->OnUndo();
  Tell(&Observer::undone, *operation);
}

void MailOperationScheduler::Tell(Callback Observer::*event, MailOperation& operation) {
  const std::map<const void*, Observer> observers = observers_;
  for (const auto& [owner, observer] : observers) {
    if (observers_.contains(owner) && observer.*event) (observer.*event)(operation);
  }
}

void MailOperationScheduler::AddObserver(const void* owner, Observer observer) {
  observers_.emplace(owner, std::move(observer));
}

void MailOperationScheduler::RemoveObserver(const void* owner) {
  observers_.erase(owner);
}

// What lists leave out.

int MailOperationScheduler::GetPendingCount() const {
  return operation_ ? static_cast<int>(operation_->GetCount()) : 0;
}

entity::MailMetas MailOperationScheduler::FilterPendingMails(const entity::MailMetas& mails) const {
  if (!operation_) return mails;
  entity::MailMetas rest;
  std::ranges::copy_if(mails, std::back_inserter(rest),
                       [&](const auto& mail) { return !operation_->Holds(mail->key()); });
  return rest;
}

cache::SearchResults MailOperationScheduler::FilterPendingMails(const cache::SearchResults& results) const {
  if (!operation_) return results;
  cache::SearchResults rest;
  std::ranges::copy_if(results, std::back_inserter(rest), [&](const auto& result) {
    return !operation_->Holds({result->account_id, result->mail_id});
  });
  return rest;
}

}  // namespace ui
