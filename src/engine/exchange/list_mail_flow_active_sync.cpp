#include "engine/exchange/list_mail_flow_active_sync.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/exchange/active_sync_ping.h"
#include "engine/exchange/exchange_account.h"
#include "engine/exchange/left_mails.h"
#include "engine/exchange/listed_items.h"
#include "engine/exchange/old_copies.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/server_ids/mail_marks.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/uplink/moved_marks.h"
#include "engine/usage/mail_statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr int kBackground = 1;
constexpr int kUpTo100K = 7;  // a page of 25 stays small, and most mails come whole

// What the server says of each mail of an answer; what it leaves out stays.
struct ServerMarks {
  std::optional<bool> read, starred;
  int last_verb = 0;
};
using MarksById = std::map<std::string, ServerMarks>;

MarksById CollectMarks(const as::SyncCollectionResult& answer) {
  using Item = as::ChangeSyncItem;
  MarksById marks;
  for (const as::AddSyncItem& item : answer.added) {
    marks[item.server_id] = {item.read, item.flag_status == as::kFlagged, item.last_verb_executed};
  }
  for (const Item& item : answer.changed) {
    ServerMarks& known = marks[item.server_id];
    if (item.changed & Item::kRead) known.read = item.read;
    if (item.changed & Item::kFlag) known.starred = item.flag_status == as::kFlagged;
    if (item.changed & Item::kLastVerbExecuted) known.last_verb = item.last_verb_executed;
  }
  return marks;
}

// What the user has done to them the server has yet to learn. By mail.
using QueuedChanges = std::multimap<int64_t, entity::SyncInfo>;
std::optional<QueuedChanges> ReadQueuedChanges(storage::AccountStorage* storage) {
  std::vector<entity::SyncInfo> queued;
  if (!storage->sync_provider()->ReadAll(&queued)) return std::nullopt;
  QueuedChanges changes;
  for (const entity::SyncInfo& change : queued) changes.emplace(change.MailId, change);
  return changes;
}

// The server tells each change once, so all that it says counts, but for what the user has changed since. What was
// answered or forwarded here it may not know.
std::shared_ptr<entity::MailMeta> TakeMarks(const entity::MailMeta& stored, const ServerMarks& marks,
                                            const QueuedChanges& queued) {
  auto mail = std::make_shared<entity::MailMeta>(stored);
  mail->Unread = !marks.read.value_or(!stored.Unread);
  mail->Starred = marks.starred.value_or(stored.Starred);
  mail->Forwarded |= marks.last_verb == as::kForwarded;
  mail->Replied |= marks.last_verb > 0 && marks.last_verb != as::kForwarded;
  MailMarks now(*mail);
  for (auto [change, end] = queued.equal_range(mail->LocalId); change != end; ++change) now.Overlay(change->second);
  now.WriteTo(mail.get());
  return mail;
}

// Another device has put the mail where the user has moved it to. What he had marked before goes to its new id.
bool TakeMarksAlong(storage::AccountStorage* storage, const entity::MailMeta& mail, const QueuedChanges& queued) {
  const auto [begin, end] = queued.equal_range(mail.LocalId);
  return std::all_of(begin, end, [&](const auto& entry) {
    entity::SyncInfo change = entry.second;
    if (storage::OppositeOf(change.Type) == 0 || change.Mailbox == mail.Mailbox) return true;
    change.Mailbox = mail.Mailbox;
    change.RemoteId = mail.RemoteId;
    return storage->sync_provider()->UpdatePlace(change);
  });
}

// The user has begun to move some of these mails elsewhere, where they wait for the server: it will not find them.
bool NoteGoneMoves(storage::AccountStorage* storage, const std::string& mailbox, const std::vector<std::string>& gone,
                   const QueuedChanges& queued) {
  const std::set<std::string> ids(gone.begin(), gone.end());
  return std::ranges::all_of(queued, [&](const auto& entry) {
    entity::SyncInfo change = entry.second;
    if (change.Type != entity::kMoveMail || change.Mailbox != mailbox || !ids.contains(change.RemoteId)) return true;
    change.RemoteId = entity::kIdLost;
    return storage->sync_provider()->UpdatePlace(change);
  });
}

