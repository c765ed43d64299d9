/*
 * Opens a connection to a server through an HTTP, SOCKS4 or SOCKS5 proxy. ConnectThroughProxy
 * checks the names, connects to the proxy and lets Talk choose the handshake. A handshake that
 * succeeds has read the proxy's answer to its last byte and nothing more, since the next byte
 * belongs to the server. A SOCKS4 proxy that refuses a host name is asked again on a new
 * connection, with an IPv4 address looked up here.
 */
#include "protocol/base/proxy_tunnel.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/sockets/dns.h"

namespace mail {
namespace {

using platform::BlockingStream;
using proxy::CustomProxy;

// SOCKS5 sends the length of a host, user name or password in a single byte. IsUsable keeps to
// this limit, and the casts of the sizes below rely on it.
constexpr size_t kLongestField = 255;

// High byte first: port 993 is 0x03E1 and becomes 03 E1.
std::string BigEndian(uint16_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

// "" when the proxy has ended the connection before that many.
std::string ReadExactly(BlockingStream* stream, size_t size) {
  // Size must not be 0, as the result would look like a failure; the callers ask for at least 2
  // bytes.
  std::string bytes(size, '\0');
  for (size_t have = 0; have < size;) {
    const ptrdiff_t count = stream->Read(bytes.data() + have, size - have);
    if (count <= 0) return "";
    have += count;
  }
  return bytes;
}

// Byte by byte: what follows the empty line is the server's greeting.
std::string ReadHttpHeader(BlockingStream* stream) {
  constexpr size_t kLongest = 16 * 1024;
  std::string header;
  while (!header.ends_with("\r\n\r\n") && !header.ends_with("\n\n")) {
    char next;
    if (header.size() >= kLongest || stream->Read(&next, 1) <= 0) return "";
    header += next;
  }
  return header;
}

ProxyResult ConnectHttp(BlockingStream* stream, const CustomProxy& proxy, const std::string& host, uint16_t port) {
  const std::string target = host + ":" + std::to_string(port);
  std::string request = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\nProxy-Connection: Keep-Alive\r\n";
  if (!proxy.username.empty()) {
    request +=
        "Proxy-Authorization: Basic " + platform::crypto::Base64Encode(proxy.username + ":" + proxy.password) + "\r\n";
  }
  if (!stream->Write(request + "\r\n")) return ProxyResult::Connection;
  const std::string header = ReadHttpHeader(stream);
  if (!header.starts_with("HTTP/")) return ProxyResult::Connection;
  // In "HTTP/1.1 200 OK" the space is at 8, so the code is taken from 9. Without a space min leads
  // to the end of the header, the code is empty and the result Refused.
  const std::string code = header.substr(std::min(header.find(' '), header.size() - 1) + 1, 3);
  if (code == "407") return ProxyResult::Authentication;
  return code.starts_with('2') ? ProxyResult::Ok : ProxyResult::Refused;
}

// address: 4 bytes, or "" to let the proxy look the name up.
ProxyResult ConnectSocks4(BlockingStream* stream, const std::string& address, const std::string& host, uint16_t port) {
  std::string request = "\x04\x01" + BigEndian(port);
  request += address.empty() ? std::string("\0\0\0\x01", 4) : address;
  request += '\0';
  if (address.empty()) request += host + '\0';
  if (!stream->Write(request)) return ProxyResult::Connection;
  const std::string answer = ReadExactly(stream, 8);
  if (answer.empty()) return ProxyResult::Connection;
  return answer[1] == 0x5A ? ProxyResult::Ok : ProxyResult::Refused;
}

ProxyResult LogInToSocks5(BlockingStream* stream, const CustomProxy& proxy) {
  // Only one method is offered: 0 for no login, 2 for user name and password. A proxy that answers
  // with another, or with 0xFF for none, therefore ends as Authentication.
  const char method = proxy.username.empty() ? 0 : 2;
  if (!stream->Write(std::string("\x05\x01") + method)) return ProxyResult::Connection;
  std::string answer = ReadExactly(stream, 2);
  if (answer.empty()) return ProxyResult::Connection;
  if (answer[1] != method) return ProxyResult::Authentication;
  if (method == 0) return ProxyResult::Ok;
  const std::string login = std::string("\x01") + static_cast<char>(proxy.username.size()) + proxy.username +
                            static_cast<char>(proxy.password.size()) + proxy.password;
  if (!stream->Write(login)) return ProxyResult::Connection;
  answer = ReadExactly(stream, 2);
  if (answer.empty()) return ProxyResult::Connection;
  return answer[1] == 0 ? ProxyResult::Ok : ProxyResult::Authentication;
}

ProxyResult ConnectSocks5(BlockingStream* stream, const CustomProxy& proxy, const std::string& host, uint16_t port) {
  if (const ProxyResult result = LogInToSocks5(stream, proxy); result != ProxyResult::Ok) return result;
  // Address type 3 is a name, which the proxy looks up itself. The explicit 4 keeps the zero
  // inside the literal from ending it.
  if (!stream->Write(std::string("\x05\x01\0\x03", 4) + static_cast<char>(host.size()) + host + BigEndian(port))) {
    return ProxyResult::Connection;
  }
  // Version, result, 0, and the kind of address that follows: 4 bytes, a name with its length, 16 bytes.
  const std::string answer = ReadExactly(stream, 5);
  if (answer.empty()) return ProxyResult::Connection;
  // The fifth byte read is already the first of the address, so one less remains, plus two for the
  // port. IPv4 leaves 4 - 1 + 2 = 5 bytes; a name of 10 leaves 11 - 1 + 2 = 12, its length byte
  // being the one already read. Leaving them unread would put them before the server's greeting.
  const size_t address = answer[3] == 1 ? 4 : answer[3] == 4 ? 16 : static_cast<uint8_t>(answer[4]) + 1;
  if (ReadExactly(stream, address - 1 + 2).empty()) return ProxyResult::Connection;
  return answer[1] == 0 ? ProxyResult::Ok : ProxyResult::Refused;
}

std::string FindIpv4Address(const std::string& host) {
  for (const platform::HostAddress& address : platform::LookUpHost(host)) {
    if (address.is_ipv6) continue;
    std::string bytes;
    for (size_t at = 0; at < address.text.size(); at = std::min(address.text.find('.', at), address.text.size()) + 1) {
      bytes += static_cast<char>(std::stoi(address.text.substr(at)));
    }
    return bytes;
  }
  return "";
}

ProxyResult Talk(BlockingStream* stream, const CustomProxy& proxy, const std::string& host, uint16_t port) {
  switch (proxy.type) {
    case CustomProxy::kHttp:
      return ConnectHttp(stream, proxy, host, port);
    case CustomProxy::kSocks4:
      return ConnectSocks4(stream, "", host, port);
    default:
      return ConnectSocks5(stream, proxy, host, port);
  }
}

bool IsUsable(const CustomProxy& proxy, const std::string& host) {
  // A line end in the host would begin another header line of the CONNECT request, and a zero
  // would end the name early in SOCKS4. The cast keeps bytes from 0x80 up, negative where char is
  // signed, from counting as controls.
  const auto has_control = [](char c) { return static_cast<unsigned char>(c) < 0x20; };
  return proxy.type >= CustomProxy::kHttp && proxy.type <= CustomProxy::kSocks5 && !host.empty() &&
         std::ranges::none_of(host, has_control) &&
         std::max({host.size(), proxy.username.size(), proxy.password.size()}) <= kLongestField;
}

}  // namespace

std::unique_ptr<BlockingStream> ConnectThroughProxy(const CustomProxy& proxy, const std::string& host, uint16_t port,
                                                    int seconds, std::shared_ptr<platform::Canceller> canceller,
                                                    ProxyResult* result) {
  *result = ProxyResult::Connection;
  if (!IsUsable(proxy, host)) return nullptr;
  BlockingStream::Result connected;
  const auto connect = [&] {
    return BlockingStream::Connect(proxy.server, proxy.port, seconds, canceller, &connected);
  };
  std::unique_ptr<BlockingStream> stream = connect();
  if (!stream) return nullptr;
  *result = Talk(stream.get(), proxy, host, port);
  if (*result == ProxyResult::Refused && proxy.type == CustomProxy::kSocks4) {
    // The older ones take addresses only.
    const std::string address = FindIpv4Address(host);
    // The refused connection is replaced by a new one. If that cannot be made, the result stays
    // Refused.
    if (!address.empty() && (stream = connect())) *result = ConnectSocks4(stream.get(), address, host, port);
  }
  if (*result == ProxyResult::Ok) return stream;
  LOG(WARNING) << "Proxy " << proxy.server << ":" << proxy.port << " to " << host << ":" << port << ": " << *result;
  return nullptr;
}

int TestProxyAvailable(const std::string& host, uint16_t port, const CustomProxy& proxy) {
  constexpr int kSeconds = 10;
  ProxyResult result;
  // The stream is dropped at once; only the result counts.
  ConnectThroughProxy(proxy, host, port, kSeconds, std::make_shared<platform::Canceller>(), &result);
  return static_cast<int>(result);
}

}  // namespace mail
