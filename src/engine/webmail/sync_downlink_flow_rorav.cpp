/*
 * Compares stored mails of a webmail folder with what the server tells of them, and stores the
 * difference. Control hops between the UI thread, which asks the server and keeps the flow's
 * state, and QX_DB, where the static methods work on copies of it. Ids are read first, then their
 * infos are fetched in portions, doubtful gaps are checked against a listing, and the outcome is
 * stored and published. Each step starts the next or calls Finish.
 */
#include "engine/webmail/sync_downlink_flow_rorav.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <set>
#include <unordered_map>

#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/server_ids/mail_marks.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/webmail/list_mail_flow_rorav.h"
#include "model/lookup/mail_cache_util.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/uid_providers.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkFlowRorav";
constexpr size_t kInfosAtOnce = 200;

// Ids of mails that were lacking at the last look, since the start. What a listing of everything has not brought is not
// to come, such as mails that the user had deleted in the earlier client. UI thread.
struct LackingMails {
  std::map<MailboxKey, std::set<std::string>> mails;
};

// Mails that the server files there are not kept here.
bool IsKeptHere(int32_t folder) {
  return folder != entity::kVirus && folder != entity::kPopDeletedItems;
}

int32_t GetFolder(const entity::Mailbox& mailbox) {
  int32_t folder = 0;  // none: it is only here
  std::from_chars(mailbox.Id.data(), mailbox.Id.data() + mailbox.Id.size(), folder);
  return folder;
}

// By which the server names all mails of the days from which these are. QX_DB.
rorav::ListMessagesParam DescribeList(const entity::Mailbox& mailbox, const std::vector<std::string>& ids) {
  constexpr int64_t kDay = 86400;  // the server's clock may show another hour
  rorav::ListMessagesParam wanted{.folders = {GetFolder(mailbox)}, .limit = -1};
  entity::MailMetas mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  // When none of the mails can be read, the description stays without days and so covers the whole
  // folder.
  if (!provider || !provider->GetMailMetasByRemoteIds(mailbox.Id, ids, storage::RowScope::kLive, &mails)) return wanted;
  const auto [first, last] = std::ranges::minmax_element(mails, {}, &entity::MailMeta::ReceivedDate);
  // The check for empty must come first, as both iterators are then the end and must not be
  // followed. Dates are stored in milliseconds and asked for in seconds: a single mail of
  // 1700000000000 gives the range from 1699913600 to 1700086400, a day to either side.
  if (mails.empty() || (*first)->ReceivedDate / 1000 <= kDay) return wanted;
  wanted.sent_from = (*first)->ReceivedDate / 1000 - kDay;
  wanted.sent_to = (*last)->ReceivedDate / 1000 + kDay;
  return wanted;
}

}  // namespace

void SyncDownlinkFlowRorav::Start() {
  const int32_t folder = GetFolder(mailbox_);
  // A listing serves only to find what is lacking here, so it is left out for chosen mails and for
  // a folder without a number on the server.
  if (!mails_.empty() || folder <= 0) return DoReadIds({});
  rorav::Core::GetInstance()->ListMessages(mailbox_.account_id, {.folders = {folder}, .limit = -1},
                                           weak_.Bind([this](const shared::ErrorPtr& error, const Ids& listed) {
                                             error ? Finish(error) : DoReadIds(listed);
                                           }));
}

void SyncDownlinkFlowRorav::DoReadIds(const Ids& listed) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, mails = mails_, listed] { return ReadIds(mailbox, mails, listed); },
      weak_.Bind([this](const Stored& stored) { DidReadIds(stored); }));
  // With no task posted, DidReadIds would not be called, so the flow has to end here.
  if (!posted) Finish(MakeNoAccountError(kName));
}

SyncDownlinkFlowRorav::Stored SyncDownlinkFlowRorav::ReadIds(const entity::Mailbox& mailbox,
                                                             const std::vector<int64_t>& mails, const Ids& listed) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  Stored stored;
  if (!provider) return stored;
  std::vector<int64_t> chosen = mails;
  // Those of the earlier client that the server has, too.
  if (mails.empty()) provider->GetMailIdsByImported(entity::kQueuedForUpload, mailbox.Id, &chosen);
  provider->CollectRemoteIds(chosen, &stored.ids);
  if (mails.empty()) {
    // Mails of the whole folder are those with a remote id in it, added to the imported ones
    // above. Listed ids outside this map are candidates for lacking, and FindUnknown narrows them
    // further.
    std::unordered_map<std::string, int64_t> known;
    provider->GetRemoteIdMap(mailbox.Id, false, &known);
    for (const auto& [id, mail] : known) stored.ids.push_back(id);
    Ids others;
    std::ranges::copy_if(listed, std::back_inserter(others),
                         [&](const std::string& id) { return !known.contains(id); });
    others = ListMailFlowRorav::FindUnknown(mailbox, others);
    stored.lacking = {others.begin(), others.end()};
  }
  // The server is asked only for ids that can be its own.
  std::erase_if(stored.ids, [](const std::string& id) { return !storage::IsValidRemoteId(id); });
  return stored;
}

