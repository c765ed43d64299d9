/*
 * Finds mails that stand here more than once and removes the copies that the server no longer has.
 * Look gathers Message-IDs and Begin moves a batch of them into checking_. The store is searched
 * for copies, their folders are listed, and the store is searched again, since the listing may
 * have removed some; only what is left is asked of the server. One run goes at a time for an
 * account, guarded by is_running_, so each way out of a step has to clear it.
 */
#include "engine/exchange/old_copies.h"

#include <algorithm>
#include <map>
#include <memory>
#include <numeric>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/vanished_mails.h"
#include "entity/message_identity.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr int kBackground = 1;

struct ByAccount {
  std::map<int64_t, OldCopies> accounts;
};

// What the server says of folders that are only here does not count. QX_DB.
bool IsListed(storage::AccountStorage* storage, const std::string& mailbox) {
  entity::Mailbox folder;
  return storage->mailbox_provider()->GetMailbox(mailbox, &folder) && IsListableRemoteMailbox(folder);
}

// What a server calls missing goes only when it has shown another copy of the same mail. QX_DB.
std::vector<storage::ServerPlace> SelectOldCopies(int64_t account, const MailFinder::Answer& answer) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  std::vector<int64_t> ids;
  entity::MailMetas found;
  for (const storage::ServerPlace& place : answer.found) ids.push_back(place.mail_id);
  // The found copies are read again from the store, as time has passed since the question. If they
  // cannot be read, nothing is selected.
  if (!storage || !storage->mailmeta_provider()->GetMailMetasByIds(ids, &found)) return {};
  std::vector<storage::ServerPlace> missing = answer.missing;
  std::erase_if(missing, [&](const storage::ServerPlace& place) {
    entity::MailMetaPtr mail;
    const bool is_read =
        IsListed(storage, place.mailbox) && storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail) && mail;
    // A mail that is no longer stored, or whose folder does not count, is left alone. With no
    // found copy none_of is true for each mail, so nothing goes.
    return !is_read || std::ranges::none_of(
                           found, [&](const entity::MailMetaPtr& copy) { return entity::IsSameMessage(*copy, *mail); });
  });
  return missing;
}

}  // namespace

OldCopies* OldCopies::Of(int64_t account) {
  // The object is made at the first request. A map node keeps its address, so the pointer stays
  // good when other accounts are added.
  return &platform::Lazy<ByAccount>::Get()->accounts.try_emplace(account, account).first->second;
}

void OldCopies::Look(const entity::MailMetas& come) {
  if (!MailFinder::CanAsk(account_)) return;
  for (const entity::MailMetaPtr& mail : come) {
    if (!mail->MessageId.empty()) waiting_.insert(mail->MessageId);
  }
  // Ids that could not be settled come back in here, with a listing, and not when a run ends.
  waiting_.merge(std::exchange(later_, {}));
  Begin();
}

void OldCopies::Begin() {
  // With nothing waiting a run still starts until has_last_ is set, so that the mails stored last
  // are looked at once.
  if (is_running_ || (waiting_.empty() && has_last_)) return;
  is_running_ = true;
  has_listed_ = false;
  constexpr size_t kMostAtOnce = 1000;  // the store has other work
  while (!waiting_.empty() && checking_.size() < kMostAtOnce) checking_.insert(waiting_.extract(waiting_.begin()));
  DoFindCopies();
}

void OldCopies::DoFindCopies() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, ids = checking_, with_last = !has_last_] { return FindCopies(account, ids, with_last); },
      weak_.Bind([this](const Copies& copies) {
        has_last_ = true;
        // asked also holds the ids of the last mails, which FindCopies adds only while has_last_
        // is false. Kept here, they are searched for in the second pass too.
        checking_ = copies.asked;
        later_.insert(copies.moving.begin(), copies.moving.end());
        // The first pass only yields the folders to list, each once however many copies it holds.
        // In the second pass has_listed_ is true and the remaining copies go to the server.
        if (has_listed_) return DoAsk(copies.places);
        std::set<std::string> folders;
        for (const storage::ServerPlace& place : copies.places) folders.insert(place.mailbox);
        DoListFolders(std::move(folders));
      }));
  // checking_ keeps its ids, so the next run takes them along.
  if (!posted) is_running_ = false;
}

