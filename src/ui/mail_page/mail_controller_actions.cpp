/*
 * Carries out what the user does to rows and to the whole list: marking, starring, emptying a
 * folder, deleting, opening and the menus. Records of listed mails come from the model; those that
 * are not listed are read in tasks on QX_DB, whose results go on in a callback. A command for
 * several rows passes through RunOnSelection, which tries to handle the list or its rows as a
 * whole and only then gathers records with CollectSelection. That gathering runs in parts, with
 * its progress in collection_, so one that is unfinished has to be completed before the next
 * begins.
 */
#include <algorithm>

#include "engine/folders/empty_mailbox_flow.h"
#include "engine/rules/aggregation_rules.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/window/screen.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

// QX_DB. The starred mails of other folders than these.
entity::MailMetas ReadUnreadStarred(int64_t account, const std::set<std::string>& hidden) {
  entity::MailMetas mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  constexpr int kAll = std::numeric_limits<int>::max();
  if (provider) provider->GetStarredMails(hidden, 0, kAll, qx::kUnreadMails, &mails);
  return mails;
}

// QX_DB. By account.
entity::MailMetas ReadMails(const std::map<int64_t, std::vector<int64_t>>& ids) {
  entity::MailMetas mails;
  // An account without a provider is passed over, so the result can hold fewer mails than were
  // asked for.
  for (const auto& [account, of_account] : ids) {
    entity::MailMetas read;
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
    if (provider) provider->GetMailMetasByIds(of_account, &read);
    mails.insert(mails.end(), read.begin(), read.end());
  }
  return mails;
}

}  // namespace

void MailController::MarkAllRead() {
  const MailListKey& key = GetListKey();
  if (key.mode == MailListKey::kMailbox) return MarkAllRead(key.mailbox);
  std::map<int64_t, std::vector<int64_t>> unread;
  // A mail id counts only together with its account, hence the grouping: found mails (1, 10), (2,
  // 10) and (1, 11) become 1: [10, 11] and 2: [10].
  for (const qx::SearchMailId& mail : found_mails_.GetUnreadFound()) unread[mail.account_id].push_back(mail.mail_id);
  // The search gives ids while MarkRead takes records, so these are read first. The task holds its
  // own copy of the ids, as this method returns before it ends.
  shared::PostTaskForResult(
      shared::QX_DB, [unread] { return ReadMails(unread); },
      [](const entity::MailMetas& mails) { qx::SyncMail::MarkRead(mails); });
}

void MailController::MarkAllRead(const entity::Mailbox& mailbox) {
  constexpr int kPriority = 2;
  if (mailbox.Id.empty() || mailbox.Type == entity::kDrafts || mailbox.Type == entity::kOutbox) return;
  const auto mark = [mailbox] {
    // A real folder is marked as a whole by its id. The starred mails lie in several folders, so
    // the unread ones are read and marked as single mails, without those in the excluded folders.
    if (mailbox.Type != entity::kStarred) return qx::SyncUplinkService().MarkAllRead(mailbox, kPriority);
    const std::set<std::string> hidden = qx::MailboxUtil::GetStarExcludedMailboxIds(mailbox.account_id);
    shared::PostTaskForResult(
        shared::QX_DB, [account = mailbox.account_id, hidden] { return ReadUnreadStarred(account, hidden); },
        [](const entity::MailMetas& mails) { qx::SyncMail::MarkRead(mails); });
  };
  // Else those that are still being marked as unread would end so.
  qx::ChangesInParts::GetInstance()->RunBehind(mark, mailbox);
}

void MailController::EmptyMailbox() {
  if (GetListKey().mode == MailListKey::kMailbox) EmptyMailbox(GetListKey().mailbox);
}