void SyncDownlinkFlowRorav::DidReadIds(const Stored& stored) {
  if (mails_.empty()) DoTellLacking(stored.lacking);
  // ids_ stays as the full set to compare with, while left_ is used up by AskServer. Queued
  // changes are gathered before the server is asked, and again before storing: a change that
  // leaves the queue in between still shields its mail from an answer that may be older.
  ids_ = left_ = stored.ids;
  AddQueuedChanges(mailbox_.account_id, &queued_);
  AskServer();
}

void SyncDownlinkFlowRorav::DoTellLacking(std::set<std::string> lacking) {
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox_.account_id);
  // Mails that are on their way out of this folder by a queued change are still listed by the
  // server, but are not lacking.
  for (const std::string& id : queue->FindLeaving(mailbox_.Id, lacking)) lacking.erase(id);
  std::set<std::string>& known = platform::Lazy<LackingMails>::Get()->mails[mailbox_];
  // Only an id that was not lacking at the last look is news. After {a, b}, a look that finds {b}
  // tells nothing, while {b, c} does. The set is replaced either way, so an id that disappears and
  // comes back counts as new. Both sets are sorted, as includes requires.
  const bool is_known = std::ranges::includes(known, lacking);
  known = std::move(lacking);
  if (!is_known) FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->TellBacklog(mailbox_.account_id);
}

void SyncDownlinkFlowRorav::AskServer() {
  // Runs once for each portion: 450 ids are asked for as 200, 200 and 50. When the queue is first
  // empty, ids without an info are queued a second time. The flag keeps this to one repetition,
  // after which whatever is still unanswered goes to DoubtMissing.
  if (left_.empty() && !second_look_) {
    second_look_ = true;
    std::ranges::copy_if(ids_, std::back_inserter(left_),
                         [this](const std::string& id) { return !infos_.contains(id); });
  }
  if (left_.empty()) return DoubtMissing();
  const auto end = left_.begin() + static_cast<ptrdiff_t>(std::min(kInfosAtOnce, left_.size()));
  const Ids next(left_.begin(), end);
  left_.erase(left_.begin(), end);
  rorav::Core::GetInstance()->GetMessageInfos(
      mailbox_.account_id, next, rorav::InfoPreset::kState,
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos) {
        DidAskServer(error, infos);
      }));
}

void SyncDownlinkFlowRorav::DidAskServer(const shared::ErrorPtr& error,
                                         const std::vector<rorav::MessageInfoPtr>& infos) {
  if (error) return Finish(error);
  for (const rorav::MessageInfoPtr& info : infos) {
    // A mail that the server marks as deleted gets no entry, so from here on it is treated like
    // one that the server did not mention.
    if (!info->deleted) infos_[info->mid] = info;
  }
  AskServer();
}