OldCopies::Copies OldCopies::FindCopies(int64_t account, std::set<std::string> message_ids, bool with_last) {
  constexpr int64_t kLast = 100;
  constexpr size_t kMostCopies = 25;  // some devices give all their mails the same id
  Copies found;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return found;
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  if (with_last) {
    std::vector<int64_t> last(kLast);
    // With 500 as the last id the list runs from 401 to 500.
    std::iota(last.begin(), last.end(), provider->GetLastMailId() - kLast + 1);
    entity::MailMetas mails;
    provider->GetMailMetasByIds(last, &mails);
    for (const entity::MailMetaPtr& mail : mails) message_ids.insert(mail->MessageId);
  }
  // Mails without a Message-ID would all pass for copies of each other.
  message_ids.erase("");
  found.asked = message_ids;
  for (const std::string& message_id : message_ids) {
    std::vector<int64_t> ids;
    entity::MailMetas copies;
    if (!provider->GetMailIdsByMessageId(message_id, &ids) || ids.size() < 2 || ids.size() > kMostCopies) continue;
    if (!provider->GetMailMetasByIds(ids, &copies)) continue;
    std::erase_if(copies, [storage](const entity::MailMetaPtr& mail) {
      return !mail->BelongsToServer() || !IsListed(storage, mail->Mailbox);
    });
    const auto has_id = [](const entity::MailMetaPtr& mail) { return storage::IsValidRemoteId(mail->RemoteId); };
    // Of two copies, one with a valid server id and one without, the Message-ID goes to moving and
    // no place is added. Of three with one id lacking, it goes to moving and the two others are
    // asked for.
    if (copies.size() > 1 && !std::ranges::all_of(copies, has_id)) found.moving.insert(message_id);
    if (std::ranges::count_if(copies, has_id) < 2) continue;
    for (const entity::MailMetaPtr& mail : copies) {
      if (has_id(mail)) found.places.push_back({mail->LocalId, mail->Mailbox, mail->RemoteId});
    }
  }
  return found;
}

// Nearly always this tells which mails have gone.
void OldCopies::DoListFolders(std::set<std::string> folders) {
  // Each call takes one folder out and its callback goes on with the rest, so they are listed one
  // after another. When none is left, or there was none, the store is searched again.
  if (folders.empty()) {
    has_listed_ = true;
    return DoFindCopies();
  }
  const std::string folder = folders.extract(folders.begin()).value();
  ListNewMails(
      cache::GetMailboxById(account_, folder), {}, kAllMails, kBackground,
      weak_.Bind([this, folders](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
        // A logic error is taken to mean that the folder is gone, which does not keep the others
        // from being listed. Other errors end the run.
        const bool is_folder_gone = error && error->category == shared::Error::kLogic;
        error && !is_folder_gone ? End(error) : DoListFolders(folders);
      }));
}

void OldCopies::DoAsk(const std::vector<storage::ServerPlace>& places) {
  // The callback needs no weak binding: finder_ is a member and is silent once destroyed.
  finder_.Run(account_, places, [this](const shared::ErrorPtr& error, const MailFinder::Answer& answer) {
    error ? End(error) : DoRemove(answer);
  });
}

void OldCopies::DoRemove(const MailFinder::Answer& answer) {
  if (answer.missing.empty()) return End(nullptr);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_, answer] { return SelectOldCopies(account, answer); },
      weak_.Bind([this](const std::vector<storage::ServerPlace>& old) {
        if (!old.empty()) {
          LOG(INFO) << "Exchange.Mails that had gone without a word: " << old.size();
          later_.merge(checking_);  // what the user is changing stays, and is looked at with the next listing
        }
        RemoveMissingMails(account_, old, weak_.Bind([this](const shared::ErrorPtr& error) { End(error); }));
      }));
  if (!posted) End(nullptr);
}

void OldCopies::End(const shared::ErrorPtr& error) {
  const mail::Meaning meaning = mail::MeaningOf(error);
  const bool is_later = meaning == mail::Meaning::kNoConnection || meaning == mail::Meaning::kLater;
  is_running_ = false;
  // Without a connection, or when the server puts it off, the batch goes back to waiting_ and
  // rests until the next Look. Otherwise it is dropped, and the next batch of at most 1000 starts
  // at once.
  if (is_later) waiting_.merge(checking_);
  checking_.clear();
  if (!is_later && !waiting_.empty()) Begin();
}

}  // namespace qx