// The rows of these mails lie in the targets. The uplink finds out whether the server has them there, or nowhere.
bool NoteLostMoves(int64_t account, const std::set<int64_t>& moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage && storage->ExecuteInTransaction([&] {
    const auto queued = ReadQueuedChanges(storage);
    return queued && std::ranges::all_of(*queued, [&](const auto& entry) {
             entity::SyncInfo change = entry.second;
             if (!moves.contains(change.LocalId) || change.RemoteId != entity::kIdOnItsWay) return true;
             change.RemoteId = entity::kIdLost;
             return storage->sync_provider()->UpdatePlace(change);
           });
  });
}

// The user has moved them into the mailbox, and its server has not told of them there.
std::vector<storage::ServerPlace> ReadUntold(storage::AccountStorage* storage, const std::string& mailbox) {
  std::vector<int64_t> ids;
  entity::MailMetas mails;
  std::vector<storage::ServerPlace> untold;
  storage->property_provider()->FindUntold(&ids);
  storage->mailmeta_provider()->GetMailMetasByIds(ids, &mails);
  for (const entity::MailMetaPtr& mail : mails) {
    const bool is_there = mail->Mailbox == mailbox && storage::IsValidRemoteId(mail->RemoteId);
    if (is_there) untold.push_back({mail->LocalId, mailbox, mail->RemoteId});
  }
  return untold;
}

// Some of the last mails that came, wherever they lie. A server that cannot read mails just now calls all of them
// missing: it is believed only when it finds one of these. QX_DB.
std::vector<storage::ServerPlace> ReadWitnesses(int64_t account, const std::vector<storage::ServerPlace>& untold) {
  constexpr int kLookedAt = 300;
  constexpr size_t kMost = 5;
  std::vector<storage::ServerPlace> places;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  if (!provider) return places;
  const int64_t after = std::max<int64_t>(provider->GetLastMailId() - kLookedAt, 0);
  provider->VisitMails("", after, kLookedAt, [&](const entity::MailMetaPtr& mail) {
    const bool is_untold = std::ranges::count(untold, mail->LocalId, &storage::ServerPlace::mail_id) > 0;
    if (storage::IsValidRemoteId(mail->RemoteId) && !is_untold) {
      places.push_back({mail->LocalId, mail->Mailbox, mail->RemoteId});
    }
    return true;
  });
  if (places.size() > kMost) places.erase(places.begin(), places.end() - kMost);
  return places;
}

std::string MakeUnfinishedKey(const std::string& mailbox) {
  return "UnfinishedFolder " + mailbox;
}

bool SetTold(storage::AccountStorage* storage, const std::vector<storage::ServerPlace>& told) {
  return std::ranges::all_of(told, [&](const storage::ServerPlace& place) {
    return storage->property_provider()->DeleteProperty(place.mail_id, storage::MailPropertyProvider::kUntold);
  });
}

bool GetMails(storage::AccountStorage* storage, const entity::Mailbox& mailbox, const std::vector<std::string>& ids,
              entity::MailMetas* mails) {
  return ids.empty() ||
         storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox.Id, ids, storage::RowScope::kLive, mails);
}

}  // namespace

std::shared_ptr<storage::SyncCache> ListMailFlowActiveSync::GetChanges() const {
  return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id);
}

void ListMailFlowActiveSync::DoList(const ListMailOptions&, int) {
  for (const entity::SyncInfo& change : GetChanges()->FindLost(mailbox().Id)) waiting_.insert(change.LocalId);
  ListPage();
}

CollectionSync::Job ListMailFlowActiveSync::MakeJob(const std::shared_ptr<Page>& page, bool lists_all) const {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox().account_id);
  page->keeps_vanished = config && config->MailBackupType != 0;
  CollectionSync::Job job{.mailbox = mailbox()};
  const entity::AccountKey account{mailbox().account_id, mailbox().account_kind};
  job.read = [page, account, address = user_address(),
              folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account.id)](auto* answer) {
    std::erase_if(answer->added, [](const as::AddSyncItem& item) { return item.status != 1; });
    for (as::AddSyncItem& item : answer->added) {
      page->mails.push_back(ReadSyncItem(&item, account, folder));
      page->mails.back()->meta->Mailbox = answer->collection_id;
      page->mails.back()->meta->UpdateAtMe(address);
    }
  };
  job.store = [page, mailbox = mailbox(), lists_all](auto* storage, auto* answer) {
    return Store(mailbox, lists_all, storage, answer, page.get());
  };
  return job;
}