// A server may answer with nothing although all is there. Its list shows that: of the days from which they are.
void SyncDownlinkFlowRorav::DoubtMissing() {
  Ids missing;
  std::ranges::copy_if(ids_, std::back_inserter(missing),
                       [this](const std::string& id) { return !infos_.contains(id); });
  if (missing.empty()) return DoTakeChanges();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, missing] { return DescribeList(mailbox, missing); },
      weak_.Bind([this](const rorav::ListMessagesParam& wanted) {
        // Without a folder on the server there is no list to check against, and the unanswered ids
        // go on as missing.
        if (wanted.folders.front() <= 0) return DoTakeChanges();  // only here
        rorav::Core::GetInstance()->ListMessages(
            mailbox_.account_id, wanted,
            weak_.Bind([this](const shared::ErrorPtr& error, const Ids& listed) { DidList(error, listed); }));
      }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

void SyncDownlinkFlowRorav::DidList(const shared::ErrorPtr& error, const Ids& listed) {
  if (error) return Finish(error);
  const std::set<std::string> there(listed.begin(), listed.end());
  const auto is_missing = [this](const std::string& id) { return !infos_.contains(id); };
  // One listed mail among the unanswered ones discredits the whole answer. With ids a, b and c, an
  // info for a alone and b in the list, both b and c are dropped from ids_, and TakeChanges then
  // does not see them. If neither is listed, both stay in ids_ and count as vanished.
  if (std::ranges::any_of(ids_, [&](const std::string& id) { return is_missing(id) && there.contains(id); })) {
    LOG(WARNING) << "The server lists mails of " << mailbox_ << " of which it tells nothing: what it left out stays.";
    std::erase_if(ids_, is_missing);
  }
  DoTakeChanges();
}

void SyncDownlinkFlowRorav::DoTakeChanges() {
  AddQueuedChanges(mailbox_.account_id, &queued_);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [mailbox = mailbox_, ids = ids_, infos = infos_, queued = queued_] {
        return TakeChanges(mailbox, ids, infos, queued);
      },
      weak_.Bind([this](const Outcome& outcome) { DidTakeChanges(outcome); }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

SyncDownlinkFlowRorav::Outcome SyncDownlinkFlowRorav::TakeChanges(const entity::Mailbox& mailbox, const Ids& ids,
                                                                  const Infos& infos,
                                                                  const std::vector<entity::SyncInfo>& queued) {
  Outcome outcome;
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  entity::MailMetas stored;
  if (!storage ||
      !storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox.Id, ids, storage::RowScope::kLive, &stored)) {
    // The outcome still has stored false here, which DidTakeChanges reports as a database error.
    return outcome;
  }
  Ids missing;
  std::set<int64_t> in_work;  // the user has changed them
  for (const entity::SyncInfo& change : queued) in_work.insert(change.MailId);
  for (const entity::MailMetaPtr& mail : stored) {
    // Mails with a queued change keep their local state, and those that do not belong to the
    // server cannot be missing from it.
    if (in_work.contains(mail->LocalId) || !mail->BelongsToServer()) continue;
    const auto found = infos.find(mail->RemoteId);
    // A mail is gone when it has no info or when the server has filed it in a folder that is not
    // kept here.
    if (found == infos.end() || !IsKeptHere(found->second->folder_id)) {
      outcome.missing.push_back(mail->LocalId);
      missing.push_back(mail->RemoteId);
      continue;
    }
    const rorav::MessageInfo& info = *found->second;
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    // Read and starred follow the server in both directions. Replied and forwarded are only ever
    // added: once set here, they stay, even if the server does not have them.
    MailMarks(!info.read, info.label0 == 1, info.replied || mail->Replied).WriteTo(changed.get());
    changed->Forwarded = info.forwarded || mail->Forwarded;
    changed->ViduduzeTag = info.tags;
    const std::string folder = std::to_string(info.folder_id);
    // A mail moves only into a mailbox that is already stored. Otherwise it keeps its place,
    // though its marks are still updated, and a later run checks the folder again.
    const bool is_moved = folder != mailbox.Id && storage->mailbox_provider()->HasMailbox(folder);
    if (is_moved) {
      changed->Mailbox = folder;
      outcome.moved.push_back(mail->LocalId);
    }
    if (is_moved || MailMarks(*changed) != MailMarks(*mail) || changed->Forwarded != mail->Forwarded ||
        changed->ViduduzeTag != mail->ViduduzeTag) {
      outcome.changed.push_back(changed);
    }
  }
  // States and removed ids are stored together or not at all.
  outcome.stored = storage->ExecuteInTransaction([&] {
    return storage->mailmeta_provider()->UpdateMailStatus(outcome.changed) &&
           storage->rorav_uid_provider()->Remove(missing);  // or one that comes back would not be listed
  });
  return outcome;
}

void SyncDownlinkFlowRorav::DidTakeChanges(const Outcome& outcome) {
  if (!outcome.stored) return Finish(shared::MakeDatabaseError(0, kName, "The state of mails cannot be stored."));
  for (const entity::MailMetaPtr& mail : outcome.changed) {
    // The cached record gets the fields that are copied here, and the marks go through
    // PublishMarks. Moved mails are told as removed. Missing ones have not been deleted by
    // TakeChanges: RemoveVanishedMails does that, and its answer ends the flow.
    cache::ChangeCachedRecord(mail->key(), [&](entity::MailMeta* meta) {
      meta->Forwarded = mail->Forwarded;
      meta->ViduduzeTag = mail->ViduduzeTag;
    });
  }
  PublishMarks(mailbox_.account_id, outcome.changed);
  if (!outcome.moved.empty()) PublishMailChanges(mailbox_.account_id, {.removed = outcome.moved});
  if (outcome.missing.empty()) return Finish(nullptr);
  RemoveVanishedMails(mailbox_.account_id, outcome.missing,
                      weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
}

}  // namespace qx