void MailController::EmptyMailbox(const entity::Mailbox& mailbox) {
  constexpr int kPriority = 2;
  if (mailbox.Type != entity::kDeletedItems && mailbox.Type != entity::kSpam) return;
  // What the user has just taken out of it is not emptied along.
  if (!MailOperationScheduler::GetInstance()->MayBegin(mailbox.account_id)) return;
  // A copy and not a reference: the callback below compares it with the list that shows by then.
  const MailListKey key = GetListKey();
  const bool shown =
      key.mode == MailListKey::kMailbox && key.mailbox.account_id == mailbox.account_id && key.mailbox.Id == mailbox.Id;
  // The rows go at once, before the emptying itself begins. The load state is reset first, or a
  // page still on its way could fill the cleared list again.
  if (shown && model_->GetCount() > 0) {
    ResetLoadState();
    model_->Clear();
    ClearView();
    UpdateListTips();
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnUnreadCountChanged, mailbox, 0);
  }
  MailOperationScheduler::GetInstance()->RunWhenLeft(
      mailbox, [=] { std::make_shared<qx::EmptyMailBoxFlow>(mailbox, kPriority)->Start({}); },
      weak_.Bind([this, key, mailbox] {
        qx::MailboxUtil::GetMailboxUnreads(mailbox);
        // The user may have changed to another list meanwhile; that one is not asked for more
        // mails on account of this folder.
        if (key == GetListKey()) LoadingMore(false);
      }));
}

entity::MailMetas MailController::GetFreeMails(const std::vector<cache::MailId>& mails) const {
  std::vector<cache::MailId> free;
  // Busy mails are left out without a word and the others go on, so the result may be empty and
  // callers have to check for that.
  std::ranges::copy_if(mails, std::back_inserter(free), [this](const cache::MailId& mail) { return !IsBusy(mail); });
  return model_->GetMetas(free);
}

void MailController::MarkRead(const std::vector<cache::MailId>& mails) {
  entity::MailMetas unread = GetFreeMails(mails);
  std::erase_if(unread, [](const entity::MailMetaPtr& mail) { return !mail->Unread; });
  if (!unread.empty()) qx::SyncMail::MarkRead(unread);
}

void MailController::SetStarred(const std::vector<cache::MailId>& mails, bool starred) {
  entity::MailMetas changed = GetFreeMails(mails);
  // Only mails whose state really changes are sent on: with starred true, of one starred and one
  // unstarred mail just the second remains.
  std::erase_if(changed, [starred](const entity::MailMetaPtr& mail) { return mail->Starred == starred; });
  if (changed.empty()) return;
  starred ? qx::SyncMail::MarkFlagged(changed) : qx::SyncMail::MarkUnflagged(changed);
}

void MailController::DeleteMails(const entity::MailMetas& mails) {
  if (mails.empty()) return;
  MailMenuHandler::DeleteMails(view_->GetWindow()->GetHandle(), MailMenuHandler::kMailListMenu, mails);
}

void MailController::OpenMails(const OpenRequest& request) {
  // Here one busy mail stops the whole request, unlike marking, which just leaves it out.
  const bool busy = std::ranges::any_of(request.mails, [this](const cache::MailId& mail) { return IsBusy(mail); });
  if (!request.mails.empty() && !busy && open_mails_) open_mails_(request);
}

