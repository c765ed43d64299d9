#include "protocol/channel/proxy_negotiation.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/sockets/dns.h"

namespace xqp {
namespace {

using proxy::CustomProxy;

constexpr size_t kLongestField = 255, kLongestHttpAnswer = 16 * 1024;

std::string Field(const std::string& text) {
  return static_cast<char>(text.size()) + text;
}

std::string ToBytes(uint16_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

bool IsIpv4(const std::string& host) {
  return platform::IsIpAddress(host) && host.find(':') == host.npos;
}

std::string ToIpv4Bytes(const std::string& address) {
  std::string bytes;
  for (const char* at = address.data(); bytes.size() < 4; ++at) {
    int number = 0;
    at = std::from_chars(at, address.data() + address.size(), number).ptr;
    bytes += static_cast<char>(number);
  }
  return bytes;
}

int ByteAt(const std::string& text, size_t at) {
  return static_cast<uint8_t>(text[at]);
}

// Where the text behind it begins.
size_t FindEmptyLine(const std::string& text) {
  for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
    const size_t next = text[at + 1] == '\r' ? at + 2 : at + 1;
    if (next < text.size() && text[next] == '\n') return next + 1;
  }
  return text.npos;
}

}  // namespace

ProxyNegotiation::ProxyNegotiation(const CustomProxy& proxy, std::string host, uint16_t port)
    : proxy_(proxy), host_(std::move(host)), port_(port) {}

std::string ProxyNegotiation::Begin() {
  const bool fits = std::max({host_.size(), proxy_.username.size(), proxy_.password.size()}) <= kLongestField &&
                    std::ranges::none_of(host_, [](char c) { return static_cast<uint8_t>(c) <= ' '; });
  if (!fits || host_.empty()) {
    LOG(ERROR) << "Name of the server, or login, that no proxy takes";
    return {};
  }
  const bool logs_in = !proxy_.username.empty();
  switch (proxy_.type) {
    case CustomProxy::kHttp: {
      step_ = Step::kHttp;
      const std::string target =
          (host_.find(':') == host_.npos ? host_ : "[" + host_ + "]") + ":" + std::to_string(port_);
      std::string request =
          "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\nProxy-Connection: Keep-Alive\r\n";
      if (logs_in) {
        const std::string login = platform::crypto::Base64Encode(proxy_.username + ":" + proxy_.password);
        request += "Proxy-Authorization: Basic " + login + "\r\n";
      }
      return request + "\r\n";
    }
    case CustomProxy::kSocks4: {
      step_ = Step::kSocks4;
      const bool has_ip = IsIpv4(host_);
      const std::string address = has_ip ? ToIpv4Bytes(host_) : std::string("\0\0\0\1", 4);
      return "\x04\x01" + ToBytes(port_) + address + '\0' + (has_ip ? "" : host_ + '\0');
    }
    case CustomProxy::kSocks5:
      step_ = Step::kSocks5Method;
      return std::string("\x05\x01") + (logs_in ? '\2' : '\0');
    default:
      LOG(ERROR) << "Unknown kind of proxy: " << proxy_.type;
      return {};
  }
}

ProxyNegotiation::Result ProxyNegotiation::Take(std::string* received, std::string* answer) {
  switch (step_) {
    case Step::kHttp:
      return TakeHttp(received);
    case Step::kSocks4:
      return TakeSocks4(received);
    case Step::kSocks5Method:
    case Step::kSocks5Login:
      return TakeSocks5Method(received, answer);
    case Step::kSocks5Connect:
      return TakeSocks5Connect(received);
  }
  std::unreachable();
}

ProxyNegotiation::Result ProxyNegotiation::TakeHttp(std::string* received) const {
  constexpr std::string_view begin = "HTTP/";
  if (received->substr(0, begin.size()) != begin.substr(0, received->size())) {
    LOG(ERROR) << "The HTTP proxy answers something else";
    return Result::kRefused;
  }
  const size_t end = FindEmptyLine(*received);
  if (end == received->npos) return received->size() < kLongestHttpAnswer ? Result::kWait : Result::kRefused;
  int code = 0;
  const size_t blank = std::min(received->find(' '), end - 1);
  std::from_chars(received->data() + blank + 1, received->data() + end, code);
  received->erase(0, end);
  if (code == 200) return Result::kDone;
  LOG(ERROR) << "The HTTP proxy refuses with " << code;
  return Result::kRefused;
}

ProxyNegotiation::Result ProxyNegotiation::TakeSocks4(std::string* received) const {
  if (received->size() < 8) return Result::kWait;
  const bool granted = ByteAt(*received, 0) == 0 && ByteAt(*received, 1) == 0x5A;
  received->erase(0, 8);
  if (granted) return Result::kDone;
  LOG(WARNING) << "The SOCKS4 proxy refuses " << (IsIpv4(host_) ? "the address" : "the name");
  return Result::kRefused;
}

ProxyNegotiation::Result ProxyNegotiation::TakeSocks5Method(std::string* received, std::string* answer) {
  if (received->size() < 2) return Result::kWait;
  const int version = ByteAt(*received, 0), value = ByteAt(*received, 1);
  received->erase(0, 2);
  const bool chose_login = step_ == Step::kSocks5Method && version == 5 && value == 2 && !proxy_.username.empty();
  if (chose_login) {
    step_ = Step::kSocks5Login;
    *answer = '\1' + Field(proxy_.username) + Field(proxy_.password);
    return Result::kWait;
  }
  if (value == 0 && (version == 5 || step_ == Step::kSocks5Login)) {
    step_ = Step::kSocks5Connect;
    *answer = std::string("\x05\x01\0\x03", 4) + Field(host_) + ToBytes(port_);
    return Result::kWait;
  }
  LOG(ERROR) << "The SOCKS5 proxy refuses the login: " << version << ", " << value;
  return Result::kRefused;
}

ProxyNegotiation::Result ProxyNegotiation::TakeSocks5Connect(std::string* received) const {
  // Version, result, 0, and the kind of address that follows: 4 bytes, a name with its length, 16 bytes; then a port.
  if (received->size() < 5) return Result::kWait;
  const int version = ByteAt(*received, 0), status = ByteAt(*received, 1), kind = ByteAt(*received, 3);
  if (version != 5 || status != 0 || (kind != 1 && kind != 3 && kind != 4)) {
    LOG(ERROR) << "The SOCKS5 proxy refuses the server: " << version << ", " << status << ", " << kind;
    return Result::kRefused;
  }
  const size_t address = kind == 1 ? 4 : kind == 4 ? 16 : ByteAt(*received, 4) + 1;
  if (received->size() < 4 + address + 2) return Result::kWait;
  received->erase(0, 4 + address + 2);
  return Result::kDone;
}

}  // namespace xqp
