/*
 * Carries out what the user does to mails, with one operation pending at a time. SetOperation ends
 * the previous one, has the lists hide the mails and only then lets Execute change the store. From
 * there the way leads either through Flush to Finish and `committed`, or through Undo to TakeBack
 * and `undone`. A move whose folder is not on the server yet goes on in MoveIntoFolder, which
 * counts itself in leaving_ between BeginLeaving and EndLeaving. RunWhenLeft holds back work on a
 * folder until that count is down to zero.
 */
#include "ui/mail_commands/mail_operation.h"

#include <algorithm>
#include <iterator>

#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/free_elsewhere.h"
#include "platform/files/files.h"
#include "protocol/base/folder_refusal.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "ui/folders/mailbox_setting_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"
#include "ui/utils/cache_util.h"

namespace ui {
namespace {

void CountUndo(const char* event) {
  qx::Statistics::IncreaseCount(event);
}

// Gives the id of a string, not its text. A refusal with a known cause comes first; only what
// remains is split into network errors and the rest.
const char* GetMoveErrorText(const shared::Error& error) {
  switch (mail::FolderRefusalOf(error)) {
    case mail::FolderRefusal::kTooMany:
      return "STRID_MOVETO_ERROR_COUNTLIMIT";
    case mail::FolderRefusal::kNameExists:
      return "STRID_MOVETO_ERROR_NAMEEXISTS";
    case mail::FolderRefusal::kInvalidName:
      return "STRID_MOVETO_ERROR_NAMEINVALID";
    default:
      return error.category == shared::Error::kNet ? "STRID_MOVETO_ERROR_SERVER" : "STRID_MOVETO_ERROR_DEFAULT";
  }
}

void ShowMoveToErrorBox(const shared::Error& error) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(GetMoveErrorText(error));
  box->SetButtonTexts("STRID_OK", "", "");
  box->CloseOnAccountRemoved();
  box->Show();
}

void ShowNoTrashBox(const entity::AccountMeta& account) {
  const bool has_setting = entity::TraitsOf(account.type).folder_ids_are_paths;  // else it always has one
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_NO_TRASH"), account.email));
  box->SetButtonTexts(has_setting ? "STRID_MAIL_NO_TRASH_SETTING" : "STRID_OK", "", has_setting ? "STRID_CANCEL" : "");
  box->SetIconType(MsgBox::kIconWarning);
  box->CloseOnAccountEvent(account.id);
  // The answer comes later, so the id is captured by value. has_setting is asked again because the
  // first button is a mere OK where there is no setting to open.
  box->Show([has_setting, id = account.id](int result) {
    if (has_setting && result == MsgBox::kYes) ShowMailboxSettingWindow(id);
  });
}

// Then the store takes nothing, and the mails would be back with the next look at their list.
bool IsDiskFull(int64_t account) {
  // 1 << 20 bytes are 1 MiB: 1048575 free bytes count as full, 1048576 do not.
  constexpr int64_t kLeast = 1 << 20;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // An account may keep its data in a folder of its own, perhaps on another disk, so that one is
  // measured first.
  const std::string folder =
      meta && !meta->data_path.empty() ? meta->data_path : shared::GetPath(shared::paths::DIR_DATA);
  const int64_t free = platform::FreeBytes(folder);
  // A negative number is no amount of space and must not stop the user; 0 is one, and means full.
  return free >= 0 && free < kLeast;
}

void ShowDiskFullBox() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_MAIL_OPERATION_DISK_FULL");
  box->SetButtonTexts("STRID_OK", "", "");
  box->SetIconType(MsgBox::kIconWarning);
  box->Show();
}

constexpr size_t kMany = 1000;  // mails: the store gets their list first

// When the folder cannot be made, lists show the mails again.
void TellFailed(entity::MailMetas mails, const std::string& target) {
  // Only carries the mails to the observers: it is never executed or finished, and is destroyed on
  // return. Its type is kMove, whatever has failed.
  MailOperationMove failed(std::move(mails), target, false);
  MailOperationScheduler::GetInstance()->TellUndone(failed);
}

}  // namespace

