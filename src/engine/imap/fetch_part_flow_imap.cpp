/*
 * Downloads one attachment into the receive directory of its account and reports its progress.
 * DoFetchPart checks place and part and starts the operation, and DidFetchPart completes the flow
 * or, once, seeks the UID and begins again with FindAttachment.
 */
#include "engine/imap/fetch_part_flow_imap.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/imap/seek_remote_id.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "storage/account/account_path_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchPartFlowIMAP";

}  // namespace

FetchPartFlowIMAP::~FetchPartFlowIMAP() {
  if (operation_) operation_->Cancel();
}

void FetchPartFlowIMAP::Cancel() {
  // Emptied before the call, so that the destructor does not cancel the same operation again.
  if (const auto operation = std::exchange(operation_, nullptr)) operation->Cancel();
  FetchPartFlow::Cancel();
}

void FetchPartFlowIMAP::DoFetchPart() {
  if (WaitsForRemoteId(place()) && !sought_) return Seek();
  const auto* const part = dynamic_cast<const entity::IMFMailAttachment*>(&attachment());
  if (!part || part->RemoteId.empty() || !storage::IsValidRemoteId(place().remote_id)) {
    return FetchComplete("", shared::MakeLogicError(0, kName, "The attachment is not on the server."));
  }
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(key().account_id);
  if (!info) return FetchComplete("", MakeNoAccountError(kName));
  const mime::TransferEncoding encoding = mime::ParseTransferEncoding(part->TransferEncoding);
  operation_ = std::make_shared<mail::IMAPFetchContentOperation>(info, operations_.priority());
  operation_->SetFolder(place().mailbox, place().uid_validity);
  operation_->SetUID(storage::ParseUid(place().remote_id));
  operation_->SetPartId(part->RemoteId);
  operation_->SetEncoding(encoding);
  operation_->SetTargetFolder(storage::AccountPathProvider::GetInstance()->GetReceiveDir(key().account_id));
  operation_->SetProgressCallback(weak_.Bind([this, encoding](uint64_t done, uint64_t) {
    // Base64 makes 4 characters of 3 bytes, and line breaks come on top: a line of 78 characters
    // with its break has 57 bytes, about 73 percent. So 1000 received count as 730.
    SetProgress(static_cast<int64_t>(encoding == mime::TransferEncoding::Base64 ? done * 73 / 100 : done));
  }));
  operation_->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, const mail::ContentResult& result) { DidFetchPart(error, result); }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation_);
}

void FetchPartFlowIMAP::DidFetchPart(const shared::ErrorPtr& error, const mail::ContentResult& part) {
  // Dropped first: the operation is over, and Seek may lead to a new one.
  operation_ = nullptr;
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && !sought_) return Seek();
  if (error) LOG(ERROR) << "Error Fetch mail part. Attachment " << key().attachment_id << ": " << error;
  FetchComplete(part.path, error);
}

void FetchPartFlowIMAP::Seek() {
  sought_ = true;
  SeekRemoteId(key().account_id, place(), operations_.priority(), weak_.Bind([this] { FindAttachment(); }));
}

}  // namespace qx
