#include "engine/exchange/list_mail_flow_active_sync.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/exchange/active_sync_ping.h"
#include "engine/exchange/exchange_account.h"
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
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr int kBackground = 1;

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

// Another device has put the mail where the user has moved it to. What he had marked before goes to its new id, as a
// change of its own: the server may be asked for the old one just now, which ends that.
bool TakeMarksAlong(storage::AccountStorage* storage, const entity::MailMeta& mail, const QueuedChanges& queued) {
  const auto [begin, end] = queued.equal_range(mail.LocalId);
  return std::all_of(begin, end, [&](const auto& entry) {
    entity::SyncInfo change = entry.second;
    if (storage::OppositeOf(change.Type) == 0 || change.Mailbox == mail.Mailbox) return true;
    change.Mailbox = mail.Mailbox;
    change.RemoteId = mail.RemoteId;
    return storage->sync_provider()->RemoveSyncInfos({entry.second.LocalId}) &&
           storage->sync_provider()->Insert(&change);
  });
}

// The user has begun to move some of these mails elsewhere, where they wait for the server: it will not find them.
bool NoteGoneMoves(storage::AccountStorage* storage, const std::string& mailbox, const std::vector<std::string>& gone) {
  const std::set<std::string> ids(gone.begin(), gone.end());
  const auto queued = ReadQueuedChanges(storage);
  return queued && std::ranges::all_of(*queued, [&](const auto& entry) {
           entity::SyncInfo change = entry.second;
           if (change.Type != entity::kMoveMail || change.Mailbox != mailbox || !ids.contains(change.RemoteId))
             return true;
           change.RemoteId = entity::kIdLost;
           return storage->sync_provider()->UpdatePlace(change);
         });
}

// Of the mails that have gone from the mailbox, those that a move of the user is still to bring there stay: what has
// gone was a copy, or the move finds out.
bool KeepArriving(storage::AccountStorage* storage, const std::string& mailbox, const QueuedChanges& queued,
                  std::vector<int64_t>* gone) {
  bool is_stored = true;
  std::erase_if(*gone, [&](int64_t mail) {
    const auto [begin, end] = queued.equal_range(mail);
    const bool arrives = std::any_of(begin, end, [&](const auto& entry) {
      return entry.second.Type == entity::kMoveMail && entry.second.MailboxDest == mailbox;
    });
    if (arrives) is_stored &= storage->mailmeta_provider()->SetRemoteId(mail, entity::kIdOnItsWay);
    return arrives;
  });
  return is_stored;
}

// Changes that wait for the id of a mail there, which no earlier move will bring.
std::vector<entity::SyncInfo> FindWaiting(const QueuedChanges& queued, const std::string& mailbox) {
  std::vector<entity::SyncInfo> waiting;
  std::set<int64_t> arriving;  // mails
  for (const auto& [mail, change] : queued) {
    if (change.Type == entity::kMoveMail && change.MailboxDest == mailbox) arriving.insert(mail);
    const bool waits = change.Mailbox == mailbox && change.RemoteId == entity::kIdOnItsWay;
    if (waits && change.Type != entity::kSaveDraft && !arriving.contains(mail)) waiting.push_back(change);
  }
  return waiting;
}

// The server does not have their mails in this folder. The rows of those that the user has moved lie in the targets:
// the uplink finds out whether the server has them there, or nowhere.
bool GiveUp(storage::AccountStorage* storage, std::vector<entity::SyncInfo> waiting, bool lists_all) {
  return std::ranges::all_of(waiting, [&](entity::SyncInfo& change) {
    if (change.Type != entity::kMoveMail || !lists_all) {
      return storage->sync_provider()->RemoveSyncInfos({change.LocalId});
    }
    change.RemoteId = entity::kIdLost;
    return storage->sync_provider()->UpdatePlace(change);
  });
}

// The user has moved them into the mailbox, and its server has not told of them there. Another device may have deleted
// them before it could: then it never does.
std::vector<storage::ServerPlace> ReadMoved(storage::AccountStorage* storage, const std::string& mailbox) {
  std::vector<int64_t> ids;
  entity::MailMetas mails;
  std::vector<storage::ServerPlace> moved;
  storage->property_provider()->FindUnlisted(&ids);
  storage->mailmeta_provider()->GetMailMetasByIds(ids, &mails);
  for (const entity::MailMetaPtr& mail : mails) {
    const bool has_come = storage::IsValidRemoteId(mail->RemoteId) || mail->RemoteId == entity::kIdLost;
    if (has_come && mail->Mailbox == mailbox) moved.push_back({mail->LocalId, mailbox, mail->RemoteId});
  }
  return moved;
}

