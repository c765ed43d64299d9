#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "protocol/channel/channel_key.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/channel/transport.h"

namespace xqp {

class Request;

// A connection with the requests that wait on it. Made by the session manager, which hears when it may be free and when
// it has ended. QX_MAIL.
class Channel final : public PUIODispatcher, public std::enable_shared_from_this<Channel>, private Transport::User {
 public:
  struct Events {
    std::function<void(int id)> released, closed;
  };
  Channel(int id, ChannelKey key, ChannelConfig config, KeyStore* keys, Events events);

  void Open(std::function<void(int32_t code)> done);  // an AcquireCode, later
  void AddRequestService(const std::shared_ptr<Request>& request);
  void RemoveRequest(uint16_t serial_id);
  // Its answer is still to come, and would hold up what is asked next: the channel ends, unless others use it, too.
  void AbandonRequest(uint16_t serial_id);
  bool SendPU(PU unit) { return transport_.SendPU(std::move(unit)); }
  void Close();  // who waits is told that it was closed

  const ChannelKey& key() const { return key_; }
  bool IsClosed() const { return transport_.IsClosed(); }
  bool IsIpv6() const { return transport_.IsIpv6(); }
  bool IsStale() const { return transport_.IsStale(); }

 private:
  void OnConnect(int32_t code) override;
  void OnError(int32_t code) override;
  void OnWriteDone(uint16_t serial_id) override { SendDispatch(serial_id); }
  void OnUnit(const PU& unit) override { Dispatch(unit); }
  void End(int32_t code);

  const int id_;
  const ChannelKey key_;
  const std::string server_;  // for the log
  const Events events_;
  Transport transport_;
  std::function<void(int32_t code)> opened_;
};

}  // namespace xqp