void ListMailFlowActiveSync::ListPage() {
  const as::ServerPtr server = GetExchangeServer(mailbox().account_id);
  if (!server) return Finish(MakeNoAccountError("qx::ListMailFlowActiveSync"));
  const int filter = as::GetFilterTypeOverride().value_or(server->filter_type);
  lists_all_ = filter == 0;
  const auto page = std::make_shared<Page>();
  page->is_first = !std::exchange(has_asked_, true);
  CollectionSync::Job job = MakeJob(page, lists_all_);
  job.fill = [page, filter, folder = mailbox().Id](storage::AccountStorage* storage, as::SyncCollection* wanted) {
    page->untold = ReadUntold(storage, folder);
    storage->config_provider()->Get(MakeUnfinishedKey(folder), &page->was_unfinished);
    page->starts_over |= wanted->sync_key.empty() || wanted->sync_key == "0";
    page->key = wanted->sync_key;
    wanted->filter_type = filter;
    wanted->mime_truncation = kUpTo100K;
    return true;
  };
  sync_ = std::make_unique<CollectionSync>();
  sync_->Run(std::move(job), weak_.Bind([this, page](const shared::ErrorPtr& error) { DidListPage(error, *page); }));
}

bool ListMailFlowActiveSync::Store(const entity::Mailbox& mailbox, bool lists_all, storage::AccountStorage* storage,
                                   as::SyncCollectionResult* answer, Page* page) {
  page->has_more = answer->more_available;
  page->is_idle =
      answer->sync_key == page->key || (answer->added.empty() && answer->changed.empty() && answer->deleted.empty());
  // A listing was broken off between two pages: the client has ended, the line, or the room on the disk. To the same
  // key some servers tell only of mails that are here, and take the rest for told.
  page->lacks_rest = page->is_first && page->was_unfinished && !page->starts_over && answer->added.empty();
  if (page->lacks_rest) return true;
  const auto queued = ReadQueuedChanges(storage);
  if (!queued) return false;
  if (!page->mails.empty()) page->saved = SaveListedMails(mailbox, 0, page->mails);
  if (page->saved.error) return false;
  for (const auto& mail : page->mails) {
    const bool is_cut = std::ranges::any_of(mail->contents, [](const auto& content) { return !content->OrigBody; });
    if (is_cut && mail->meta->LocalId != 0) page->cut.push_back(mail->meta->LocalId);
  }

  const MarksById marks = CollectMarks(*answer);
  std::vector<std::string> ids;
  for (const auto& [id, mark] : marks) ids.push_back(id);
  entity::MailMetas known, gone;
  if (!GetMails(storage, mailbox, ids, &known) || !GetMails(storage, mailbox, answer->deleted, &gone)) return false;
  for (const entity::MailMetaPtr& mail : known) {
    if (!TakeMarksAlong(storage, *mail, *queued)) return false;
    const auto changed = TakeMarks(*mail, marks.at(mail->RemoteId), *queued);
    const bool is_forwarded = changed->Forwarded && !mail->Forwarded;
    if (is_forwarded) page->forwarded.push_back(mail->LocalId);
    if (is_forwarded || MailMarks(*changed) != MailMarks(*mail)) page->changed.push_back(changed);
  }
  for (const as::ChangeSyncItem& item : answer->changed) {
    const auto is_known = [&](const auto& change) { return change.second.RemoteId == item.server_id; };
    const bool is_here = std::ranges::find(known, item.server_id, &entity::MailMeta::RemoteId) != known.end();
    if (!is_here && std::ranges::none_of(*queued, is_known)) page->unseen.push_back(item.server_id);
  }
  const auto told = std::ranges::partition(page->untold, [&](const storage::ServerPlace& place) {
    return std::ranges::find(known, place.mail_id, &entity::MailMeta::LocalId) == known.end();
  });
  if (!SetTold(storage, {told.begin(), told.end()})) return false;
  page->untold.erase(told.begin(), told.end());
  for (const entity::MailMetaPtr& mail : gone) page->vanished.push_back(mail->LocalId);
  if (!NoteGoneMoves(storage, mailbox.Id, answer->deleted, *queued)) return false;
  // After a new beginning: those that have not got an id again are not there any more.
  std::vector<int64_t> unbound;
  if (!page->has_more && lists_all && !storage->mailmeta_provider()->GetUnboundMails(mailbox.Id, &unbound)) {
    return false;
  }
  page->vanished.insert(page->vanished.end(), unbound.begin(), unbound.end());
  const bool is_unfinished = page->has_more && !answer->added.empty();
  const std::string key = MakeUnfinishedKey(mailbox.Id);
  const bool is_noted =
      is_unfinished == page->was_unfinished ||
      (is_unfinished ? storage->config_provider()->Set(key, true) : storage->config_provider()->Remove(key));
  return is_noted && storage->mailmeta_provider()->GetMailMetasByIds(page->vanished, &page->left) &&
         storage->mailmeta_provider()->UpdateMailStatus(page->changed) &&
         StoreVanishedMails(storage, page->vanished, page->keeps_vanished);
}

