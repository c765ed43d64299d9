/*
 * Finds where a stored mail lies on the server, fetches its body there, and lists the folder when
 * the mail seems to be gone or still waits for its server id. Lookups run on QX_DB and answer
 * through weak_; the fetch goes through CollectionSync. After a listing the search begins again
 * from the store, and has_listed_ keeps it from going round more than once.
 */
#include "engine/exchange/fetch_item.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/server_place.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

constexpr int kNotFound = 8;  // a status of the mail

// Some servers have no other answer for a mail that is gone.
bool MayBeGone(const shared::ErrorPtr& error) {
  return error->domain == "Exchange Http Error" && error->code == 501;
}

}  // namespace

void FetchItem::Run(const entity::MailKey& mail, int priority, Callback done) {
  mail_ = mail;
  priority_ = priority;
  done_ = std::move(done);
  DoFindPlace();
}

bool FetchItem::RaisePriority(int priority) {
  // Hurry does not depend on the comparison below: with priority_ already at kUserWaits, another
  // such call still hurries the command but returns false.
  if (priority >= kUserWaits) sync_.Hurry();  // also when the user comes back to it
  if (priority <= priority_) return false;
  priority_ = priority;
  return true;
}

void FetchItem::DoFindPlace() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mail = mail_] { return FindServerPlace(mail); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
  if (!posted) done_(MakeNoAccountError("qx::FetchItem"), nullptr);
}

void FetchItem::DidFindPlace(const storage::ServerPlace& place) {
  if (storage::IsValidRemoteId(place.remote_id)) return DoFetch(place);
  // A mail that has no server id and waits for none, or has none even after a listing, is reported
  // as not on the server.
  if (!WaitsForRemoteId(place) || has_listed_) return done_(nullptr, nullptr);
  List(place.mailbox, [this] { DoFindPlace(); });
}

void FetchItem::DoFetch(const storage::ServerPlace& place) {
  const auto message = std::make_shared<std::string>(), id = std::make_shared<std::string>();
  CollectionSync::Job job{.mailbox = cache::GetMailboxById(mail_.account_id, place.mailbox)};
  job.mailbox.account_id = mail_.account_id;
  job.mailbox.Id = place.mailbox;
  job.mode = as::SyncRequestSerializer::kFetch;
  job.urgent = priority_ >= kUserWaits;
  job.fill = [id, mail = mail_.mail_id, mailbox = place.mailbox](auto* storage, as::SyncCollection* wanted) {
    storage::ServerPlace now;
    // The place was read before this job is filled, and the mail may have moved since. So its id
    // is read again, and the job is refused when the folder is no longer the one it was made for.
    if (!storage::GetServerPlace(storage, mail, &now) || now.mailbox != mailbox) return false;
    *id = now.remote_id;
    wanted->server_ids = {*id};
    return true;
  };
  job.store = [message, id](auto*, as::SyncCollectionResult* answer) {
    const auto found = std::ranges::find(answer->added, *id, &as::AddSyncItem::server_id);
    if (found != answer->added.end()) *message = std::move(found->body_data);
    return true;
  };
  sync_.Run(std::move(job), weak_.Bind([this, mailbox = place.mailbox, message](const shared::ErrorPtr& error) {
    DidFetch(mailbox, error, message);
  }));
}

void FetchItem::DidFetch(const std::string& mailbox, const shared::ErrorPtr& error,
                         const std::shared_ptr<std::string>& message) {
  // A status of 8 or an HTTP 501 may mean that the mail is gone, as may an answer without a body;
  // these go on to the listing. Any other error ends the fetch.
  if (error && !MayBeGone(error) && error->code != kNotFound) return done_(error, nullptr);
  if (!error && !message->empty()) return done_(nullptr, message);
  if (has_listed_) return done_(error, nullptr);
  LOG(WARNING) << "Exchange.Mail " << mail_.mail_id << " may have been deleted on the server.";
  List(mailbox, [this] { DoFindPlace(); });
}

// Who is not there any more leaves the store with that.
void FetchItem::List(const std::string& mailbox, std::function<void()> then) {
  // Set before the listing starts, so that a second empty answer ends the work: fetch, list, fetch
  // again, then null for both.
  has_listed_ = true;
  ListNewMails(
      cache::GetMailboxById(mail_.account_id, mailbox), {}, kAllMails, priority_,
      weak_.Bind([this, then = std::move(then)](const shared::ErrorPtr& error, const entity::MailMetas&,
                                                const ListMailResult&) { error ? done_(error, nullptr) : then(); }));
}

}  // namespace qx
