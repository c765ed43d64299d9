#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/timer.h"
#include "protocol/http/url_request.h"
#include "shared/json.h"

namespace protocol {

// The maker's services that are asked over HTTP.
enum class Service { kAppTrack, kAppConfig, kClientApi, kMailServerSettings, kProxyLocate, kDownloads };

// "scheme://host[:port]"; without a scheme it is https. "": there is none, as at first. Any thread.
void SetServiceEndpoint(Service service, std::string endpoint);
bool HasServiceEndpoint(Service service);

struct ServiceAnswer {
  enum Status { kNotAsked, kFailed, kTimedOut, kCame };  // kCame: a whole one, whatever its code
  bool came() const { return status == kCame; }
  bool failed() const { return status == kFailed || status == kTimedOut; }

  Status status = kNotAsked;
  bool authentic = false;  // over HTTPS, from the host that was asked
  int code = -1;           // HTTP's
  std::string body;
  shared::Json ReadRoot() const { return shared::JsonRead(body); }  // null: it is no JSON
};

// A question to one of those services. Lives on the thread that starts it; who drops it hears nothing more.
class ServiceRequest {
 public:
  using Callback = std::function<void(const ServiceAnswer& answer)>;  // it may destroy the request
  static constexpr int64_t kTimeoutMs = 60'000;  // for the whole answer: the set-up of an account may wait for it

  // Answers later, never at once. A service without an endpoint is not asked. What was started before is cancelled.
  void Start(Service service, const std::string& path, Callback callback, int64_t timeout_ms = kTimeoutMs);
  void StartPost(Service service, const std::string& path, const std::string& form, Callback callback);
  void Cancel();

 private:
  void Ask(Service service, const std::string& path, const std::string* form, Callback callback, int64_t timeout_ms);
  void Finish(const ServiceAnswer& answer);

  std::unique_ptr<http::URLRequest> request_;
  Callback callback_;
  platform::Timer timer_;
};

}  // namespace protocol
