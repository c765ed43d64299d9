#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform::http {

struct Proxy {
  enum Kind { kNone, kHttp, kSocks4, kSocks5 } kind = kNone;
  std::string host, user, password;
  uint16_t port = 0;
};

// How requests of one purpose travel. Shared; does not change once it is in use.
struct Context {
  std::string user_agent;
  Proxy proxy;
  bool system_proxy = false;  // without `proxy`: that of the environment, else direct
};
using ContextPtr = std::shared_ptr<const Context>;

// On a kIo thread, which carries all transfers from then on, until it ends. host_map: "name:port" → "address:port", for
// tests.
bool Start(const std::map<std::string, std::string>& host_map = {});
void CancelAll();  // any thread: everything pending ends as kCancelled; new ones do so at once

enum class Method { kGet, kPost, kHead, kDelete, kPut, kPatch, kOptions, kPropfind, kReport, kMkcalendar, kProppatch };

// One request. Lives on the thread that starts it, which has a runner. Deleting it cancels it without a callback and
// deletes an unfinished file; `done` may do so.
class Fetcher {
 public:
  Fetcher(const std::string& url, Method method, ContextPtr context);
  ~Fetcher();
  Fetcher(const Fetcher&) = delete;

  void AddHeader(const std::string& line);                          // "Name: value"; a line break in it is refused
  void SetBody(const std::string& content_type, std::string body);  // only where the method has one
  void SetReferrer(const std::string& url);
  void SetStopAtRedirect(bool stop);  // then url() is where it led
  void SetStayEncrypted(bool stay);   // then a redirect from https to http is a failure
  // The body of a 2xx answer becomes this file, when it is complete; that of another stays in body().
  void SaveTo(const std::string& path);
  // total -1: unknown. About ten a second.
  void SetProgress(std::function<void(int64_t received, int64_t total)> progress);
  void SetUploadProgress(std::function<void(int64_t sent, int64_t total)> progress);
  void SetIdleLimit(int seconds);          // without a byte; 300
  void SetBodyLimit(int64_t bytes);        // 256 MiB; of a file: none
  void Start(std::function<void()> done);  // once

  enum Status { kPending, kSuccess, kFailed, kCancelled };  // kSuccess: a whole answer came, whatever its code
  Status status() const;
  bool was_sent() const;             // else no server has heard of it; when it has, it may have done what it was told
  bool has_bad_certificate() const;  // the server, which has heard of nothing for that
  int code() const;                  // HTTP's; -1 without a whole answer
  std::string error_text() const;
  const std::string& url() const;                      // the last one
  std::string GetHeader(std::string_view name) const;  // the first; "" for none
  std::vector<std::string> GetHeaders(std::string_view name) const;
  const std::string& body() const;
  std::string TakeBody();

 private:
  class Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace platform::http
