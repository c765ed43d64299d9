#include "engine/webmail/list_mail_flow_rorav.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "engine/frame/flow_scheduler.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/usage/mail_statistics.h"
#include "entity/mail.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowRorav";
constexpr int kPage = 100;
constexpr size_t kInfosAtOnce = 50;
constexpr int kOnlyUnread = 1, kOnlyStarred = 2;

}  // namespace

void ListMailFlowRorav::DoList(const ListMailOptions& options, int filter) {
  int32_t folder = 0;
  const std::string& id = mailbox().Id;
  std::from_chars(id.data(), id.data() + id.size(), folder);
  if (folder <= 0) return Finish();  // only here
  departures_ = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id)->WatchDepartures();
  if (chosen_) {
    has_more_ = false;
    return DidFindUnknown(*chosen_);
  }
  wanted_.folders = {folder};
  wanted_.descending = true;
  wanted_.limit = std::max(kPage, options.limit);
  if (filter == kOnlyUnread) wanted_.read = false;
  if (filter == kOnlyStarred) wanted_.label0 = true;
  constexpr int64_t kDay = 86400;  // the server's clock may show another hour
  if (!list_new() && options.date_cursor > 0) wanted_.sent_to = options.date_cursor / 1000 + kDay;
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
  has_more_ = ids.size() >= static_cast<size_t>(wanted_.limit);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox(), ids] { return FindUnknown(mailbox, ids); },
      weak_.Bind([this](const Ids& unknown) { DidFindUnknown(unknown); }));
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

ListMailFlowRorav::Ids ListMailFlowRorav::FindUnknown(const entity::Mailbox& mailbox, const Ids& ids) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  std::unordered_map<std::string, int64_t> known;
  if (!provider || !provider->FindRemoteIds(mailbox.Id, ids, &known)) return {};
  Ids unknown;
  std::ranges::copy_if(ids, std::back_inserter(unknown), [&](const std::string& id) { return !known.contains(id); });
  return unknown;
}

void ListMailFlowRorav::DidFindUnknown(const Ids& unknown) {
  if (unknown.empty() && has_more_ && !list_new()) {  // all of this page is here: older ones may not be
    wanted_.start += wanted_.limit;
    return AskForIds();
  }
  unknown_ = unknown;
  AskForInfos();
}

void ListMailFlowRorav::AskForInfos() {
  if (unknown_.empty()) return SaveMails();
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
    return SaveMails();
  }
  for (const rorav::MessageInfoPtr& info : infos) {
    if (info->deleted || std::to_string(info->folder_id) != mailbox().Id) continue;
    const auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    rorav::FillMailMetaFromMessageInfo(user_address(), *info, mail->meta.get());
    constexpr int32_t kReadWhenListed = 4;
    if (!mail->meta->Unread) mail->meta->DispositionNotifycationSent = kReadWhenListed;
    mail->contents = {std::make_shared<entity::RoravMailContent>()};  // not fetched yet
    mails_.push_back(mail);
  }
  AskForInfos();
}

void ListMailFlowRorav::SaveMails() {
  // What the user has moved or deleted meanwhile would come back.
  std::set<std::string> listed;
  for (const auto& mail : mails_) listed.insert(mail->meta->RemoteId);
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox().account_id);
  std::set<std::string> left = queue->FindLeaving(mailbox().Id, listed);
  for (const entity::SyncInfo& change : *departures_) {
    if (change.Mailbox == mailbox().Id) left.insert(change.RemoteId);
  }
  std::erase_if(mails_, [&](const auto& mail) { return left.contains(mail->meta->RemoteId); });
  if (mails_.empty()) return Finish();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox(), mails = std::exchange(mails_, {})] { return Save(mailbox, mails); },
      weak_.Bind([this](const Saved& saved) { DidSaveMails(saved); }));
  if (!posted) FinishWithError(MakeNoAccountError(kName));
}

ListMailFlowRorav::Saved ListMailFlowRorav::Save(const entity::Mailbox& mailbox, Mails mails) {
  Saved saved;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  Ids ids;
  for (const auto& mail : mails) ids.push_back(mail->meta->RemoteId);
  entity::MailMetas elsewhere;
  if (!provider || !provider->GetMailMetasByRemoteIds("", ids, storage::RowScope::kLive, &elsewhere)) {
    saved.error = shared::MakeDatabaseError(0, kName, "Listed mails cannot be stored.");
    return saved;
  }
  for (const entity::MailMetaPtr& mail : elsewhere) {
    std::erase_if(mails, [&](const auto& listed) { return listed->meta->RemoteId == mail->RemoteId; });
    if (mail->Mailbox != mailbox.Id && mail->BelongsToServer()) saved.moved.push_back(mail->LocalId);
  }
  if (!saved.moved.empty() && !provider->MoveMails(saved.moved, mailbox)) saved.moved.clear();
  static_cast<SavedMails&>(saved) = SaveListedMails(mailbox, 0, mails);
  entity::MailMetas moved;
  if (provider->GetMailMetasByIds(saved.moved, &moved)) {
    saved.mails.insert(saved.mails.end(), moved.begin(), moved.end());
  }
  return saved;
}

void ListMailFlowRorav::DidSaveMails(const Saved& saved) {
  if (!error_) error_ = saved.error;
  if (!saved.moved.empty()) PublishMailChanges(mailbox().account_id, {.removed = saved.moved});
  CountListedMails(mailbox().account_id, saved.added);
  listed_ = saved.mails;
  Finish();
}

void ListMailFlowRorav::Finish() {
  InvokeCallback(error_, listed_, error_ || has_more_);
  Complete();
}

}  // namespace qx
