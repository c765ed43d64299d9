/*
 * Compares a listing with the mails stored here, so that a mail from before takes the id that the
 * server uses now. A message stored under its id counts at once; for others the second id leads to
 * noted ids, by which FindImported looks before it tries date and Message-ID. A mail found so gets
 * the new id, also in its queued changes, and is marked for reconciling. One transaction covers
 * the whole listing.
 */
#include "engine/webmail/imported_mails.h"

#include <algorithm>

#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"
#include "storage/mail/uid_providers.h"

namespace qx {
namespace {

// 0: there is none.
int64_t FindImported(storage::AccountStorage* storage, const ListedIds& message, const std::set<std::string>& ids) {
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  entity::MailMetas mails;
  provider->GetMailMetasByRemoteIds("", {ids.begin(), ids.end()}, storage::RowScope::kLive, &mails);
  if (!mails.empty()) return mails.front()->LocalId;
  storage::FindCopies(storage, {.OrigDate = message.date, .MessageId = message.message_id}, message.mailbox, &mails);
  // A copy that still has an id of its own is left alone.
  const auto found = std::ranges::find_if(mails, [](const entity::MailMetaPtr& mail) {
    return mail->Imported != entity::kNotImported && mail->RemoteId == entity::kIdLost;
  });
  return found == mails.end() ? 0 : (*found)->LocalId;
}

// With what the user has done to it meanwhile.
bool GiveId(storage::AccountStorage* storage, int64_t mail, const std::string& id) {
  // Queued changes name the mail's place on the server, so they need the new id as well; one
  // failed update makes the result false.
  std::vector<entity::SyncInfo> queued;
  return storage->mailmeta_provider()->SetRemoteId(mail, id) && storage->sync_provider()->ReadByMail(mail, &queued) &&
         std::ranges::all_of(queued, [&](entity::SyncInfo& change) {
           change.RemoteId = id;
           return storage->sync_provider()->UpdatePlace(change);
         });
}

}  // namespace

KnownMessages BindImportedMails(int64_t account, const std::vector<ListedIds>& listed) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  KnownMessages known;
  if (!storage) return known;
  const auto bind = [&](const ListedIds& message) {
    entity::MailMetas stored;
    if (!storage->mailmeta_provider()->GetMailMetasByRemoteIds("", {message.id}, storage::RowScope::kLive, &stored)) {
      return false;
    }
    std::set<std::string> ids;
    if (stored.empty() && !storage->rorav_uid_provider()->GetIds(message.second_id, &ids)) {
      return false;
    }
    const int64_t mail = stored.empty() ? FindImported(storage, message, ids) : 0;
    if (!stored.empty() || mail != 0) {
      known.stored.insert(message.id);
    } else if (!ids.empty()) {
      // Ids are noted for it, but no mail was found.
      known.awaited.insert(message.id);
    }
    // Now it can be reconciled with the server's.
    return mail == 0 || (GiveId(storage, mail, message.id) &&
                         storage->mailmeta_provider()->SetImported({mail}, entity::kNotReconciled));
  };
  // The first failure ends the loop, and the caller gets two empty sets even if some ids were
  // already collected.
  if (!storage->ExecuteInTransaction([&] { return std::ranges::all_of(listed, bind); })) return {};
  return known;
}

}  // namespace qx
