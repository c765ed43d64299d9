#pragma once

#include <map>
#include <optional>

#include "tests/peers/server.h"

namespace test {

struct HttpRequest {
  std::string method, target, body;
  std::multimap<std::string, std::string> headers;  // names in lower case
  int connection = 0;                               // 1 for the first one
  std::string Header(const std::string& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? "" : found->second;
  }
};

struct HttpAnswer {
  int code = 200;
  std::string body;
  std::vector<std::string> headers;  // "Name: value"
  // Instead of all that: talks by itself, and the connection ends after it.
  std::function<void(Peer&)> talk;
};

// The rest of a request whose first line was read.
std::optional<HttpRequest> ReadHttpRequest(Peer& peer, const std::string& first_line);

// HTTP/1.1 with open connections. `answer` is called on the connections' threads, side by side.
class HttpServer {
 public:
  explicit HttpServer(std::function<HttpAnswer(const HttpRequest&)> answer,
                      std::optional<Certificate> certificate = std::nullopt);
  uint16_t port() const { return server_.port(); }
  int connections() const { return server_.connections(); }
  std::string Url(const std::string& target) const;  // on 127.0.0.1

 private:
  void Talk(Peer& peer);

  const std::function<HttpAnswer(const HttpRequest&)> answer_;
  const std::optional<Certificate> certificate_;
  std::atomic<int> count_ = 0;
  Server server_;
};

}  // namespace test
