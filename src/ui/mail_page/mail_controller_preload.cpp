/*
 * Picks the listed mails to fetch before they are opened and names them one at a time.
 * MarkToPreload and CheckInline put the keys of incomplete mails into two queues, lack_summary_
 * and lack_content_, and PreloadAction then registers the controller with the scheduler. The
 * GetNext methods choose a mail through FindToPreload, which looks at the visible rows before the
 * queues. Accounts with the fetches_parts trait use the summary and inline methods, the others
 * GetNextMail. OnPreloadFinished stores what came, or halts the two parts methods after a sign-in
 * error until PreloadAction resumes them.
 */
#include <algorithm>

#include "engine/fetching/mail_list_preload_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_util.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/update_cache.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/server_ids.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

qx::MailListPreloadFlowScheduler* GetScheduler() {
  return qx::FlowManager::GetInstance()->Get<qx::MailListPreloadFlowScheduler>();
}

}  // namespace

// Callers may use *account only after true: it can have been written before a later test fails.
bool MailController::CanPreload(entity::AccountKey* account) const {
  if (blocked_ || model_->GetCount() == 0) return false;
  *account = GetAccount();
  if (GetListKey().mode == MailListKey::kSearch) {
    const cache::SearchMailCondition& search = model_->found()->GetCondition();
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(search.account_id);
    // Found mails qualify only if the search is tied to a known account. A search over that whole
    // account also needs the keeps_ids trait; other ranges skip that test.
    if (search.range == cache::kAllAccounts || !meta ||
        (search.range == cache::kOneAccount && !entity::TraitsOf(meta->type).keeps_ids))
      return false;
    *account = meta->key();
  }
  // The trait names a command line switch. A kind with an empty name is not preloaded at all, a
  // kind with a name is preloaded unless the process has that switch.
  const std::string off = entity::TraitsOf(account->kind).preload_off;
  return !off.empty() && !platform::CommandLine::ForProcess().Has(off);
}

void MailController::PreloadAction(bool suspend) {
  constexpr int kPriority = 1;
  if (suspend) return GetScheduler()->RemoveRequester(this);
  entity::AccountKey account;
  // While one of the three list loads is in use nothing is registered, so preloading has to be
  // asked for again later.
  if (!CanPreload(&account) || new_load_.HasUsed() || more_load_.HasUsed() || top_load_.HasUsed()) return;
  preload_aborted_ = false;
  GetScheduler()->AddRequester(shared_from_this(), kPriority);
}

// Mails without a summary are queued before CanPreload is asked, so they are kept even when
// preloading can't start now. A key may enter lack_content_ twice, here and from CheckExist; that
// does no harm, because each GetNext method tests the mail's present state before naming it.
void MailController::MarkToPreload(const entity::MailMetas& mails) {
  for (const entity::MailMetaPtr& mail : mails) {
    if (mail->Summary) continue;
    lack_summary_.push_back(mail->key());
    lack_content_.push_back(mail->key());  // its pictures come after its text
  }
  entity::AccountKey account;
  if (!CanPreload(&account)) return;
  if (entity::TraitsOf(account.kind).fetches_parts) return PreloadAction(false);
  storage::ContentUtil::CheckExist(account.id, mails, weak_.Bind([this, account](const entity::MailMetas& missing) {
    std::set<int64_t> ids;
    for (const entity::MailMetaPtr& mail : missing) {
      // A found mail carries its own flag, which GetNextMail reads in place of the list cache.
      if (const cache::SearchResultPtr found = model_->GetSearchEntry(mail->key())) found->content_ready = false;
      ids.insert(mail->LocalId);
      lack_content_.push_back(mail->key());
    }
    if (GetListKey().mode == MailListKey::kMailbox) MailListCacheUtil::MarkContentToPreload(account.id, ids);
    PreloadAction(false);
  }));
}

// What is on the screen comes first: the face of each row, then what else it holds. Some gather thousands.
template <class Wanted>
entity::MailKey MailController::FindToPreload(std::deque<cache::MailId>* lacking, Wanted wanted) {
  // For visible rows with mails [a, b] and [c], the first round tests a and c, the second a, b and
  // c. Later mails of a long conversation thus wait for the first mail of each row, and those past
  // the 50th are reached only through the queue.
  constexpr size_t kMostOfRow = 50;
  const std::vector<int> places = view_->GetVisibleItems();
  if (places.empty()) return {};
  for (const size_t most : {size_t{1}, kMostOfRow}) {
    for (const int place : places) {
      const MailInfoPtr row = model_->GetRowAt(place);
      const std::vector<cache::MailId> mails = row ? row->GetMailIds() : std::vector<cache::MailId>();
      for (size_t i = 0; i < std::min(most, mails.size()); ++i) {
        if (wanted(mails[i])) return mails[i];
      }
    }
  }
  // A wanted mail stays at the front and is tested again on the next call. It is popped once it
  // has left the model or is no longer wanted, so the predicate must turn false at some point for
  // the queue to move on.
  for (; !lacking->empty(); lacking->pop_front()) {
    const cache::MailId mail = lacking->front();
    if (model_->Contains(mail) && wanted(mail)) return mail;
  }
  return {};
}

