#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "platform/sockets/dns.h"
#include "platform/sockets/tcp_stream.h"
#include "protocol/channel/proxy_negotiation.h"
#include "protocol/channel/unit_codec.h"

namespace xqp {

class KeyStore;

// How getting a channel has ended.
enum AcquireCode : int32_t {
  kAcquired = 0,
  kTcpFailed = 1,  // or there are no channels any more
  kConnectTimedOut = 2,
  kKeyExchangeFailed = 3,
  kNotLocated = 4,
  kDnsFailed = 5,
  kProxyRefused = 6,
  kNoChannel = 7,  // that may be used, and none may be made
};

struct ChannelConfig {
  std::string host;
  uint16_t port = 0;
  int64_t read_timeout_ms = 60'000, write_timeout_ms = 60'000;  // without a byte; each unit that is sent begins anew
  std::shared_ptr<const proxy::CustomProxy> proxy;              // null: none
};

// Expires when nothing has happened for a time.
class IdleTimer {
 public:
  void Start(int64_t ms, platform::Task expired);
  void Restart();  // something has happened
  void Stop() { timer_.Stop(); }

 private:
  void Wait();

  platform::Timer timer_;
  platform::Task expired_;
  int64_t ms_ = 0, last_ = 0;
};

// One connection of the channel: finds the server, gets past the proxy, agrees on a key, then carries units both ways.
// With a proxy nothing is asked or reached but by it. QX_MAIL. Its user may destroy it in any call.
class Transport {
 public:
  class User {
   public:
    virtual void OnConnect(int32_t code) = 0;  // an AcquireCode; once
    virtual void OnError(int32_t code) = 0;    // a ChannelError, after it was connected; nothing more comes
    virtual void OnWriteDone(uint16_t serial_id) = 0;
    virtual void OnUnit(const PU& unit) = 0;

   protected:
    ~User() = default;
  };

  Transport(KeyStore* keys, ChannelConfig config, User* user);

  void Open();
  bool SendPU(PU unit);  // false: it cannot be written as it is, or the connection has ended
  void Close();          // the user hears nothing more
  bool IsClosed() const { return state_ == State::kClosed; }
  bool IsIpv6() const { return is_ipv6_; }
  bool IsStale() const;  // it should have ended long ago: the computer has slept

 private:
  enum class State { kConnecting, kNegotiating, kExchangingKeys, kOpen, kClosed };

  // The steps, in the order in which they run.
  void FindAddress(const std::string& host);
  void DidFindAddress(const std::vector<platform::HostAddress>& addresses);
  void Connect(const std::string& address);
  void DidConnect(const std::string& error);
  void Negotiate(std::string_view data);
  void ExchangeKeys();
  void DidExchangeKeys(const PU& unit);

  void DidRead(std::string_view data, const std::string& error);
  void TakeUnits(std::string_view data);
  void Write(const std::string& bytes, std::optional<uint16_t> serial_id);
  void WriteGathered();
  void DidWrite(const std::vector<uint16_t>& serial_ids, const std::string& error);
  void Fail(int32_t acquire_code);  // before it is open
  void Break(int32_t channel_error);

  KeyStore* const keys_;
  const ChannelConfig config_;
  User* const user_;
  State state_ = State::kConnecting;
  bool is_ipv6_ = false;
  std::optional<ProxyNegotiation> negotiation_;
  std::string proxy_answer_;
  int key_updates_ = 0;
  std::optional<platform::crypto::Cipher> cipher_;
  PUDecoder decoder_;
  platform::TcpStream stream_;
  std::string gathered_;  // what this turn of the loop has to say goes out in one piece
  std::vector<uint16_t> gathered_units_;
  platform::Timer connecting_;
  IdleTimer reading_, writing_;
  int writes_ = 0;            // that are not done
  int64_t last_traffic_ = 0;  // NowMs
  platform::WeakBinder weak_;
};

}  // namespace xqp