void MailController::ShowListMenu() {
  constexpr auto kFrom = MailMenuHandler::kMailListMenu;
  const MailInfos& rows = view_->GetSelectedRows();
  if (rows.empty() || IsSelectionBusy()) return;
  const WindowId owner = view_->GetWindow()->GetHandle();
  const MailListKey& key = GetListKey();
  const bool in_mailbox = key.mode == MailListKey::kMailbox;
  if (rows.size() > 1) {
    // The command comes when the user picks it, and the controller may be gone by then, hence the
    // weak binding. RunOnSelection then looks at the selection of that moment, not at the rows
    // seen here.
    const auto run =
        weak_.Bind([this, owner](const MailMenuHandler::Command& command) { RunOnSelection(owner, kFrom, command); });
    // The facts may arrive later, so the cursor position and the mailbox are captured now; the
    // menu opens where the user clicked even if the mouse has moved on.
    return menu_facts_.Read(model_, rows, GetWholeSelection(),
                            [=, mailbox = key.mailbox, at = platform::GetCursorPosition()](const MailFacts& facts) {
                              MailMenuHandler::ShowMultiMenu(at, facts, !in_mailbox, mailbox, run);
                            });
  }
  const MailInfo& row = *rows.front();
  const MailMenuHandler::RowMails mails(*model_, row);
  if (mails.all.empty()) return;
  if (row.type == kPromotionCollection) return MailMenuHandler::ShowPromotionMenu(owner, mails, key.mailbox);
  if (row.type == kRuleCollection) {
    // The key of the row leads to its rule. A rule that is neither by sender nor by subject gets
    // the menu of a conversation.
    const qx::MailManageRule rule = qx::GetMailManageRule(key.mailbox.account_id, row.key);
    const auto kind = rule.Type == qx::MailManageRule::kSender    ? MailMenuHandler::kContactRule
                      : rule.Type == qx::MailManageRule::kSubject ? MailMenuHandler::kSubjectRule
                                                                  : MailMenuHandler::kConversation;
    return MailMenuHandler::ShowCollectionMenu(owner, mails, key.mailbox, kFrom, kind, row.key);
  }
  if (row.IsCollection()) {
    return MailMenuHandler::ShowCollectionMenu(owner, mails, key.mailbox, kFrom, MailMenuHandler::kConversation, "");
  }
  MailMenuHandler::ShowMailListMenu(owner, platform::GetCursorPosition(), mails.all.front(), !IsCorrespondence(), kFrom,
                                    in_mailbox);
}

void MailController::RunOnSelection(platform::WindowId owner, MailMenuHandler::StatFrom from,
                                    const MailMenuHandler::Command& command) {
  // While a range is still being listed the selection is incomplete, so the command waits and
  // starts over from the top. There is room for one: a later command replaces the one that waits.
  if (range_load_.HasUsed()) {
    when_range_listed_ = [=, this] { RunOnSelection(owner, from, command); };
    return;
  }
  // Both return false when the selection is not the whole list or cannot go there as a whole; the
  // command then takes the slower ways below.
  if (command.kind == MailMenuHandler::kMoveTo && MoveAllRows(command.value)) return;
  if (command.kind == MailMenuHandler::kDelete && DeleteAllRows()) return;
  // False only when the rest is selected but there is no whole list, which is the case with found
  // mails. MarkRows would then miss the mails without a row, so they are collected instead.
  const bool has_all_rows = GetWholeSelection() || !SelectsRest();
  if (has_all_rows && MailMenuHandler::MarkRows(view_->GetSelectedRows(), from, command.kind, GetWholeSelection())) {
    return;
  }
  CollectSelection(MailMenuHandler::GetMeantPart(command.kind),
                   [=, shown = GetListKey().mailbox](const MailMenuHandler::SelectionItems& items) {
                     MailMenuHandler::OnMenuMultiCallback(owner, items, shown, from, command);
                   });
}

// One selection on its way to becoming records. Each row adds exactly one item, so the size of
// items is also the index of the next row to read; mails without a row are added after the last
// one.
struct MailController::Collection {
  RowPart part = RowPart::kAll;
  MailInfos rows;
  std::map<int64_t, std::vector<int64_t>> unlisted;  // mails by account
  FoundMails::AcceptCallback accepts;                // of these
  CollectCallback callback;
  MailMenuHandler::SelectionItems items;
};

