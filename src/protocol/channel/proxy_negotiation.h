#pragma once

#include <cstdint>
#include <string>

#include "protocol/proxy/custom_proxy.h"

namespace xqp {

// What is said to a proxy so that it leads on to host:port. It knows no connection: bytes go in and out. Names are the
// proxy's to look up, so that nobody else hears of them; an older SOCKS4 proxy refuses them and leads to addresses
// alone.
class ProxyNegotiation {
 public:
  enum class Result {
    kWait,     // for more bytes
    kDone,     // what follows comes from the server
    kRefused,  // or it is no such proxy
  };

  ProxyNegotiation(const proxy::CustomProxy& proxy, std::string host, uint16_t port);

  std::string Begin();  // the first message; "": the proxy cannot be asked
  // Takes from `received` what it understands. `answer`: to be sent.
  Result Take(std::string* received, std::string* answer);

 private:
  enum class Step { kHttp, kSocks4, kSocks5Method, kSocks5Login, kSocks5Connect };

  Result TakeHttp(std::string* received) const;
  Result TakeSocks4(std::string* received) const;
  Result TakeSocks5Method(std::string* received, std::string* answer);
  Result TakeSocks5Connect(std::string* received) const;

  const proxy::CustomProxy proxy_;
  const std::string host_;
  const uint16_t port_;
  Step step_ = Step::kHttp;
};

}  // namespace xqp
