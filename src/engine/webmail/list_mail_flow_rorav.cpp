/*
 * Runs a listing as a chain of steps that alternates between the server, asked through
 * rorav::Core, and database tasks on QX_DB; callbacks bound to weak_ lead from one step to the
 * next. Ids are reduced to the unknown ones, described in batches, matched with imported mails,
 * given texts where wanted, and saved. The page under way is kept in mails_, second_ids_ and
 * texts_, which SaveMails hands over to its task. A failed description still lets the mails
 * collected so far be saved, and the error is reported at the end. A page that brings nothing
 * leads back to AskForIds for the next one.
 */
#include "engine/webmail/list_mail_flow_rorav.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <set>
#include <unordered_map>

#include "engine/frame/flow_scheduler.h"
#include "engine/sending/read_receipt.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/usage/mail_statistics.h"
#include "entity/mail.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/uid_providers.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowRorav";
constexpr int kPage = 100;
constexpr size_t kInfosAtOnce = 50;
constexpr int kOnlyUnread = 1, kOnlyStarred = 2;
constexpr int kBackgroundPriority = 1;
constexpr size_t kFewMails = 10;
constexpr int32_t kLargeMail = 1 << 20;
constexpr int64_t kMostText = 64 << 20;  // in one page

// Starred mails lie in all folders.
std::vector<int32_t> GetFolders(const entity::Mailbox& mailbox) {
  // A mailbox of another type stands for itself alone; for stars the folders are collected anew,
  // and the starred mailbox itself is taken out since it is no folder of the server.
  entity::Mailboxes mailboxes = {mailbox};
  if (mailbox.Type == entity::kStarred) {
    mailboxes = cache::GetMailboxes(mailbox.account_id);
    const std::set<std::string> excluded = MailboxUtil::GetStarExcludedMailboxIds(mailbox.account_id);
    std::erase_if(mailboxes, [&](const entity::Mailbox& each) {
      return each.Type == entity::kStarred || !IsListableRemoteMailbox(each) || excluded.contains(each.Id);
    });
  }
  std::vector<int32_t> folders;
  for (const entity::Mailbox& each : mailboxes) {
    int32_t folder = 0;
    // An id without a leading number leaves the 0 and is dropped: "12" gives folder 12, "abc"
    // gives none.
    std::from_chars(each.Id.data(), each.Id.data() + each.Id.size(), folder);
    if (folder > 0) folders.push_back(folder);
  }
  return folders;
}

}  // namespace

// A priority of 1 or lower reads the texts along with the rows, 2 does not.
ListMailFlowRorav::ListMailFlowRorav(const entity::Mailbox& mailbox, int priority)
    : ListMailFlow(mailbox), with_texts_(priority <= kBackgroundPriority) {}

void ListMailFlowRorav::DoList(const ListMailOptions& options, int filter) {
  wanted_.folders = GetFolders(mailbox());
  if (wanted_.folders.empty()) return Finish();  // only here
  // This has to begin before the server is asked: a mail that the user moves while the answer is
  // on its way is still listed in its old place, and SaveMails drops it by these records.
  departures_ = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id)->WatchDepartures();
  if (chosen_) {
    has_more_ = false;
    // Chosen messages need neither the request for ids nor the lookup of known ones, but
    // DidGetInfos still tests their folder.
    return DidFindUnknown(*chosen_);
  }
  wanted_.descending = true;
  // The option can raise the page but not lower it: 20 asks for 100, 250 for 250.
  wanted_.limit = std::max(kPage, options.limit);
  if (filter == kOnlyUnread) wanted_.read = false;
  if (filter == kOnlyStarred || mailbox().Type == entity::kStarred) wanted_.label0 = true;
  constexpr int64_t kDay = 86400;  // the server's clock may show another hour
  const bool has_cursor = options.date_cursor > 0 && options.date_cursor != INT64_MAX;  // which a list begins with
  // The cursor is in milliseconds, the limit in seconds: 1700000000000 becomes 1700000000 + 86400
  // = 1700086400. The extra day lists some messages again, which FindUnknown then takes out.
  if (!list_new() && has_cursor) wanted_.sent_to = options.date_cursor / 1000 + kDay;
  AskForIds();
}

