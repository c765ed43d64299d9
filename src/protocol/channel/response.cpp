#include "protocol/channel/response.h"

#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace xqp {
namespace {

constexpr size_t kLongestBody = 256 << 20;  // as over HTTP

}  // namespace

Response::Response(bool keep_in_memory) : keep_in_memory_(keep_in_memory) {}

Response::~Response() = default;

bool Response::OpenFile(const std::string& path) {
  file_ = std::make_unique<platform::File>();
  write_failed_ = !platform::CreateFolder(platform::FolderOf(path)) || !file_->Open(path, platform::File::kCreate);
  if (write_failed_) file_.reset();
  return !write_failed_;
}

bool Response::Accept(const PU& unit) {
  status_ = unit.status.value_or(0);
  success_ = !unit.status || *unit.status == 200;
  if (!success_) LOG(ERROR) << "XQP response failure, code " << status_;
  return success_;
}

bool Response::Store(const std::string& body) {
  if (keep_in_memory_) {
    if (body_.size() + body.size() > kLongestBody) {
      LOG(ERROR) << "XQP response is too long";
      return success_ = false;
    }
    body_ += body;
  } else if (file_ && !write_failed_) {
    write_failed_ = !file_->Write(body);
  }
  received_ += static_cast<int64_t>(body.size());
  return true;
}

bool Response::OnUnit(const PU& unit) {
  if (!Accept(unit)) return false;
  if (unit.headers.empty() && unit.body.empty() && !MayBeEmpty()) {
    LOG(ERROR) << "XQP response says nothing";
    return success_ = false;
  }
  finished_ = true;
  if (unit.body.empty()) return true;
  if (!Store(unit.body)) return false;
  if (progress_) progress_(received_, true);
  return true;
}

bool Response::OnChunkedUnit(const PU& unit) {
  if (!Accept(unit)) return false;
  const uint8_t status = unit.GetChunkStatus();
  if (status > static_cast<uint8_t>(ChunkStatus::kLast)) {
    LOG(ERROR) << "XQP response unknown chuncked status flag";
    return success_ = false;
  }
  if (!Store(unit.body)) return false;
  finished_ = success_ = status == static_cast<uint8_t>(ChunkStatus::kLast);
  if (progress_) progress_(received_, finished_);
  return true;
}

std::shared_ptr<JsonResult> Response::GetResult() {
  if (!success_) return MakeError(kResponseErrorDomain, status_);
  CloseFile();
  return NewResult();
}

std::shared_ptr<JsonResult> Response::MakeError(const std::string& domain, int32_t code) {
  CloseFile();
  auto result = NewResult();
  result->success = false;
  result->error_domain = domain;
  result->error_code = code;
  return result;
}

void Response::CloseFile() {
  if (file_ && !file_->Close()) write_failed_ = true;
  file_.reset();
}

}  // namespace xqp
