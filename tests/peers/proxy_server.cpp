/*
 * Plays an HTTP, SOCKS4 or SOCKS5 proxy, one thread for each connection. The function for the
 * chosen protocol checks the login, reads the wanted host and port and hands them to Relay, which
 * connects to this machine, notes the target and copies bytes until a side ends. The threads share
 * the list of targets under a lock and an atomic count of refusals.
 */
#include "tests/peers/proxy_server.h"

#include <openssl/evp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "tests/peers/http_server.h"

namespace test {
namespace {

using namespace std::string_view_literals;

// Base64 takes 4 characters for every 3 bytes begun, and EVP_EncodeBlock adds a zero byte. For
// "a:b" the buffer has 10 bytes, 5 are written, and the returned length, 4, cuts off the zero.
std::string Base64(const std::string& text) {
  std::string encoded(text.size() * 2 + 4, '\0');
  encoded.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                                 reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size())));
  return encoded;
}

// High byte first: 0x1F 0x90 gives 31 * 256 + 144 = 8080. The inner casts keep bytes from 0x80 up
// from turning negative. Needs at least two bytes and ignores those after them.
uint16_t ToPort(const std::string& bytes) {
  return static_cast<uint16_t>(static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]));
}

std::string ToAddress(const std::string& bytes) {
  std::string text;
  for (char byte : bytes) text += (text.empty() ? "" : ".") + std::to_string(static_cast<uint8_t>(byte));
  return text;
}

std::string ReadText(Peer& peer) {  // up to a zero byte
  std::string text;
  // The sv suffix matters: without it "\0" would compare as an empty string. An empty read means
  // that the client is gone, and ends the loop too.
  for (std::string byte; (byte = peer.ReadExactly(1)) != "\0"sv && !byte.empty();) text += byte;
  return text;
}

std::string ReadCounted(Peer& peer) {
  const std::string size = peer.ReadExactly(1);
  // The cast allows lengths up to 255; a negative char would become a huge size.
  return size.empty() ? "" : peer.ReadExactly(static_cast<uint8_t>(size[0]));
}

}  // namespace

// server_ is the last member, so its threads find the others ready, and it is destroyed first,
// which joins them.
ProxyServer::ProxyServer(Kind kind, std::string user, std::string password)
    : kind_(kind), user_(std::move(user)), password_(std::move(password)), server_([this](Peer& peer) {
        if (kind_ == kHttp) TalkHttp(peer);
        if (kind_ == kSocks4) TalkSocks4(peer);
        if (kind_ == kSocks5) TalkSocks5(peer);
      }) {}

std::vector<std::string> ProxyServer::targets() const {
  std::lock_guard guard(lock_);
  return targets_;
}

void ProxyServer::TalkHttp(Peer& peer) {
  // Goes round again only after a 407, so that the client can repeat its request with a login on
  // the same connection.
  for (std::string line; !(line = peer.ReadLine()).empty();) {
    const auto request = ReadHttpRequest(peer, line);
    if (!request) return;
    if (!user_.empty() && request->Header("proxy-authorization") != "Basic " + Base64(user_ + ":" + password_)) {
      ++refused_;
      peer.Write(
          "HTTP/1.1 407 Login\r\nProxy-Authenticate: Basic realm=\"test\"\r\n"
          "Content-Length: 5\r\n\r\nlogin");
      continue;
    }
    const bool tunnel = request->method == "CONNECT";
    // Else a plain request with a whole address: "GET http://host:port/path HTTP/1.1".
    std::string target = tunnel ? request->target : request->target.substr(strlen("http://"));
    const size_t slash = std::min(target.size(), target.find('/'));
    std::string forwarded;
    if (!tunnel) {
      // Relay does not look at requests, so a second one would go to the same target whatever its
      // address. Hence the server is asked to close after its answer.
      forwarded = request->method + " " + target.substr(slash) + " HTTP/1.1\r\nConnection: close\r\n";
      for (const auto& [name, value] : request->headers) {
        if (!name.starts_with("proxy-")) forwarded += name + ": " + value + "\r\n";
      }
      forwarded += "\r\n" + request->body;
      target.resize(slash);
    }
    // The last colon, as an IPv6 host has more of them: "[::1]:443" gives port 443.
    const size_t colon = target.rfind(':');
    const uint16_t port = colon == std::string::npos ? 80 : static_cast<uint16_t>(std::stoi(target.substr(colon + 1)));
    return Relay(peer, target.substr(0, colon), port, tunnel ? "HTTP/1.1 200 Connected\r\n\r\n" : "",
                 "HTTP/1.1 502 Nobody there\r\nContent-Length: 0\r\n\r\n", forwarded);
  }
}

