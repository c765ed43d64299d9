#include "engine/imap/list_mail_flow_imap.h"

#include "engine/conversations/list_session_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/uplink/moved_marks.h"
#include "engine/usage/mail_statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/settings/sys_setting.h"
#include "shared/thread_manager.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowIMAP";
constexpr uint64_t kPage = 50, kWholeMessagesAtOnce = 10;

bool KeepsBackup(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  return config && config->MailBackupType != 0;
}

}  // namespace

ListMailFlowIMAP::ListMailFlowIMAP(const entity::Mailbox& mailbox, int priority)
    : ListMailFlow(mailbox), operations_(priority) {
  constexpr int kBackgroundPriority = 1;
  if (KeepsBackup(mailbox.account_id)) {
    extent_ = IMAPListedMailReader::kWhole;
  } else if (priority <= kBackgroundPriority) {
    // All at once is much faster: each commit waits for the disk. Only in the inbox somebody may wait for the first
    // row.
    extent_ = mailbox.Type == entity::kInbox ? IMAPListedMailReader::kLittleTexts : IMAPListedMailReader::kTexts;
  }
}

void ListMailFlowIMAP::SetGetter(std::shared_ptr<IMAPUnloadRemoteIDGetterForPreload> getter) {
  getter_ = std::move(getter);
  if (extent_ != IMAPListedMailReader::kWhole) extent_ = IMAPListedMailReader::kTexts;
}

void ListMailFlowIMAP::SetUids(uint32_t uid_validity, const shared::IndexSet& uids) {
  chosen_ = UnloadedPage{.uid_validity = uid_validity, .uids = uids};
}

void ListMailFlowIMAP::DoList(const ListMailOptions& options, int) {
  if (!mailbox().Selectable || !IsListableRemoteMailbox(mailbox())) return Finish();  // only here, or without mails
  if (chosen_) return DidGetPage(nullptr, *chosen_);
  if (!getter_) {
    getter_ =
        std::make_shared<IMAPUnloadRemoteIDGetterForUI>(mailbox(), list_new(), options.uid_cursor, kPage, &operations_);
  }
  getter_->Next(
      weak_.Bind([this](const shared::ErrorPtr& error, const UnloadedPage& page) { DidGetPage(error, page); }));
}

void ListMailFlowIMAP::DidGetPage(const shared::ErrorPtr& error, const UnloadedPage& page) {
  if (error) return FinishWithError(error);
  if (!page.records.IsEmpty()) cursor_ = static_cast<int64_t>(page.records.AllRanges().front().location);
  if (list_new() && page.records.Count() == kPage && page.uids.ContainsIndex(cursor_)) {  // new down to its end
    FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->TellBacklog(mailbox().account_id);
  }
  uid_validity_ = page.uid_validity;
  uids_ = page.uids;
  listed_ = page.local_mails;
  if (extent_ == IMAPListedMailReader::kWhole && !listed_.empty()) TellLists(listed_);
  FetchMails();
}

void ListMailFlowIMAP::FetchMails() {
  if (uids_.IsEmpty() || error_) return Finish();
  const shared::IndexSet next =
      extent_ == IMAPListedMailReader::kWhole ? uids_.GetHighest(kWholeMessagesAtOnce) : uids_;
  uids_.RemoveIndexSet(next);
  departures_ = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id)->WatchDepartures();
  reader_ = std::make_unique<IMAPListedMailReader>(mailbox(), uid_validity_, user_address(), &operations_);
  reader_->Read(next, extent_,
                weak_.Bind([this](const shared::ErrorPtr& error, const Mails& mails) { DidFetchMails(error, mails); }));
}

void ListMailFlowIMAP::DidFetchMails(const shared::ErrorPtr& error, const Mails& mails) {
  error_ = error;
  if (mails.empty()) return FetchMails();
  tnef_analyser_ = std::make_unique<TNEFMailAnalyserForImap>(mailbox(), uid_validity_, mails, &operations_);
  tnef_analyser_->Start([this, mails] { SaveMails(mails); });
}

void ListMailFlowIMAP::SaveMails(Mails mails) {
  // The stored queue knows nothing of these any more, or will not when this save has its turn: they would be stored as
  // new.
  std::set<std::string> listed;
  for (const auto& mail : mails) listed.insert(mail->meta->RemoteId);
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id);
  std::set<std::string> left = queue->FindLeaving(mailbox().Id, listed);
  for (const entity::SyncInfo& change : *departures_) {
    if (change.Mailbox == mailbox().Id) left.insert(change.RemoteId);
  }
  std::erase_if(mails, [&](const auto& mail) { return left.contains(mail->meta->RemoteId); });
  // The list shows new mails with the others of their conversations, which are at hand here. What is stored by and by
  // would be out of date when all is told.
  const bool with_conversations = list_new() && extent_ <= IMAPListedMailReader::kLittleTexts && listed_.empty() &&
                                  config::GetSysSetting().ApplySession;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [mailbox = mailbox(), validity = uid_validity_, mails, with_conversations] {
        Saved saved{SaveListedMails(mailbox, validity, mails)};
        if (with_conversations) {
          saved.conversations = ListSessionService::ReadMembers(mailbox.account_id, saved.mails, {});
        }
        return saved;
      },
      [this, mailbox = mailbox(), flow = weak_.token()](const Saved& saved) {
        cache::TakeRemoteIds(mailbox.account_id, saved.given);
        if (!flow.expired()) return DidSaveMails(saved);
        // It was given up meanwhile, but the mails are here.
        if (cache::GetAccountMeta(mailbox.account_id)) TellListed(mailbox, saved.mails, {});
      });
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

void ListMailFlowIMAP::DidSaveMails(const Saved& saved) {
  if (!error_) error_ = saved.error;
  // A listing of new mails takes a stored mail for the sign that all below it are known, which these are not.
  if (chosen_ && !saved.added.empty()) {
    FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->TellBacklog(mailbox().account_id);
  }
  CountListedMails(mailbox().account_id, saved.added);
  listed_.insert(listed_.end(), saved.mails.begin(), saved.mails.end());
  conversations_ = saved.conversations;
  // Whole messages take long, so they are shown as they come.
  if (extent_ == IMAPListedMailReader::kWhole && !saved.mails.empty()) TellLists(saved.mails);
  FetchMails();  // which tells the others
  MovedMarks::Of(mailbox().account_id)->DidCome(saved.added);
}

ListingFacts ListMailFlowIMAP::GetFacts() const {
  return {.picked = chosen_.has_value(),
          .told = extent_ == IMAPListedMailReader::kWhole,
          .conversations = conversations_ ? &*conversations_ : nullptr};
}

void ListMailFlowIMAP::Finish() {
  InvokeCallback(error_, listed_, error_ || cursor_ != 0);
  Complete();
}

void ListByUids(const entity::Mailbox& mailbox, uint32_t uid_validity, const shared::IndexSet& uids, int priority,
                ListMailCallback callback) {
  const auto flow = std::make_shared<ListMailFlowIMAP>(mailbox, priority);
  flow->SetUids(uid_validity, uids);
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListChosen(mailbox, flow, std::move(callback));
}

}  // namespace qx
