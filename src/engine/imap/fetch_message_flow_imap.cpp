/*
 * Downloads a whole mail into the receive directory of its account. DoFetch looks up its place on
 * the server, DidFindPlace starts the job, and DidFetch hands over the path; Seek may lead back to
 * DoFetch once.
 */
#include "engine/imap/fetch_message_flow_imap.h"

#include "engine/imap/seek_remote_id.h"
#include "engine/server_ids/server_place.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"

namespace qx {

void FetchMessageFlowImap::DoFetch() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mail = mail_] { return FindServerPlace(mail); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
  if (!posted) FinishWith(MakeNoAccountError("qx::FetchMessageFlowImap"), {});
}

void FetchMessageFlowImap::DidFindPlace(const storage::ServerPlace& place) {
  place_ = place;
  if (WaitsForRemoteId(place) && !sought_) return Seek();
  // Not an error: the caller gets neither an error nor a path and has to look at both.
  if (!storage::IsValidRemoteId(place.remote_id)) return FinishWith(nullptr, {});
  job_.Run(mail_.account_id, {place.mailbox, place.uid_validity}, storage::ParseUid(place.remote_id), "",
           mime::TransferEncoding::Binary, storage::AccountPathProvider::GetInstance()->GetReceiveDir(mail_.account_id),
           weak_.Bind([this](const shared::ErrorPtr& error, const mail::ContentResult& message) {
             DidFetch(error, message.path);
           }));
}

void FetchMessageFlowImap::DidFetch(const shared::ErrorPtr& error, const std::string& path) {
  // The UID was of an older state of the folder, so it is sought anew. If this happens again, the
  // error goes to the caller.
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && !sought_) return Seek();
  FinishWith(error, {.path = path});
}

void FetchMessageFlowImap::Seek() {
  sought_ = true;
  SeekRemoteId(mail_.account_id, place_, priority_, weak_.Bind([this] { DoFetch(); }));
}

}  // namespace qx