// What stands behind the key of a folder while its server has more to tell.
constexpr char kSinceFirstMail = 'f';  // of a listing that has begun with the first mail
constexpr char kOnlyChanges = 'c';     // the last page had no new mail: some servers forget then that they had more

// Ids of mails of which a server has spoken as if they were here. One that does so again and again does not have its
// folder listed without end. Since the start; UI thread.
struct UnheardMails {
  std::map<MailboxKey, std::set<std::string>> mails;
};
std::set<std::string>& GetUnheard(const entity::Mailbox& mailbox) {
  return platform::Lazy<UnheardMails>::Get()->mails[mailbox];
}

bool GetMails(storage::AccountStorage* storage, const entity::Mailbox& mailbox, const std::vector<std::string>& ids,
              entity::MailMetas* mails) {
  return ids.empty() ||
         storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox.Id, ids, storage::RowScope::kLive, mails);
}

}  // namespace

void ListMailFlowActiveSync::ListPage() {
  const as::ServerPtr server = GetExchangeServer(mailbox().account_id);
  if (!server) return End(MakeNoAccountError("qx::ListMailFlowActiveSync"));
  const int filter = as::GetFilterTypeOverride().value_or(server->filter_type);
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox().account_id);
  const auto page = std::make_shared<Page>();
  page->address = user_address();
  page->keeps_vanished = config && config->MailBackupType != 0;
  page->lists_all = lists_all_ = filter == 0;
  page->may_be_in_doubt = may_be_in_doubt_;
  page->unheard = GetUnheard(mailbox());
  CollectionSync::Job job{.mailbox = mailbox()};
  job.fill = [page, filter, mailbox = mailbox()](storage::AccountStorage* storage, as::SyncCollection* wanted) {
    PreparePage(mailbox, storage, wanted, page.get());
    wanted->filter_type = filter;
    return true;
  };
  job.read = [page, mailbox = mailbox()](as::SyncCollectionResult* answer) {
    const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(mailbox.account_id);
    std::erase_if(answer->added, [](const as::AddSyncItem& item) { return item.status != 1; });
    for (as::AddSyncItem& item : answer->added) {
      page->mails.push_back(ReadSyncItem(&item, {mailbox.account_id, mailbox.account_kind}, folder));
    }
  };
  job.store = [page, mailbox = mailbox()](auto* storage, auto* answer) {
    return Store(mailbox, storage, answer, page.get());
  };
  sync_ = std::make_unique<CollectionSync>();
  sync_->Run(std::move(job), weak_.Bind([this, page](const shared::ErrorPtr& error) { DidListPage(error, *page); }));
}

// While mails wait for their ids most are here, and the beginning of each is enough to know it. A first listing brings
// them whole: 25 are a page that stays small.
void ListMailFlowActiveSync::PreparePage(const entity::Mailbox& mailbox, storage::AccountStorage* storage,
                                         as::SyncCollection* wanted, Page* page) {
  constexpr int kUpTo20K = 5, kUpTo100K = 7, kFew = 25, kMany = 100;
  std::string stored;
  std::vector<int64_t> unbound;
  storage->mailbox_provider()->GetActiveSyncKey(mailbox.Id, &stored);
  page->key = wanted->sync_key;
  page->notes = GetNotes(stored);
  page->starts_over = stored.empty() || stored == "0" || page->notes.contains(kSinceFirstMail);
  if (page->starts_over) storage->mailmeta_provider()->GetUnboundMails(mailbox.Id, &unbound);
  page->moved = ReadMoved(storage, mailbox.Id);
  page->waiting.clear();
  for (const auto& change : FindWaiting(ReadQueuedChanges(storage).value_or(QueuedChanges()), mailbox.Id)) {
    page->waiting.insert(change.LocalId);
  }
  wanted->mime_truncation = unbound.empty() ? kUpTo100K : kUpTo20K;
  wanted->window_size = page->starts_over && unbound.empty() ? kFew : kMany;
}

