#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "protocol/channel/protocol_unit.h"

namespace xqp {

// What becomes of a request when its channel fails: the code of `kChannelErrorDomain`.
enum ChannelError : int32_t {
  kNoConnection = 1,  // refused, no key agreed on, nobody knows the address, or the channel has ended
  kTimedOut = 2,
  kUndecodable = 3,  // the answer
  kChannelClosed = 4,
  kNoAddress = 6,  // of the host or the proxy
  kProxyFailed = 7,
  kOtherChannelError = 8,
};
inline constexpr char kChannelErrorDomain[] = "XQPChannelErrorDomain";

// Gets the units of one serial id, or the pushes. QX_MAIL.
class PUIOHandler {
 public:
  virtual ~PUIOHandler() = default;
  virtual void OnScheduled(uint16_t) {}
  virtual void OnReceive(const PU& unit) = 0;
  virtual void OnSent() {}
  virtual void DidPUError(int32_t code) = 0;          // a ChannelError; nothing more comes from that channel
  virtual bool IsKeptAlive() const { return false; }  // by the dispatcher, as long as it is registered
};

// Brings each received unit to who waits for it. The base of every channel. QX_MAIL.
class PUIODispatcher {
 public:
  virtual ~PUIODispatcher() = default;

  uint16_t Schedule(std::shared_ptr<PUIOHandler> handler);  // its serial id; 0: refused
  void Dispatch(const PU& unit);
  void SendDispatch(uint16_t serial_id);    // the unit of this request is written
  bool RemoveDispatch(uint16_t serial_id);  // true: no handler is left
  bool IsIdle() const;
  void OnChannelError(int32_t code);  // fails all that wait, pushes too
  void SetPushHandler(std::weak_ptr<PUIOHandler> handler) { push_handler_ = std::move(handler); }

 private:
  struct Entry {
    std::weak_ptr<PUIOHandler> handler;
    std::shared_ptr<PUIOHandler> kept;
  };
  uint16_t last_serial_id_ = 0;
  std::map<uint16_t, Entry> handlers_;
  std::weak_ptr<PUIOHandler> push_handler_;
};

}  // namespace xqp
