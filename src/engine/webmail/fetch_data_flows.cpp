#include "engine/webmail/fetch_data_flows.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/server_ids/server_place.h"
#include "platform/base/ids.h"
#include "platform/files/path.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"

namespace qx {
namespace {

// Of its own for each download: the files are named after the part, and several mails may want the same one.
std::string GetReceiveFolder(int64_t account) {
  return platform::JoinPath(storage::AccountPathProvider::GetInstance()->GetReceiveDir(account), platform::NewGuid());
}

}  // namespace

void FetchPartFlowRorav::DoFetchPart() {
  const auto* const file = dynamic_cast<const entity::RoravMailAttachment*>(&attachment());
  std::string mail = place().remote_id;
  int64_t part = file && file->RoravOwnedInfo ? file->RoravOwnedInfo->RemoteId : 0;
  if (file && file->RoravReferenceInfo) {  // a draft has it of another mail
    mail = file->RoravReferenceInfo->MailId;
    part = file->RoravReferenceInfo->RemoteOffset;
  }
  if (part == 0 || !storage::IsValidRemoteId(mail)) {
    return FetchComplete("",
                         shared::MakeLogicError(0, "qx::FetchPartFlowRorav", "The attachment is not on the server."));
  }
  rorav::Core::GetInstance()->GetMessageData(
      key().account_id, mail, part, GetReceiveFolder(key().account_id),
      weak_.Bind([this](int64_t done, int64_t) { SetProgress(done); }),
      weak_.Bind([this](const shared::ErrorPtr& error, const std::string& path) { FetchComplete(path, error); }));
}

void FetchMessageFlowRorav::DoFetch() {
  const auto fetch = [this](const storage::ServerPlace& place) {
    if (!storage::IsValidRemoteId(place.remote_id)) return FinishWith(nullptr, {});
    rorav::Core::GetInstance()->GetMessageData(
        mail_.account_id, place.remote_id, 0, GetReceiveFolder(mail_.account_id), {},
        weak_.Bind(
            [this](const shared::ErrorPtr& error, const std::string& path) { FinishWith(error, {.path = path}); }));
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mail = mail_] { return FindServerPlace(mail); }, weak_.Bind(fetch));
  if (!posted) FinishWith(MakeNoAccountError("qx::FetchMessageFlowRorav"), {});
}

}  // namespace qx