bool ListMailFlowActiveSync::Store(const entity::Mailbox& mailbox, storage::AccountStorage* storage,
                                   as::SyncCollectionResult* answer, Page* page) {
  page->has_more = answer->more_available;
  page->is_empty = answer->added.empty() && answer->changed.empty() && answer->deleted.empty();
  page->is_idle = page->is_empty || answer->sync_key == page->key;
  page->told = answer->deleted;
  for (const as::AddSyncItem& item : answer->added) page->told.push_back(item.server_id);
  for (const as::ChangeSyncItem& item : answer->changed) page->told.push_back(item.server_id);
  if (!NoteGoneMoves(storage, mailbox.Id, answer->deleted) || !TakeUnheard(mailbox, storage, answer, page))
    return false;
  for (const auto& mail : page->mails) {
    mail->meta->Mailbox = mailbox.Id;
    mail->meta->UpdateAtMe(page->address);
  }
  if (!page->mails.empty()) page->saved = SaveListedMails(mailbox, 0, page->mails);
  const auto queued = ReadQueuedChanges(storage);  // some have got new ids with that
  if (page->saved.error || !queued) return false;
  for (const auto& mail : page->mails) {
    const bool is_cut = std::ranges::any_of(mail->contents, [](const auto& content) { return !content->OrigBody; });
    if (is_cut && mail->meta->LocalId != 0) page->cut.push_back(mail->meta->LocalId);
  }

  const MarksById marks = CollectMarks(*answer);
  std::vector<std::string> ids;
  for (const auto& [id, mark] : marks) ids.push_back(id);
  entity::MailMetas known, gone;
  if (!GetMails(storage, mailbox, ids, &known) || !GetMails(storage, mailbox, answer->deleted, &gone)) return false;
  const auto take_marks = [&](const entity::MailMeta& mail, const ServerMarks& told) {
    const auto changed = TakeMarks(mail, told, *queued);
    const bool is_forwarded = changed->Forwarded && !mail.Forwarded;
    if (is_forwarded) page->forwarded.push_back(mail.LocalId);
    if (is_forwarded || MailMarks(*changed) != MailMarks(mail)) page->changed.push_back(changed);
  };
  // The user has moved these away, and may yet take that back.
  for (const auto& [id, change] : *queued) {
    const auto told = change.Mailbox == mailbox.Id ? marks.find(change.RemoteId) : marks.end();
    entity::MailMetaPtr mail;
    if (change.Type != entity::kMoveMail || told == marks.end()) continue;
    storage->mailmeta_provider()->GetMailMeta(id, &mail);
    if (mail && !storage::IsValidRemoteId(mail->RemoteId)) take_marks(*mail, told->second);
  }
  for (const entity::MailMetaPtr& mail : known) {
    if (!TakeMarksAlong(storage, *mail, *queued)) return false;
    take_marks(*mail, marks.at(mail->RemoteId));
    const auto moved = std::ranges::find(page->moved, mail->LocalId, &storage::ServerPlace::mail_id);
    if (moved == page->moved.end()) continue;
    page->moved.erase(moved);
    if (!storage->property_provider()->DeleteProperty(mail->LocalId, storage::MailPropertyProvider::kUnlisted)) {
      return false;
    }
  }
  for (const entity::MailMetaPtr& mail : gone) page->vanished.push_back(mail->LocalId);
  return Settle(mailbox, storage, answer, page) && KeepArriving(storage, mailbox.Id, *queued, &page->vanished) &&
         storage->mailmeta_provider()->GetMailMetasByIds(page->vanished, &page->left) &&
         storage->mailmeta_provider()->UpdateMailStatus(page->changed) &&
         StoreVanishedMails(storage, page->vanished, page->keeps_vanished);
}