entity::MailKey MailController::GetNextSummaryMail() {
  entity::AccountKey account;
  if (preload_aborted_ || !CanPreload(&account) || !entity::TraitsOf(account.kind).fetches_parts) return {};
  return FindToPreload(&lack_summary_, [this](const cache::MailId& id) {
    const entity::MailMetaPtr mail = model_->GetMeta(id);
    // Without a valid remote id there is nothing to ask the server for, and ids in failed_ids_
    // would otherwise be named again and again.
    return mail && !mail->Summary && storage::IsValidRemoteId(mail->RemoteId) && !failed_ids_.contains(id);
  });
}

entity::MailKey MailController::GetNextInlineMail() {
  entity::AccountKey account;
  if (preload_aborted_ || !CanPreload(&account) || !entity::TraitsOf(account.kind).fetches_parts) return {};
  return FindToPreload(&lack_content_, [](const cache::MailId& id) {
    const cache::MailListEntry entry = MailListCacheUtil::GetMailState(id, true, false);
    return entry.meta && !entry.inline_ready && storage::IsValidRemoteId(entry.meta->RemoteId);
  });
}

entity::MailKey MailController::GetNextMail() {
  entity::AccountKey account;
  if (!CanPreload(&account) || entity::TraitsOf(account.kind).fetches_parts) return {};
  return FindToPreload(&lack_content_, [this](const cache::MailId& id) {
    if (const cache::SearchResultPtr found = model_->GetSearchEntry(id)) {
      // The exchange returns the old flag and sets it at once: false gives true and the mail is
      // named, the next call reads true and passes it by. A found mail is therefore handed out
      // once until MarkToPreload resets the flag.
      return !std::exchange(found->content_ready, true);
    }
    const cache::MailListEntry entry = MailListCacheUtil::GetMailState(id, true, true);
    return entry.meta && !entry.content_ready && storage::IsValidRemoteId(entry.meta->RemoteId);
  });
}

void MailController::OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error,
                                       const entity::MailMetaPtr& meta, bool lacks_pictures) {
  PreloadMailDelegateWrapper::OnPreloadFinished(mail, error, meta, lacks_pictures);
  if (error) {
    LOG(ERROR) << "Preload Failed, MailId=" << mail.mail_id << ", Error=" << error;
    // Only a sign-in error halts the summary and inline methods; after other errors they go on
    // with the next mail.
    preload_aborted_ = mail::IsSignInError(error);
    if (preload_aborted_) LOG(WARNING) << "Preload Abort.";
    return;
  }
  if (meta && meta->Summary) qx::UpdateSummaries(mail.account_id, {{mail.mail_id, *meta->Summary}});
  if (lacks_pictures) MailListCacheUtil::MarkInlineToPreload(mail.account_id, {mail.mail_id});
}

void MailController::CheckInline(const entity::MailMetas& mails) {
  entity::AccountKey account;
  if (mails.empty() || !CanPreload(&account) || !entity::TraitsOf(account.kind).fetches_parts) return;
  std::set<int64_t> ids;
  for (const entity::MailMetaPtr& mail : mails) {
    if (mail->account_id == account.id) ids.insert(mail->LocalId);
  }
  // The database task works on copies of the id and the set and does not touch the controller. The
  // answer comes through weak_, so it is dropped if the controller has gone.
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account.id, ids] {
        std::set<int64_t> lacking = ids;
        // The filter narrows the set in place. When it fails the set may still hold ids that were
        // not checked, so it is emptied and nothing is queued.
        if (!storage::FilterMailsWithMissingInline(account, &lacking)) lacking.clear();
        return lacking;
      },
      weak_.Bind([this, account = account.id](const std::set<int64_t>& lacking) {
        if (lacking.empty()) return;
        MailListCacheUtil::MarkInlineToPreload(account, lacking);
        for (const int64_t mail : lacking) lack_content_.push_back({account, mail});
        PreloadAction(false);
      }));
}

}  // namespace ui
