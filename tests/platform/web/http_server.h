#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace test {

// A web site on 127.0.0.1 for one test. Each connection carries one request.
class HttpServer {
 public:
  // Gets a whole request and gives a whole answer, on the server's thread.
  explicit HttpServer(std::function<std::string(const std::string& request)> answer);
  ~HttpServer();
  int port() const { return port_; }
  std::string Url(const std::string& path) const;
  std::vector<std::string> requests() const;

  static std::string Page(const std::string& body, const std::string& headers = {},
                          const std::string& status = "200 OK");

 private:
  void Serve();
  void Answer(int peer, const std::string& request);

  const std::function<std::string(const std::string&)> answer_;
  int listener_ = -1, port_ = 0;
  std::atomic<bool> stop_ = false;
  mutable std::mutex lock_;
  std::vector<std::string> requests_;
  std::thread thread_;
};

}  // namespace test