// The server speaks of mails as known that are not here. Some send all that belongs to them along: then they come now.
bool ListMailFlowActiveSync::TakeUnheard(const entity::Mailbox& mailbox, storage::AccountStorage* storage,
                                         as::SyncCollectionResult* answer, Page* page) {
  const auto queued = ReadQueuedChanges(storage);
  std::vector<std::string> ids;
  for (const as::ChangeSyncItem& item : answer->changed) ids.push_back(item.server_id);
  entity::MailMetas known;
  if (!queued || !GetMails(storage, mailbox, ids, &known)) return false;
  for (as::ChangeSyncItem& item : answer->changed) {
    const auto is_known = [&](const auto& change) {
      return change.second.Mailbox == mailbox.Id && change.second.RemoteId == item.server_id;
    };
    const bool is_here = std::ranges::find(known, item.server_id, &entity::MailMeta::RemoteId) != known.end();
    if (is_here || std::ranges::any_of(*queued, is_known)) continue;
    if (!item.body_data.empty()) {
      page->mails.push_back(ReadSyncItemHeader(&item, {mailbox.account_id, mailbox.account_kind}));
    } else if (page->unheard.insert(item.server_id).second) {
      page->is_in_doubt = !page->starts_over;
    }
  }
  return true;
}

bool ListMailFlowActiveSync::Settle(const entity::Mailbox& mailbox, storage::AccountStorage* storage,
                                    as::SyncCollectionResult* answer, Page* page) {
  const bool is_cut_off = page->is_empty && page->notes.contains(kOnlyChanges);
  if (!page->has_more && !is_cut_off) {
    const auto queued = ReadQueuedChanges(storage);  // some have got their ids
    std::vector<int64_t> unbound;
    if (!queued || (page->lists_all && !storage->mailmeta_provider()->GetUnboundMails(mailbox.Id, &unbound))) {
      return false;
    }
    // Those that have not got an id again are not there any more.
    page->vanished.insert(page->vanished.end(), unbound.begin(), unbound.end());
    std::vector<entity::SyncInfo> waiting = FindWaiting(*queued, mailbox.Id);
    std::erase_if(waiting, [&](const entity::SyncInfo& change) { return !page->waiting.contains(change.LocalId); });
    if (page->starts_over && !GiveUp(storage, waiting, page->lists_all)) return false;
    const bool lacks_moved = page->lists_all && !page->moved.empty();
    page->is_in_doubt |= !page->starts_over && (!waiting.empty() || lacks_moved);
  }
  page->is_in_doubt = page->may_be_in_doubt && (page->is_in_doubt || is_cut_off);
  if (page->is_in_doubt) {
    LOG(INFO) << "Exchange.What the server tells of " << mailbox << " has gaps: it starts over.";
    answer->sync_key = "0";
    return storage::ForgetRemoteIds(storage, mailbox.Id, 0);
  }
  std::string notes;
  if (page->has_more || is_cut_off) {
    notes = kNotes;
    if (page->starts_over) notes += kSinceFirstMail;
    if (is_cut_off || (answer->added.empty() && !page->is_empty)) notes += kOnlyChanges;
  }
  if (answer->sync_key.empty() && notes != page->notes) answer->sync_key = page->key;
  if (!answer->sync_key.empty()) answer->sync_key += notes;
  return true;
}

void ListMailFlowActiveSync::DidListPage(const shared::ErrorPtr& error, const Page& page) {
  if (error) return End(error);
  const int64_t account = mailbox().account_id;
  Publish(page);
  GetUnheard(mailbox()) = page.unheard;
  starts_over_ |= page.starts_over;
  // Where another device has put them the server tells only when it is asked for each folder.
  auto* const fetching = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
  const bool is_watched = !page.left.empty() && !page.starts_over && IsWatched(mailbox());
  if (is_watched && !fetching->IsRunning(account)) fetching->StartFetch(account, false);
  if (page.is_in_doubt) {
    may_be_in_doubt_ = false;
    return ListPage();
  }
  constexpr int kMostIdlePages = 3;  // some servers say "more" without end
  const bool is_repeated = std::exchange(told_, page.told) == page.told;
  idle_pages_ = page.is_idle || is_repeated ? idle_pages_ + 1 : 0;
  page.has_more&& idle_pages_ < kMostIdlePages ? ListPage() : End(nullptr);
}

void ListMailFlowActiveSync::Publish(const Page& page) {
  const int64_t account = mailbox().account_id;
  cache::TakeRemoteIds(account, page.saved.given);
  if (page.is_in_doubt) cache::ForgetRemoteIds(account, mailbox().Id);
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