// The records of what is selected, also of what is not listed yet.
void MailController::CollectSelection(RowPart part, CollectCallback callback) {
  // A whole list is read from the store in one go and handed over as a single item, whatever rows
  // show it.
  if (const std::shared_ptr<const WholeList> whole = GetWholeSelection()) {
    const auto read = [whole, part, callback] {
      shared::PostTaskForResult(
          shared::QX_DB, [whole, part] { return whole->GetMails(part); },
          [callback](const entity::MailMetas& mails) {
            callback({{kMailRow, mails}});
          });
    };
    qx::ChangesInParts::GetInstance()->RunBehind(read, whole->mailbox());  // as its own reading
    return;
  }
  // There is only one collection_, so an earlier one is completed first; overwriting it would lose
  // its callback.
  FinishCollecting();
  collection_ =
      std::make_shared<Collection>(Collection{.part = part, .rows = view_->GetSelectedRows(), .callback = callback});
  // Only found mails get here with their rest selected, since a whole list has returned above.
  if (SelectsRest()) {
    for (const qx::SearchMailId& mail : found_mails_.GetUnlisted()) {
      collection_->unlisted[mail.account_id].push_back(mail.mail_id);
    }
    collection_->accepts = found_mails_.accepts();
  }
  CollectPart();
}

void MailController::CollectPart(size_t most) {
  // Keeps the collection alive after collection_ is reset below, until the last callback has run.
  const std::shared_ptr<Collection> current = collection_;
  // With 2500 rows and the default of 1000 the parts end at 1000, 2000 and 2500. Taking the
  // minimum before adding also keeps the largest size_t, which FinishCollecting passes, from
  // overflowing.
  const size_t end = current->items.size() + std::min(most, current->rows.size() - current->items.size());
  while (current->items.size() < end) {
    const MailInfo& row = *current->rows[current->items.size()];
    // Pushed even if the model has no records for the row; skipping it would read the same row
    // forever.
    current->items.push_back({row.type, model_->GetMetas(row.GetMailIds(current->part))});
  }
  if (end < current->rows.size()) {
    // Other tasks of the main thread get their turn between two parts.
    shared::PostTaskToMain(collecting_.ToWeakCallback([this] { CollectPart(); }));
    return;
  }
  // When FinishCollecting has done the rest at once, a part may still be posted; it would find
  // collection_ null. Both are cleared before the callback, which may thus start a new collection.
  collecting_.Cancel();
  collection_.reset();
  if (current->unlisted.empty()) return current->callback(current->items);
  shared::PostTaskForResult(
      shared::QX_DB, [unlisted = current->unlisted] { return ReadMails(unlisted); },
      [current](const entity::MailMetas& mails) {
        for (const entity::MailMetaPtr& mail : mails) {
          // Unlisted mails have no row to belong to, so each becomes an item of its own. Without a
          // filter all of them are taken.
          if (!current->accepts || current->accepts(*mail)) current->items.push_back({kMailRow, {mail}});
        }
        current->callback(current->items);
      });
}

// Before the caches forget the records.
void MailController::FinishCollecting() {
  // Takes all remaining rows in this call. Mails without a row are still read on QX_DB, so the
  // callback may come later even so.
  if (collection_) CollectPart(std::numeric_limits<size_t>::max());
}

void MailController::QueryFailMails(const entity::MailMetas& mails) {
  std::map<int64_t, std::vector<int64_t>> by_account;
  for (const entity::MailMetaPtr& mail : mails) {
    // Only mails in an outbox are asked for their state; if there are none, the database is not
    // touched.
    if (cache::GetMailboxById(mail->account_id, mail->Mailbox).Type != entity::kOutbox) continue;
    by_account[mail->account_id].push_back(mail->LocalId);
  }
  if (by_account.empty()) return;
  shared::PostTaskForResult(
      shared::QX_DB,
      [by_account] {
        std::map<entity::MailKey, int64_t> states;
        for (const auto& [account, ids] : by_account) {
          std::map<int64_t, int64_t> found;
          storage::MailPropertyProvider* const provider = storage::GetMailPropertyProvider(account);
          if (provider) provider->GetProperties(ids, &found);
          for (const auto& [mail, state] : found) {
            // A state of zero is left out: for account 1, found states 7: 0 and 8: 3 give only (1,
            // 8): 3. The notification is sent even if nothing remains.
            if (state) states[{account, mail}] = state;
          }
        }
        return states;
      },
      [](const std::map<entity::MailKey, int64_t>& states) { qx::NotifySendStatus(states); });
}

}  // namespace ui
