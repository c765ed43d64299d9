#include "protocol/channel/request.h"

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "protocol/channel/channel.h"
#include "protocol/channel/session_manager.h"
#include "shared/thread_manager.h"

namespace xqp {
namespace {

std::string NewTraceId() {
  static const std::string process =
      platform::crypto::ToHex(platform::crypto::Hash(platform::crypto::HashKind::kSha1, platform::NewGuid()), true)
          .substr(0, 7);
  static std::atomic<uint32_t> count = 0;
  return process + "_" + std::to_string(count++);
}

ChannelError ToChannelError(int32_t acquire_code) {
  switch (acquire_code) {
    case kTcpFailed:
    case kKeyExchangeFailed:
    case kNotLocated:
      return kNoConnection;
    case kConnectTimedOut:
      return kTimedOut;
    case kDnsFailed:
      return kNoAddress;
    case kProxyRefused:
      return kProxyFailed;
    default:
      return kOtherChannelError;
  }
}

}  // namespace

Request::Request(const RequestParam& param)
    : param_(param), trace_id_(NewTraceId()), home_(platform::TaskRunner::Current()) {}

Request::~Request() = default;

void Request::Start(const std::string& host, Callback callback) {
  callback_ = std::move(callback);
  const ChannelKey key = {param_.user_key, param_.service, param_.second_key};
  const auto self = shared_from_this();
  const bool accepted = SessionManager::GetInstance()->AcquireChannel(
      key, param_.acquire_flags, host,
      [self](const std::shared_ptr<Channel>& channel, int32_t code) { self->DidAcquireChannel(channel, code); });
  if (!accepted) DidPUError(kNoConnection);
}

void Request::DidAcquireChannel(const std::shared_ptr<Channel>& channel, int32_t code) {
  if (code != kAcquired) {
    LOG(ERROR) << "XQP channel add request failure.";
    return DidPUError(ToChannelError(code));
  }
  if (IsCancelled()) return;  // its answer is given; the channel is free for the next
  VLOG(2) << "XQP channel add request success.";
  channel_ = channel;
  channel->AddRequestService(shared_from_this());
}

void Request::OnScheduled(uint16_t serial_id) {
  serial_id_ = serial_id;
  if (IsCancelled()) return;  // AbandonRequest comes
  if (!response_->IsKeptInMemory()) response_->OpenBodyFile(BodyFilePath());
  PrepareBody();
  Send();
}

void Request::Send() {
  if (state_ != State::kRunning) return;
  const auto channel = channel_.lock();
  if (!channel || channel->IsClosed()) {
    LOG(ERROR) << "XQP channel close in request send.";
    return DidPUError(kChannelClosed);
  }
  PU unit;
  unit.service = static_cast<uint16_t>(param_.service);
  unit.command = Command();
  unit.serial_id = serial_id_;
  FillPUHeader(&unit);
  unit.AddHeader(ExtHeader::kTraceId, trace_id_);
  FillPUBody(&unit);
  if (state_ != State::kRunning) return;  // the body could not be read
  AddChunkHeader(&unit);
  if (!channel->SendPU(std::move(unit))) DidPUError(kOtherChannelError);
}

void Request::AddServiceHeader(PU* unit) const {
  if (param_.service == kMailService) unit->AddHeader(ExtHeader::kWebmail, HeaderUint32(1));
}

void Request::AddChunkHeader(PU* unit) {
  const bool first = chunk_state_ == ChunkState::kNone;
  if (HasMoreChunks()) {
    chunk_state_ = first ? ChunkState::kFirst : ChunkState::kMiddle;
  } else if (first) {
    return;
  } else {
    chunk_state_ = ChunkState::kLast;
  }
  unit->chunked = true;
  const ChunkStatus status = chunk_state_ == ChunkState::kFirst    ? ChunkStatus::kFirst
                             : chunk_state_ == ChunkState::kMiddle ? ChunkStatus::kFollowing
                                                                   : ChunkStatus::kLast;
  unit->AddHeader(ExtHeader::kChunkStatus, HeaderByte(static_cast<uint8_t>(status)));
}

void Request::OnSent() {
  if (state_ != State::kRunning) return;
  if (HasMoreChunks()) {  // in its turn: what other lines have to say would wait for several of them
    shared::PostTaskToMail([self = shared_from_this()] { self->Send(); });
    return;
  }
  if (!(param_.acquire_flags & kCloseAfterSend)) return;
  LOG(INFO) << "XQP channel manual close.";
  const auto channel = channel_.lock();
  DidComplete(RequestStatus::kSuccess, std::make_shared<JsonResult>());  // to be sent was all that it wanted
  if (channel) channel->Close();
}

void Request::OnReceive(const PU& unit) {
  if (state_ != State::kRunning) return;
  if (!response_->OnPU(unit)) return DidComplete(RequestStatus::kFailed, response_->GetResult());
  if (!response_->IsFinished()) return;
  auto result = response_->GetResult();
  const RequestStatus status = result->success ? RequestStatus::kSuccess : RequestStatus::kFailed;
  DidComplete(status, std::move(result));
}

void Request::Fail(const std::string& domain, int32_t code) {
  DidComplete(RequestStatus::kFailed, response_->MakeError(domain, code));
}

void Request::DidPUError(int32_t code) {
  Fail(kChannelErrorDomain, code);
}

bool Request::Cancel() {
  State expected = State::kRunning;
  if (!state_.compare_exchange_strong(expected, State::kCancelled)) {
    if (expected == State::kCancelled) LOG(ERROR) << "XQP request can't cancel twice!";
    return false;
  }
  LOG(INFO) << "XQP request cancel.";
  const auto answer = [self = shared_from_this()] {
    self->Report(RequestStatus::kCancelled, self->response_->GetResult());
    const auto channel = self->channel_.lock();
    if (channel && self->serial_id_ != 0) channel->AbandonRequest(self->serial_id_);
  };
  if (!shared::PostTaskToMail(answer)) answer();
  return true;
}

void Request::DidComplete(RequestStatus status, std::shared_ptr<JsonResult> result) {
  State expected = State::kRunning;
  if (!state_.compare_exchange_strong(expected, State::kFinished)) return;
  Report(status, std::move(result));
  if (const auto channel = channel_.lock()) channel->RemoveRequest(serial_id_);
}

void Request::Report(RequestStatus status, std::shared_ptr<JsonResult> result) {
  result->description = Describe();
  if (status == RequestStatus::kFailed) {
    LOG(ERROR) << "XQP Request failure, result " << status << ", domain " << result->error_domain << ", code "
               << result->error_code << ", trace [" << result->description << "]";
  }
  if (!callback_) return;
  auto answer = [callback = std::move(callback_), status, result = std::move(result)] { callback(status, result); };
  if (home_) {
    home_->Post(std::move(answer));
  } else {
    answer();
  }
}

std::string Request::Describe() const {
  return "trace_id: " + trace_id_;
}

}  // namespace xqp