TargetFolder FindTargetFolder(int64_t account, const std::string& asked_source, const std::string& asked_target) {
  // Both ids may be outdated, so they are exchanged for the present ones before anything is looked
  // up.
  const std::string source = cache::GetPresentMailboxId(account, asked_source);
  const std::string target = cache::GetPresentMailboxId(account, asked_target);
  const bool is_being_deleted =
      qx::FlowManager::GetInstance()->Get<qx::FolderOperationFlowScheduler>()->IsDeleting(account, target);
  if (is_being_deleted || cache::GetMailboxById(account, target).Id.empty()) return TargetFolder::kGone;
  // The defaults lean towards kThere: an unknown source counts as local, an unknown target as not
  // local. A folder is made only when the source is known not to be local and the target is known
  // to be.
  const bool source_is_here = IsSpecialSyncStateMailbox(account, source).value_or(true);
  const bool target_is_here = IsSpecialSyncStateMailbox(account, target).value_or(false);
  return source_is_here || !target_is_here ? TargetFolder::kThere : TargetFolder::kToBeMade;
}

// Runs either `move` or `failed`, once; neither when the account is gone. With kThere `move` runs
// before this returns, so callers must be ready for both an immediate and a late call.
void MoveIntoFolder(int64_t account, const std::string& source, const std::string& asked_target,
                    std::function<void(const std::string& mailbox)> move, std::function<void()> failed) {
  if (!cache::GetAccountMeta(account)) return;  // removed meanwhile
  const std::string target = cache::GetPresentMailboxId(account, asked_target);
  const TargetFolder state = FindTargetFolder(account, source, target);
  if (state == TargetFolder::kGone) {  // perhaps by another client
    // Counted before this returns, and released only by the posted task. RunWhenLeft flushes first
    // and then looks into leaving_; if the count were already back at zero, it would run its task
    // instead of `dropped`.
    MailOperationScheduler::GetInstance()->BeginLeaving(account);
    ShowMoveToErrorBox(*shared::MakeLogicError(0, "ui::MoveIntoFolder", "There is no such folder."));
    // Whoever is about to delete the folder of these mails hears that they stay.
    shared::PostTaskToMain([account, failed] {
      failed();
      MailOperationScheduler::GetInstance()->EndLeaving(account, false);
    });
    return;
  }
  if (state == TargetFolder::kThere) return move(target);
  const entity::Mailbox folder = cache::GetMailboxById(account, target);
  MailOperationScheduler::GetInstance()->BeginLeaving(account);
  qx::RunFolderOperation(account,
                         {.parent_id = folder.Parent,
                          .mailbox_id = target,
                          .display_name = folder.DisplayName,
                          .local_mailbox_id = target},
                         2, [=](const qx::FolderOperationInfo& made, const shared::ErrorPtr& error) {
                           if (!error) {
                             // The folder made may have another id than the local one, so the new
                             // id is passed on.
                             move(made.mailbox_id);
                           } else {
                             ShowMoveToErrorBox(*error);
                             failed();
                           }
                           // Comes after `move` or `failed`: it may start a waiting removal of the
                           // source folder, and by then the mails must have been dealt with.
                           MailOperationScheduler::GetInstance()->EndLeaving(account, !error);
                         });
}

void FindTrash(int64_t account, std::function<void(const std::string& trash)> run) {
  const auto find = [account] { return cache::GetMailboxByType(account, entity::kDeletedItems).Id; };
  if (const std::string trash = find(); !trash.empty()) return run(trash);
  // What the sync reports is not looked at; only whether a trash folder is there afterwards
  // counts. The account is looked up again too, since it may have been removed while this ran.
  qx::SyncImapFolders(account, 2, [=, run = std::move(run)](auto&&...) {
    const std::string trash = find();
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    if (!trash.empty()) {
      run(trash);
    } else if (meta) {
      ShowNoTrashBox(*meta);
    }
  });
}

MailOperation::MailOperation(entity::MailMetas mails, std::function<void()> done)
    : mails_(std::move(mails)), done_(std::move(done)) {}

MailOperation::~MailOperation() {
  // After a Finish that has moved mails_ out, the size is 0 and there is nothing to hand over.
  if (mails_.size() > kMany) platform::FreeElsewhere(std::move(mails_));
}