void ListMailFlowActiveSync::Publish(const Page& page) {
  const int64_t account = mailbox().account_id;
  cache::TakeRemoteIds(account, page.saved.given);
  CountListedMails(account, page.saved.added);
  PublishMarks(account, page.changed);
  std::vector<entity::MailKey> forwarded;
  for (const int64_t mail : page.forwarded) forwarded.push_back({account, mail});
  UpdateCachedFlags(forwarded, kSetForwarded);
  MovedMarks::Of(account)->DidLeave(page.left);
  if (!page.vanished.empty()) TellVanishedMails(account, page.vanished, page.keeps_vanished);
  if (!page.saved.mails.empty()) TellLists(page.saved.mails);
  MovedMarks::Of(account)->DidCome(page.saved.added);
  listed_.insert(listed_.end(), page.saved.mails.begin(), page.saved.mails.end());
  added_.insert(added_.end(), page.saved.added.begin(), page.saved.added.end());
  if (!page.cut.empty()) GetMailFetchService()->PrefetchContents(account, page.cut, kBackground);
}

void ListMailFlowActiveSync::DidListPage(const shared::ErrorPtr& error, const Page& page) {
  if (error) return Finish(error);
  if (page.lacks_rest) return StartOver();
  Publish(page);
  starts_over_ |= page.starts_over;
  unseen_.insert(page.unseen.begin(), page.unseen.end());
  untold_ = page.untold;
  const int64_t account = mailbox().account_id;
  // In the others something is only noticed when all are listed, or the user looks.
  const bool lists_others = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->IsRunning(account);
  if (!page.left.empty() && !page.starts_over && !lists_others && IsWatched(mailbox())) {
    LeftMails::Of(account)->Look(page.left);
  }
  constexpr int kMostIdlePages = 3;  // some servers say "more" without end
  idle_pages_ = page.is_idle ? idle_pages_ + 1 : 0;
  if (idle_pages_ < kMostIdlePages && page.has_more) return ListPage();
  starts_over_ &= !page.has_more;  // else nobody knows what is missing
  page.has_more || starts_over_ || !LacksIds() ? Finish(nullptr) : StartOver();
}

// What waits all the same was not told: the client has ended while the folder started over, or the server takes an
// answer that was lost for heard.
bool ListMailFlowActiveSync::LacksIds() const {
  return std::ranges::any_of(GetChanges()->FindLost(mailbox().Id),
                             [this](const entity::SyncInfo& change) { return waiting_.contains(change.LocalId); });
}