void ListMailFlowRorav::AskForIds() {
  rorav::Core::GetInstance()->ListMessages(
      mailbox().account_id, wanted_,
      weak_.Bind([this](const shared::ErrorPtr& error, const Ids& ids) { DidGetIds(error, ids); }));
}

void ListMailFlowRorav::DidGetIds(const shared::ErrorPtr& error, const Ids& ids) {
  if (error) {
    LOG(ERROR) << "OnGetIds" << mailbox() << ": error=" << error;
    return FinishWithError(error);
  }
  // The exchange also remembers this page's last id for the next round; an empty page leaves the
  // old one.
  const bool is_repeated = !ids.empty() && ids.back() == std::exchange(last_id_, ids.back());
  // With a limit of 100, a page of 100 ids promises more and one of 99 is the last. A full page
  // that ends with the same id as the one before also counts as the last, or SkipPage could go
  // round without end.
  has_more_ = ids.size() >= static_cast<size_t>(wanted_.limit) && !is_repeated;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox(), ids] { return FindUnknown(mailbox, ids); },
      weak_.Bind([this](const Ids& unknown) { DidFindUnknown(unknown); }));
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

ListMailFlowRorav::Ids ListMailFlowRorav::FindUnknown(const entity::Mailbox& mailbox, const Ids& ids) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  std::unordered_map<std::string, int64_t> known;
  // A message stored in another folder counts as unknown here, so that it gets as far as Save,
  // which moves it. Stars are looked up without a folder, as their mails may lie in many. A failed
  // lookup gives an empty list too, as if there were nothing new.
  if (!provider || !provider->FindRemoteIds(mailbox.Type == entity::kStarred ? "" : mailbox.Id, ids, &known)) return {};
  Ids unknown;
  std::ranges::copy_if(ids, std::back_inserter(unknown), [&](const std::string& id) { return !known.contains(id); });
  return unknown;
}

void ListMailFlowRorav::DidFindUnknown(const Ids& unknown) {
  unknown_ = unknown;
  AskForInfos();
}

void ListMailFlowRorav::AskForInfos() {
  if (unknown_.empty()) return BindImported();
  // The batch leaves unknown_ before the request, so each answer goes on with the rest: 120 ids
  // are asked for as 50, 50 and 20.
  const auto end = unknown_.begin() + static_cast<ptrdiff_t>(std::min(kInfosAtOnce, unknown_.size()));
  const Ids next(unknown_.begin(), end);
  unknown_.erase(unknown_.begin(), end);
  rorav::Core::GetInstance()->GetMessageInfos(
      mailbox().account_id, next, rorav::InfoPreset::kList,
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos) {
        DidGetInfos(error, infos);
      }));
}

void ListMailFlowRorav::DidGetInfos(const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos) {
  if (error) {
    LOG(ERROR) << "OnGetInfos" << mailbox() << ": error=" << error;
    error_ = error;
    return SaveMails();  // the texts would hardly come
  }
  for (const rorav::MessageInfoPtr& info : infos) {
    // The description is newer than the list of ids: what has been deleted or has left the wanted
    // folders in between is passed over.
    if (info->deleted || std::ranges::find(wanted_.folders, info->folder_id) == wanted_.folders.end()) continue;
    const auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    rorav::FillMailMetaFromMessageInfo(user_address(), *info, mail->meta.get());
    if (!mail->meta->Unread) mail->meta->DispositionNotifycationSent = kReceiptReadElsewhere;
    mail->contents = {std::make_shared<entity::RoravMailContent>()};  // not fetched yet
    mails_.push_back(mail);
    second_ids_[info->mid] = info->emid.empty() ? info->mid : info->emid;
  }
  AskForInfos();
}

void ListMailFlowRorav::BindImported() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox().account_id);
  // Without an import under way in the configuration there is nothing to recognise, and the
  // database task is spared.
  if (!config || !config->MigrationContext || mails_.empty()) return ReadTexts();
  std::vector<ListedIds> ids;
  for (const auto& mail : mails_) {
    const entity::MailMeta& meta = *mail->meta;
    ids.push_back({meta.RemoteId, second_ids_[meta.RemoteId], meta.MessageId, meta.Mailbox, meta.OrigDate});
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = mailbox().account_id, ids] { return BindImportedMails(account, ids); },
      weak_.Bind([this](const KnownMessages& known) {
        // Storing an awaited mail would make a second one beside the import, or bring back one
        // that was deleted. The stored ones stay in mails_ and merely have no text read; Save
        // finds their rows by id.
        std::erase_if(mails_, [&](const auto& mail) { return known.awaited.contains(mail->meta->RemoteId); });
        has_text_ = known.stored;
        ReadTexts();
      }));
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

