#include "protocol/channel/pu_io_dispatcher.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "platform/base/log.h"
#include "protocol/channel/channel_key.h"

namespace xqp {

uint16_t PUIODispatcher::Schedule(std::shared_ptr<PUIOHandler> handler) {
  if (!handler) {
    LOG(ERROR) << "IO dispatcher can't schedule null handler";
    return 0;
  }
  std::erase_if(handlers_, [](const auto& entry) { return entry.second.handler.expired(); });
  if (handlers_.size() >= std::numeric_limits<uint16_t>::max()) {
    LOG(ERROR) << "Too many requests wait on one channel";
    return 0;
  }
  do {
    ++last_serial_id_;
  } while (last_serial_id_ == 0 || handlers_.contains(last_serial_id_));  // 0 is that of pushes
  const uint16_t serial_id = last_serial_id_;
  handlers_[serial_id] = {handler, handler->IsKeptAlive() ? handler : nullptr};
  handler->OnScheduled(serial_id);
  return serial_id;
}

void PUIODispatcher::Dispatch(const PU& unit) {
  const bool is_push = unit.service == kPushService && unit.serial_id == 0;
  const auto found = handlers_.find(unit.serial_id);
  const auto handler = is_push                    ? push_handler_.lock()
                       : found == handlers_.end() ? nullptr
                                                  : found->second.handler.lock();
  if (!handler) {
    if (unit.service != kPushService) {
      LOG(ERROR) << "Dispatch handler NOT found, pu " << unit.serial_id << ", service " << unit.service;
    }
  } else if (unit.damaged) {
    if (!is_push) RemoveDispatch(unit.serial_id);
    handler->DidPUError(kUndecodable);
  } else {
    handler->OnReceive(unit);
  }
}

void PUIODispatcher::SendDispatch(uint16_t serial_id) {
  const auto found = handlers_.find(serial_id);
  if (const auto handler = found == handlers_.end() ? nullptr : found->second.handler.lock()) return handler->OnSent();
  VLOG(2) << "XQP SendDispatch, but handler has been release, serial_id " << serial_id;
}

bool PUIODispatcher::RemoveDispatch(uint16_t serial_id) {
  VLOG(2) << "XQP RemoveDispatch with id " << serial_id;
  handlers_.erase(serial_id);
  return handlers_.empty();
}

bool PUIODispatcher::IsIdle() const {
  return std::ranges::all_of(handlers_, [](const auto& entry) { return entry.second.handler.expired(); });
}

void PUIODispatcher::OnChannelError(int32_t code) {
  std::vector<std::shared_ptr<PUIOHandler>> waiting;
  for (const auto& [serial_id, entry] : handlers_) waiting.push_back(entry.handler.lock());
  waiting.push_back(push_handler_.lock());
  handlers_.clear();
  for (const auto& handler : waiting) {
    if (handler) handler->DidPUError(code);
  }
}

}  // namespace xqp