bool MailOperation::Holds(const cache::MailId& mail) const {
  // The keys are gathered once, so mails_ must not gain mails after the first question. From then
  // on each lookup takes about the same time, however long the list is.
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

// Does the work itself and says false, so that SetOperation drops the operation without starting
// the timer.
bool MailOperationDelete::NeedsDelay() {
  Execute();
  return false;
}

// Into another folder.

MailOperationMove::MailOperationMove(entity::MailMetas mails, std::string target, bool is_delete,
                                     std::function<void()> done)
    : MailOperation(std::move(mails), std::move(done)), target_(std::move(target)), is_delete_(is_delete) {}

void MailOperationMove::Execute() {
  // Needs at least one mail, which SetOperation has checked. The folder of the first one stands
  // for the source of all.
  const entity::MailMeta& first = *mails_.front();
  const TargetFolder state = FindTargetFolder(first.account_id, first.Mailbox, target_);
  // move_ stays null and the store unchanged. Finish then asks for the folder once more, and
  // either moves the mails or tells the user.
  if (state == TargetFolder::kGone) return;
  // 1000 mails for a folder that is there are moved at once. With 1001, or with a folder still to
  // be made, the store only notes the list, and Finish has to go through MoveIntoFolder.
  has_moved_ = state == TargetFolder::kThere && mails_.size() <= kMany;
  if (has_moved_) {
    move_ = qx::RevocableMove::Begin(mails_, target_);
    return;
  }
  std::vector<int64_t> ids(mails_.size());
  std::ranges::transform(mails_, ids.begin(), &entity::MailMeta::LocalId);
  // The callback returns a copy of the ids, so it can be asked more than once.
  move_ = qx::RevocableMove::Note(
      qx::LongChange(first.account_id, entity::kMoveMail, target_, [ids = std::move(ids)] { return ids; }));
}

void MailOperationMove::TakeBack() {
  if (move_) move_->TakeBack();
}

void MailOperationMove::Finish() {
  // Holds its own copies of move_ and done_, because it may run when a folder has been made, long
  // after Flush has destroyed this operation. The mailbox is ignored; the parameter lets it be
  // called like `move`.
  const auto end = [move = move_, done = done_](const std::string&) {
    move->End();
    if (done) done();
  };
  if (has_moved_) return end(target_);
  // Both callbacks share one list instead of copying it. Each may move the mails out, as only one
  // of the two runs.
  const auto mails = std::make_shared<entity::MailMetas>(std::move(mails_));
  const int64_t account = mails->front()->account_id;
  const std::string source = mails->front()->Mailbox;
  MoveIntoFolder(
      account, source, target_,
      [=, move = move_](const std::string& target) { move ? end(target) : qx::MarkMoved(std::move(*mails), target); },
      [=, move = move_, target = target_] {
        // The store gets the mails back before the lists hear of it, in the same order as in Undo.
        if (move) move->TakeBack();
        TellFailed(std::move(*mails), target);
      });
}

void MailOperationMove::OnUndo() {
  CountUndo(is_delete_ ? "op_delete_undo_clicked_count" : "op_move_to_undo_clicked_count");
}

bool MailOperationMove::NeedsDelay() {
  // One mail that lies elsewhere is enough, and then the whole list goes along. Without a target
  // nothing happens at all: SetOperation drops the operation.
  return !target_.empty() &&
         std::ranges::any_of(mails_, [this](const entity::MailMetaPtr& mail) { return mail->Mailbox != target_; });
}

// Spam, or not.

namespace {

std::string GetSpamTarget(const entity::MailMetas& mails, bool spam) {
  // The check for an empty list protects front(), since this runs in the constructor, before
  // anybody has looked at the count.
  return mails.empty() ? ""
                       : cache::GetMailboxByType(mails.front()->account_id, spam ? entity::kSpam : entity::kInbox).Id;
}

// Wraps `done`, which runs only when the move is final, so a server never hears of a report that
// was taken back. The mails are copied because Finish may empty the operation's own list. The
// server's answer is ignored.
std::function<void()> ReportSpam(const entity::MailMetas& mails, bool spam, std::function<void()> done) {
  if (mails.empty() || !entity::TraitsOf(mails.front()->account_kind).learns_spam) return done;
  return [spam, mails, done = std::move(done)] {
    qx::MailServer::Of(mails.front()->account_kind)->ReportSpam(mails, spam, [](const shared::ErrorPtr&) {});
    if (done) done();
  };
}

}  // namespace

// `mails` is copied into the base, not moved: three arguments read it, and their order of
// evaluation is not fixed.
MailOperationMarkSpam::MailOperationMarkSpam(entity::MailMetas mails, bool spam, std::function<void()> done)
    : MailOperationMove(mails, GetSpamTarget(mails, spam), false, ReportSpam(mails, spam, std::move(done))),
      spam_(spam) {}

void MailOperationMarkSpam::OnUndo() {
  CountUndo(spam_ ? "op_mark_as_spam_undo_clicked_count" : "op_mark_not_spam_undo_clicked_count");
}

// One after the other.

void MailOperationScheduler::SetOperation(std::unique_ptr<MailOperation> operation) {
  constexpr int64_t kUndoMs = 5000;
  Flush();
  if (operation->GetCount() == 0) return;
  if (!MayBegin(operation->GetAccount())) {
    Tell(&Observer::pending, *operation);  // a list may have hidden all its rows already
    operation->mails();                    // which are looked up while it has none
    return Tell(&Observer::undone, *operation);
  }
  // Has to come before NeedsDelay, which carries out this kind of deletion.
  if (operation->GetType() == MailOperation::kDeleteForEver) Tell(&Observer::deleted, *operation);
  if (!operation->NeedsDelay()) return;
  // A folder that is being deleted keeps only those mails that are known to leave it.
  const bool at_once =
      qx::FlowManager::GetInstance()->Get<qx::FolderOperationFlowScheduler>()->IsRunning(operation->GetAccount());
  operation_ = std::move(operation);
  timer_.Start(at_once ? 0 : kUndoMs, [this] { Flush(); });
  MailOperation* const pending = operation_.get();
  Tell(&Observer::pending, *pending);
  // An observer of `pending` may have flushed, undone or replaced the operation, which destroys
  // it; the pointer is then only compared, not used. If it was flushed, Finish has run without
  // Execute and found move_ null.
  if (operation_.get() == pending) pending->Execute();
}

bool MailOperationScheduler::MayBegin(int64_t account) {
  // The pending operation becomes final even if the answer is false.
  Flush();
  if (!IsDiskFull(account)) return true;
  ShowDiskFullBox();
  return false;
}

// An observer may set the next operation.
void MailOperationScheduler::Flush() {
  // Otherwise the timer of an operation that ended early could cut short the next one.
  timer_.Stop();
  // Taken out of operation_ first: an observer of `committed` that sets the next operation finds
  // the place free, and this one lives until the end of the function.
  const std::unique_ptr<MailOperation> operation = std::move(operation_);
  if (!operation) return;
  operation->Finish();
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
  // The wait is for the account, not the folder: a move out of another folder of the same account
  // also holds the task back, and its failure drops it.
  const auto leaving = leaving_.find(mailbox.account_id);
  leaving == leaving_.end() ? run(true) : leaving->second.waiting.push_back(run);
}

void MailOperationScheduler::EndLeaving(int64_t account, bool moved) {
  // Each call needs a BeginLeaving before it. One failure marks the whole round: of two moves the
  // first fails, moves goes from 2 to 1 and nothing runs; the second succeeds, moves reaches 0,
  // and everything waiting is still told false.
  Leaving& leaving = leaving_[account];
  leaving.some_stay |= !moved;
  if (--leaving.moves > 0) return;
  // The entry is removed before the callbacks run, since they may come back here for the same
  // account and must start with a fresh count.
  const Leaving ended = std::move(leaving);
  leaving_.erase(account);
  for (const auto& run : ended.waiting) run(!ended.some_stay);
}

void MailOperationScheduler::LookUpAll() {
  if (operation_) operation_->mails();
}

bool MailOperationScheduler::Undo() {
  timer_.Stop();
  const std::unique_ptr<MailOperation> operation = std::move(operation_);
  if (!operation) return false;
  // The store comes first, so that lists told by `undone` find the mails in their old place.
  operation->TakeBack();
  operation->OnUndo();
  Tell(&Observer::undone, *operation);
  return true;
}

void UndoByKey(platform::WindowId window) {
  if (MailOperationScheduler::GetInstance()->Undo()) return;
  ShowToast(window, ToastWindow::kIconError, "STRID_UNDO_TIPS_TOO_LATE");
}

void MailOperationScheduler::Tell(Callback Observer::*event, MailOperation& operation) {
  // Walks over a copy, because observers may add or remove others, or themselves. One removed on
  // the way is skipped, as its owner may be gone; one added on the way is not told of this event.
  // The order follows the owners' addresses, so nothing may depend on it.
  const std::map<const void*, Observer> observers = observers_;
  for (const auto& [owner, observer] : observers) {
    if (observers_.contains(owner) && observer.*event) (observer.*event)(operation);
  }
}

void MailOperationScheduler::AddObserver(const void* owner, Observer observer) {
  // A second observer for the same owner is ignored and the first stays; to replace it, remove it
  // first.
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
  // Keeps the order of the list. The keys held are looked up in a set, so the time grows with
  // `mails` and not with the number pending.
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
