#include "protocol/rorav/transfers.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace rorav {

using shared::Json;

GetMessageDataRequest::GetMessageDataRequest(const GetMessageDataParam& param)
    : MailRequest("xqpm:getMessageData", param), mid_(param.mid), folder_(param.folder), part_(param.part) {}

std::string GetMessageDataRequest::GetBody() const {
  Json body = Json::Object{{"offset", 0}};
  if (!mid_.empty()) body.Set("mid", mid_);
  if (part_ != 0) body.Set("part", static_cast<int32_t>(part_));
  return shared::JsonWrite(body);
}

std::string GetMessageDataRequest::BodyFilePath() const {
  std::string name = "m-" + mid_ + "-p-" + std::to_string(part_);
  std::ranges::replace_if(
      name, [](char letter) { return letter == ':' || letter == '/' || letter == '\\'; }, '-');
  return platform::JoinPath(folder_, name);
}

void GetMessageDataResponseSerializer::OpenBodyFile(const std::string& path) {
  path_ = path;
  OpenFile(path);
}

std::shared_ptr<xqp::JsonResult> GetMessageDataResponseSerializer::GetResult() {
  auto result = std::static_pointer_cast<MessageDataResult>(MailResponseSerializer::GetResult());
  if (result->success) result->data = IsKeptInMemory() ? TakeBody() : HasWrittenAll() ? path_ : "";
  if (!result->success || !result->data.empty()) return result;
  LOG(ERROR) << "RORAV GetMessageData result empty.";
  return MakeError(kMailErrorDomain, kUnknownFailure);
}

void GetMessageDataResponseSerializer::DeleteFile() {
  if (!path_.empty()) platform::DeletePath(path_, false);
}

ComposeMIMERequest::ComposeMIMERequest(const ComposeWithMIMEParam& param)
    : MailRequest("xqpm:composeWithMime", param),
      options_(ComposeWithMIMEOptions(param.data)),
      progress_(param.progress),
      message_(param.data.message),
      size_(static_cast<int64_t>(message_->size())) {
  message_->Rewind();
}

void ComposeMIMERequest::FillPUBody(xqp::PU* unit) {
  if (progress_) progress_(sent_, size_);
  std::string piece(kChunkSize, '\0');
  size_t filled = 0;
  ptrdiff_t count = 1;
  while (count > 0 && piece.size() - filled >= 2) {
    count = message_->Read(piece.data() + filled, piece.size() - filled);
    if (count > 0) filled += count;
  }
  if (count < 0 || filled == 0) {
    LOG(ERROR) << "The message cannot be read to its end.";
    return Fail(kMailErrorDomain, kUnknownFailure);
  }
  piece.resize(filled);
  unit->body = std::move(piece);
  sent_ += static_cast<int64_t>(filled);
}

UploadAttachRequest::UploadAttachRequest(const UploadAttachParam& param)
    : MailRequest("xqp:uploadAttach", param),
      path_(param.path),
      compose_id_(param.compose_id),
      attachment_id_(param.attachment_id),
      size_(param.size),
      progress_(param.progress) {}

void UploadAttachRequest::PrepareBody() {
  if (file_.Open(path_, platform::File::kRead) && file_.size() == size_) return;
  LOG(ERROR) << "Attachment's size must same.";
  Fail(kMailErrorDomain, kUnknownFailure);
}

std::string UploadAttachRequest::GetCookie() const {
  return shared::JsonWrite(
      Json::Object{{"offset", Json::Number(sent_)}, {"composeId", compose_id_}, {"attachmentId", attachment_id_}});
}

void UploadAttachRequest::FillPUBody(xqp::PU* unit) {
  if (progress_) progress_(sent_, size_);
  unit->body.resize(std::min<int64_t>(kChunkSize, size_ - sent_));
  if (file_.ReadAt(sent_, unit->body.data(), unit->body.size()) != static_cast<int64_t>(unit->body.size())) {
    LOG(ERROR) << "Attachment has become shorter.";
    return Fail(kMailErrorDomain, kUnknownFailure);
  }
  sent_ += unit->body.size();
}

}  // namespace rorav
