#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/http/connection_pool.h"
#include "platform/http/fetcher.h"
#include "platform/http/url.h"

struct curl_slist;

namespace platform::http {

// What a Fetcher was told. Both threads read it, nobody changes it any more.
struct Request {
  std::string url, content_type, body, referrer, file;
  Method method = Method::kGet;
  ContextPtr context;
  std::vector<std::string> headers;  // "Name: value"
  bool stop_at_redirect = false, stay_encrypted = false;
  int idle_limit_seconds = 300;
  int64_t body_limit = int64_t{256} << 20;
};

// One request to one address, and its answer. On the thread that called http::Start. Inside this folder only.
class Exchange {
 public:
  struct Events {
    std::function<bool(std::string_view data)> body;  // false ends it; code and headers are there
    std::function<void(int64_t received, int64_t total, int64_t sent)> progress;  // total 0: unknown
    std::function<void(std::string error)> done;                                  // "" for success; may destroy it
  };
  // other_origin: not where the request was meant to go at first. routes: "name:port:address:port" for each host that
  // is somewhere else.
  Exchange(std::shared_ptr<const Request> request, const Url& url, Method method, bool other_origin,
           const std::vector<std::string>& routes);
  ~Exchange();
  Exchange(const Exchange&) = delete;

  void Run(ConnectionPool& pool, Events events);
  int code() const;  // HTTP's; -1 before the answer
  const std::vector<std::pair<std::string, std::string>>& headers() const { return headers_; }
  std::string Header(std::string_view name) const;
  bool has_asked() const { return has_asked_; }
  bool has_bad_certificate() const { return has_bad_certificate_; }  // the server, which was not asked for that
  // Steady time since which no byte moved; none while it waits for its turn, connects or is done.
  std::optional<int64_t> silent_since() const;

 private:
  void SetUpConnection(const std::vector<std::string>& routes);
  void SetUpProxy();
  void SetUpRequest(bool other_origin);
  void AddLine(std::string line);

  // What curl calls. OnRequest: a connection is there, the request goes out next.
  static int OnRequest(void* self, char* address, char* local_address, int port, int local_port);
  static size_t OnHeader(char* data, size_t size, size_t count, void* self);
  static size_t OnBody(char* data, size_t size, size_t count, void* self);
  static int OnProgress(void* self, int64_t total, int64_t received, int64_t upload_total, int64_t sent);

  const std::shared_ptr<const Request> request_;
  const Method method_;
  void* const easy_;  // curl's handle
  curl_slist* lines_ = nullptr;
  curl_slist* connect_to_ = nullptr;
  std::string error_;
  ConnectionPool* pool_ = nullptr;
  Events events_;

  bool has_asked_ = false;  // ever
  bool has_bad_certificate_ = false;
  bool sent_ = false, answered_ = false;  // answered: at least one byte
  int64_t moved_ = 0, moved_ms_ = 0;      // bytes both ways, and when that number last grew
  std::vector<std::pair<std::string, std::string>> headers_;
};

}  // namespace platform::http