void ListMailFlowRorav::ReadTexts() {
  // In the inbox somebody may wait for the first row.
  if (!with_texts_ || (list_new() && mailbox().Type == entity::kInbox && mails_.size() > kFewMails)) return SaveMails();
  Ids ids;
  int64_t size = 0;
  for (const auto& mail : mails_) {
    if (mail->meta->Size > kLargeMail || has_text_.contains(mail->meta->RemoteId)) continue;
    // A large mail is passed over, but the first one that exceeds the total ends the choice,
    // whatever follows it. Mails of exactly 1 << 20 pass: 64 of them reach 64 << 20, and the next
    // one stops the loop.
    if ((size += mail->meta->Size) > kMostText) break;
    ids.push_back(mail->meta->RemoteId);
  }
  rorav::Core::GetInstance()->ReadMessages(
      mailbox().account_id, ids, weak_.Bind([this](rorav::Messages messages) { DidReadTexts(std::move(messages)); }));
}

// What does not come now, and the mails with a calendar, which comes by itself, are fetched once they are stored.
void ListMailFlowRorav::DidReadTexts(rorav::Messages messages) {
  Mails with_files;
  for (const auto& mail : mails_) {
    const auto found = messages.find(mail->meta->RemoteId);
    // A mail skipped here keeps the empty content from DidGetInfos, which stands for a text not
    // fetched yet.
    if (found == messages.end() || HasCalendarRorav(found->second)) continue;
    MessageRorav message{std::move(found->second), nullptr};
    // With the placeholder gone, what TakeMessageRorav later finds in the contents was put there
    // after this point.
    mail->contents.clear();
    mail->attachments = MakeFilesRorav(mail->meta->RemoteId, message);
    if (!mail->attachments.empty()) with_files.push_back(mail);
    // The pair shares its mail with mails_, so a text taken over later reaches the very object
    // that Save writes. The files are made before, because the message is moved away here.
    texts_.emplace_back(mail, std::move(message));
  }
  // The flow owns the analyser until it calls back, and saving waits for it.
  analyser_ = std::make_unique<TNEFMailAnalyserForRorav>(entity::AccountKey{mailbox().account_id, entity::kWebmail},
                                                         std::move(with_files));
  analyser_->Start(weak_.Bind([this] { SaveMails(); }));
}

void ListMailFlowRorav::SaveMails() {
  std::map<std::string, std::set<std::string>> listed;  // by mailbox
  for (const auto& mail : mails_) listed[mail->meta->Mailbox].insert(mail->meta->RemoteId);
  // What the user has moved or deleted meanwhile would come back.
  std::set<std::string> left;
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id);
  // The cache knows the changes that are queued now; departures_ adds those recorded since DoList,
  // which may have left the queue by now.
  for (const auto& [id, remote_ids] : listed) left.merge(queue->FindLeaving(id, remote_ids));
  for (const entity::SyncInfo& change : *departures_) {
    if (listed.contains(change.Mailbox)) left.insert(change.RemoteId);
  }
  std::erase_if(mails_, [&](const auto& mail) { return left.contains(mail->meta->RemoteId); });
  if (mails_.empty()) return SkipPage();
  std::map<std::string, Folder> folders;
  // A starred list mixes mails of several folders, and each has to be stored in its own.
  for (const auto& mail : mails_) folders[mail->meta->Mailbox].mails.push_back(mail);
  for (auto& [id, folder] : folders) {
    folder.mailbox = id == mailbox().Id ? mailbox() : cache::GetMailboxById(mailbox().account_id, id);
  }
  mails_.clear();
  // Everything is moved into the task, so that the members start empty for the next page.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = mailbox().account_id, folders = std::move(folders), texts = std::exchange(texts_, {}),
       second_ids = std::exchange(second_ids_, {})]() mutable {
        // This comes before Save, which writes the headers and contents that are filled in here.
        for (auto& [mail, message] : texts) TakeMessageRorav(account, std::move(message), mail);
        Saved saved;
        for (const auto& [id, folder] : folders) Save(folder.mailbox, folder.mails, second_ids, &saved);
        return saved;
      },
      weak_.Bind([this](const Saved& saved) { DidSaveMails(saved); }));
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