void ProxyServer::TalkSocks4(Peer& peer) {
  const std::string head = peer.ReadExactly(8);
  if (head.size() < 8 || !head.starts_with("\x04\x01"sv)) return;
  // The user always precedes the name, so it has to be read first even if it turns out wrong.
  const std::string user = ReadText(peer);
  std::string host = ToAddress(head.substr(4));
  if (host.starts_with("0.0.0.")) host = ReadText(peer);  // the name follows
  const auto answer = [](char code) { return std::string{'\0', code, 0, 0, 0, 0, 0, 0}; };
  if (user != user_) {
    ++refused_;
    peer.Write(answer(0x5D));
    return;
  }
  Relay(peer, host, ToPort(head.substr(2)), answer(0x5A), answer(0x5B));
}

void ProxyServer::TalkSocks5(Peer& peer) {
  if (peer.ReadExactly(1) != "\x05") return;
  // The number of the login method: 0 is none, 2 is user and password. The client has to offer the
  // wanted one in its list.
  const char wanted = user_.empty() ? 0 : 2;
  if (ReadCounted(peer).find(wanted) == std::string::npos) {
    ++refused_;
    peer.Write("\x05\xFF"sv);
    return;
  }
  peer.Write(std::string{5, wanted});
  if (wanted) {
    // The version of the login exchange, which is not checked.
    peer.ReadExactly(1);
    const std::string user = ReadCounted(peer), password = ReadCounted(peer);
    const bool right = user == user_ && password == password_;
    refused_ += !right;
    peer.Write(right ? "\x01\x00"sv : "\x01\x01"sv);
    if (!right) return;
  }
  const std::string head = peer.ReadExactly(4);
  if (head.size() < 4) return;
  // Type 3 is a name with its length in front, 4 an IPv6 address of 16 bytes; the rest is read as
  // IPv4.
  const std::string host = head[3] == 3 ? ReadCounted(peer) : ToAddress(peer.ReadExactly(head[3] == 4 ? 16 : 4));
  const std::string port = peer.ReadExactly(2);
  if (port.size() < 2) return;
  Relay(peer, host, ToPort(port), "\x05\x00\x00\x01\0\0\0\0\0\0"sv, "\x05\x05\x00\x01\0\0\0\0\0\0"sv);
}

void ProxyServer::Relay(Peer& peer, const std::string& host, uint16_t port, std::string_view granted,
                        std::string_view refused, std::string_view data) {
  // The host is only noted, never looked up. ports_ is read without the lock, which is why it must
  // not change once clients connect.
  const auto elsewhere = ports_.find(port);
  const int target = ConnectToLoopback(elsewhere == ports_.end() ? port : elsewhere->second);
  if (target < 0) {
    peer.Write(refused);
    return;
  }
  {
    // Noted before the client hears of its success, so a test whose connection stands already
    // finds it in targets().
    std::lock_guard guard(lock_);
    targets_.push_back(host + ":" + std::to_string(port));
  }
  peer.Write(granted);
  // The loop below reads the bare socket, so what the client sent early and Peer has buffered must
  // be passed on here or it would be lost.
  const std::string first = std::string(data) + peer.TakeBuffered();
  send(target, first.data(), first.size(), MSG_NOSIGNAL);
  pollfd sides[] = {{peer.socket(), POLLIN, 0}, {target, POLLIN, 0}};
  char buffer[65536];
  for (bool open = true; open;) {
    poll(sides, 2, -1);  // the server's end cuts the client's side
    for (int i = 0; i < 2 && open; ++i) {
      // Errors and hang-ups set revents as well; recv then returns 0 or less, which ends the loop.
      if (!sides[i].revents) continue;
      const ssize_t count = recv(sides[i].fd, buffer, sizeof(buffer), 0);
      open = count > 0 && send(sides[1 - i].fd, buffer, count, MSG_NOSIGNAL) == count;
    }
  }
  // Only the target: the client's socket is closed by Server.
  close(target);
}

}  // namespace test
