/*
 * A small HTTP server that runs on one thread of its own. Serve polls the listener and the open
 * connections, gathers what each one sends until the headers are whole, and hands them to Answer,
 * which records the request, sends the reply and leaves the closing to Serve. The list of requests
 * is shared with the test's thread and guarded by a lock.
 */
#include "tests/platform/web/http_server.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>
#include <span>

namespace test {

HttpServer::HttpServer(std::function<std::string(const std::string&)> answer) : answer_(std::move(answer)) {
  listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Port 0 lets the system choose a free port; getsockname reads back which one it took.
  sockaddr_in address = {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || listen(listener_, 64) ||
      getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size)) {
    abort();
  }
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { Serve(); });
}

HttpServer::~HttpServer() {
  stop_ = true;
  // Join before closing, so that Serve does not poll a closed listener. Its poll wakes after 20 ms
  // at the latest to see the flag.
  thread_.join();
  close(listener_);
}

std::string HttpServer::Url(const std::string& path) const {
  return "http://127.0.0.1:" + std::to_string(port_) + path;
}

std::vector<std::string> HttpServer::requests() const {
  std::lock_guard guard(lock_);
  return requests_;
}

std::string HttpServer::Page(const std::string& body, const std::string& headers, const std::string& status) {
  // The extra headers must be whole lines that end in "\r\n", since the empty line before the body
  // follows them directly.
  return "HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: " +
         std::to_string(body.size()) + "\r\n" + headers + "\r\n" + body;
}

void HttpServer::Serve() {
  std::map<int, std::string> peers;  // what each has sent: browsers open connections ahead, and may leave them silent
  while (!stop_) {
    std::vector<pollfd> waiting = {{listener_, POLLIN, 0}};
    for (const auto& [peer, request] : peers) waiting.push_back({peer, POLLIN, 0});
    if (poll(waiting.data(), waiting.size(), 20) <= 0) continue;
    if (waiting[0].revents) peers[accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)];
    for (const pollfd& one : std::span(waiting).subspan(1)) {
      if (!one.revents) continue;
      char buffer[4096];
      const ssize_t count = read(one.fd, buffer, sizeof buffer);
      std::string& request = peers[one.fd];
      if (count > 0) request.append(buffer, count);
      const bool is_whole = request.find("\r\n\r\n") != std::string::npos;
      // An end or an error before the headers are whole closes the connection without an answer.
      if (count > 0 && !is_whole) continue;
      if (is_whole) Answer(one.fd, request);
      close(one.fd);
      peers.erase(one.fd);
    }
  }
  for (const auto& [peer, request] : peers) close(peer);
}

void HttpServer::Answer(int peer, const std::string& request) {
  {
    std::lock_guard guard(lock_);
    requests_.push_back(request);
  }
  // Outside the lock, so the function may call requests() itself.
  const std::string answer = answer_(request);
  for (size_t sent = 0; sent < answer.size();) {
    // May take only a part, hence the loop. MSG_NOSIGNAL keeps a peer that has gone from ending
    // the process with SIGPIPE.
    const ssize_t count = send(peer, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) break;
    sent += count;
  }
}

}  // namespace test
