#include "protocol/channel/channel.h"

#include "platform/base/log.h"
#include "protocol/channel/request.h"

namespace xqp {

Channel::Channel(int id, ChannelKey key, ChannelConfig config, KeyStore* keys, Events events)
    : id_(id),
      key_(std::move(key)),
      server_(config.host + ":" + std::to_string(config.port)),
      events_(std::move(events)),
      transport_(keys, std::move(config), this) {}

void Channel::Open(std::function<void(int32_t code)> done) {
  opened_ = std::move(done);
  transport_.Open();
}

void Channel::OnConnect(int32_t code) {
  std::exchange(opened_, {})(code);
}

void Channel::AddRequestService(const std::shared_ptr<Request>& request) {
  VLOG(2) << "XQP channel(" << id_ << ") add reques service " << key_.service;
  Schedule(request);
}

void Channel::RemoveRequest(uint16_t serial_id) {
  if (RemoveDispatch(serial_id)) events_.released(id_);
}

void Channel::AbandonRequest(uint16_t serial_id) {
  const bool is_last = RemoveDispatch(serial_id);
  if (is_last && !key_.IsShared()) Close();
}

void Channel::Close() {
  if (IsClosed()) return;
  transport_.Close();
  End(kChannelClosed);
}

void Channel::OnError(int32_t code) {
  if (code != kTimedOut) {
    LOG(WARNING) << "XQP error. Channel " << id_ << ", type " << key_.service << ", " << server_ << ", code " << code;
  }
  End(code);
}

void Channel::End(int32_t code) {
  const auto self = shared_from_this();
  OnChannelError(code);
  events_.closed(id_);
}

}  // namespace xqp
