#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/sockets/blocking_stream.h"
#include "protocol/proxy/custom_proxy.h"

namespace mail {

enum class ProxyResult { Ok = 0, Connection = 1, Authentication = 2, Refused = 3 };

// A connection to host:port through the proxy. Each step takes at most `seconds`.
std::unique_ptr<platform::BlockingStream> ConnectThroughProxy(const proxy::CustomProxy& proxy, const std::string& host,
                                                              uint16_t port, int seconds,
                                                              std::shared_ptr<platform::Canceller> canceller,
                                                              ProxyResult* result);
// The same as a test. Blocks up to 10 s for each step: run it on QX_FILE. Gives the ProxyResult as a number.
int TestProxyAvailable(const std::string& host, uint16_t port, const proxy::CustomProxy& proxy);

}  // namespace mail