void ListMailFlowActiveSync::StartOver() {
  unseen_.clear();
  FolderTurns::GetInstance()->Wait(mailbox(), false, weak_.Bind([this](FolderTurns::Turn turn) {
    turn_ = std::move(turn);
    ForgetFolder(mailbox(), weak_.Bind([this](bool forgotten) {
      turn_.reset();
      forgotten ? ListPage() : Finish(nullptr);
    }));
  }));
}

// Whose mail has got no id by now waits for one that the server does not have in this folder.
void ListMailFlowActiveSync::GiveUpLost() {
  const auto queue = GetChanges();
  std::set<int64_t> moves;
  for (const entity::SyncInfo& change : queue->FindLost(mailbox().Id)) {
    if (change.Type == entity::kMoveMail && lists_all_) moves.insert(change.LocalId);
  }
  const auto drop = [this, queue](bool noted) {
    if (noted) queue->DropLost(mailbox().Id);
    FetchUnseen();
  };
  if (moves.empty()) return drop(true);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = mailbox().account_id, moves] { return NoteLostMoves(account, moves); },
      weak_.Bind(drop));
  if (!posted) End(nullptr);
}

// The server takes them for told: the client may have ended before it could store them. One by one, as some servers
// answer nothing at all when one of several has gone.
void ListMailFlowActiveSync::FetchUnseen() {
  if (unseen_.empty()) return FindWitnesses();
  const std::string id = unseen_.extract(unseen_.begin()).value();
  const auto page = std::make_shared<Page>();
  CollectionSync::Job job = MakeJob(page, false);
  job.mode = as::SyncRequestSerializer::kFetch;
  job.names_ids = true;
  job.fill = [id](auto*, as::SyncCollection* wanted) {
    wanted->server_ids = {id};
    return true;
  };
  sync_ = std::make_unique<CollectionSync>();
  sync_->Run(std::move(job), weak_.Bind([this, page](const shared::ErrorPtr& error) {
    if (!error) Publish(*page);  // else it has gone
    FetchUnseen();
  }));
}

void ListMailFlowActiveSync::FindWitnesses() {
  const int64_t account = mailbox().account_id;
  if (untold_.empty() || !MailFinder::CanAsk(account)) return End(nullptr);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account, untold = untold_] { return ReadWitnesses(account, untold); },
      weak_.Bind([this](const std::vector<storage::ServerPlace>& witnesses) { AskForUntold(witnesses); }));
  if (!posted) End(nullptr);
}

void ListMailFlowActiveSync::AskForUntold(const std::vector<storage::ServerPlace>& witnesses) {
  std::vector<storage::ServerPlace> places = untold_;
  places.insert(places.end(), witnesses.begin(), witnesses.end());
  finder_.Run(mailbox().account_id, places, [this](const shared::ErrorPtr& error, const MailFinder::Answer& answer) {
    error || answer.found.empty() ? End(nullptr) : DidAskForUntold(answer);  // the next listing asks again
  });
}

void ListMailFlowActiveSync::DidAskForUntold(const MailFinder::Answer& answer) {
  const int64_t account = mailbox().account_id;
  shared::PostTaskToDb([account, found = answer.found] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    if (storage) SetTold(storage, found);
  });
  std::vector<storage::ServerPlace> missing = answer.missing;
  std::erase_if(missing, [this](const storage::ServerPlace& place) {  // of a witness its own folder tells
    return std::ranges::find(untold_, place.mail_id, &storage::ServerPlace::mail_id) == untold_.end();
  });
  RemoveMissingMails(account, missing, weak_.Bind([this](const shared::ErrorPtr&) { End(nullptr); }));
}

void ListMailFlowActiveSync::End(const shared::ErrorPtr& error) {
  // So many at once come with a new account, from which nothing can have moved yet.
  constexpr size_t kMostInNewFolder = 1000;
  const bool is_first = starts_over_ && added_.size() > kMostInNewFolder;
  if (!error) MovedMarks::Of(mailbox().account_id)->DidList(mailbox().Id, begun_);
  if (!error && !is_first && lists_all_) OldCopies::Of(mailbox().account_id)->Look(added_);
  InvokeCallback(error, listed_, error != nullptr);
  Complete();
}

}  // namespace qx