void ListMailFlowRorav::Save(const entity::Mailbox& mailbox, Mails mails, const SecondIds& second_ids, Saved* saved) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  Ids ids;
  for (const auto& mail : mails) ids.push_back(mail->meta->RemoteId);
  entity::MailMetas elsewhere, moved;
  std::set<std::string> asked, brought;  // by an earlier product
  for (const auto& [id, second_id] : second_ids) asked.insert(second_id);
  // The search goes over all folders, because a message keeps its id when it is moved.
  if (!provider || !provider->GetMailMetasByRemoteIds("", ids, storage::RowScope::kLive, &elsewhere) ||
      !storage::GetRoravUidProvider(mailbox.account_id)->Find(asked, &brought)) {
    saved->error = shared::MakeDatabaseError(0, kName, "Listed mails cannot be stored.");
    return;
  }
  // What is being written or sent only names the draft with which it began.
  const entity::AccountKey account{mailbox.account_id, entity::kWebmail};
  std::erase_if(elsewhere, [&](const entity::MailMetaPtr& mail) {
    return storage::IsOutboxMailbox(account, mail->Mailbox) || storage::IsLocalDraftMailbox(account, mail->Mailbox);
  });
  std::vector<int64_t> moved_ids;
  for (const entity::MailMetaPtr& mail : elsewhere) {
    // Whatever is stored already is not added again. If it lies in another folder, its row moves:
    // listed in 3 but stored in 5, it goes to 3, while one stored in 3 just leaves the list.
    std::erase_if(mails, [&](const auto& listed) { return listed->meta->RemoteId == mail->RemoteId; });
    if (mail->Mailbox != mailbox.Id && mail->BelongsToServer()) moved_ids.push_back(mail->LocalId);
  }
  // The rows are read again after the move, so that the listing gets them with their new folder.
  if (!moved_ids.empty() && provider->MoveMails(moved_ids, mailbox) && provider->GetMailMetasByIds(moved_ids, &moved)) {
    saved->moved.insert(saved->moved.end(), moved_ids.begin(), moved_ids.end());
  }
  // These have no row under the listed id, but their second id is noted, so the import answers for
  // them. This also holds when BindImported was passed over after an error.
  std::erase_if(mails, [&](const auto& listed) {
    const auto id = second_ids.find(listed->meta->RemoteId);
    return id != second_ids.end() && brought.contains(id->second);
  });
  const SavedMails listed = SaveListedMails(mailbox, 0, mails);
  // A failure in one folder does not keep the others from being stored; the last error is the one
  // kept.
  if (listed.error) saved->error = listed.error;
  saved->given.insert(saved->given.end(), listed.given.begin(), listed.given.end());
  saved->added.insert(saved->added.end(), listed.added.begin(), listed.added.end());
  saved->mails.insert(saved->mails.end(), listed.mails.begin(), listed.mails.end());
  saved->mails.insert(saved->mails.end(), moved.begin(), moved.end());
}

void ListMailFlowRorav::DidSaveMails(const Saved& saved) {
  cache::TakeRemoteIds(mailbox().account_id, saved.given);
  // An error from the server goes before one from the database.
  if (!error_) error_ = saved.error;
  // The moved mails are announced as removed, while the callback in Finish lists them in their new
  // place.
  if (!saved.moved.empty()) PublishMailChanges(mailbox().account_id, {.removed = saved.moved});
  CountListedMails(mailbox().account_id, saved.added);
  listed_ = saved.mails;
  listed_.empty() ? SkipPage() : Finish();
}

// Nothing of this page has come: older mails may.
void ListMailFlowRorav::SkipPage() {
  // Looking for new mails ends with the first page, and so do chosen messages, for which has_more_
  // is false.
  if (!has_more_ || list_new() || error_) return Finish();
  wanted_.start += wanted_.limit;
  AskForIds();
}

void ListMailFlowRorav::Finish() {
  // After an error more is reported in any case, because the page may be incomplete.
  InvokeCallback(error_, listed_, error_ || has_more_);
  Complete();
}

}  // namespace qx
